/*
 * Drives the inspector and the extension service against the shared open document and checks
 * mainly the snapshot that results. The first three tests render the inspector and use its menus,
 * fields and checkboxes; the fourth calls the service directly, and the last checks plain
 * functions on a fixed list of sources. The document and the render target outlive a test, so a
 * test that needs them opens a work first, then selects a target and renders.
 */
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { OFFICIAL_DETECTIVE_ID, OFFICIAL_VOICE_ID } from '#core';
import {
  CONTROL_ITEM_EVIDENCE,
  CONTROL_ITEM_STARMAP,
  createMinimalPloqSnapshot,
  type PloqRuntimeExtension,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { insertNodeIntoSnapshot } from '#studio/state/edits/newNodes.ts';
import { collectLocalAssetReferences, remapAssetReferences } from '#studio/state/export/assetReferences.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { selectRenderTarget } from '#studio/state/view/renderTarget.ts';
import {
  buildRenderTargetMenuEntries,
  describeRenderTarget,
  fallbackRenderTarget,
  listInspectSources,
} from './renderTargets.ts';
import { SkinInspector } from './SkinInspector.tsx';

// Both are module-level state: without the reset, the next test would start with this test's work
// and target.
afterEach(() => {
  openDocument.close();
  selectRenderTarget('starchart');
});

/**
 * Offers one view for each of three slots. The id `pause:menu` holds a colon itself, so a target
 * such as `ext:ext.kit:pause:menu` can't be split at its last colon. Among the settings, only
 * `hint` has a default and only `poster` is an asset; the tests below rely on both.
 */
const KIT = createTestExtension('ext.kit', [], {
  name: '工具箱',
  views: [
    { id: 'bag', slot: 'hudItem' },
    { id: 'home', slot: 'entry' },
    { id: 'pause:menu', slot: 'modal' },
  ],
  viewConfigSchemas: {
    home: {
      title: { type: 'string', label: '标题' },
      motto: { type: 'string', label: '题词' },
      hint: { type: 'string', label: '提示', default: '按任意键' },
      poster: { type: 'asset', label: '海报', accept: 'image' },
    },
  },
});

/**
 * Functions, not constants, so that each assertion reads the work as the latest edit left it. The
 * `!` holds only once `open` has run.
 */
const work = () => openDocument.current!;
const kit = () => work().runtimeExtensions![0]!;
const context = () => createStudioExecutionContext(openDocument.work, { caller: { source: 'ui' } });

/**
 * The bar holds the evidence button and then the star map unless a test passes its own order.
 */
function open(runtimeExtensions: PloqRuntimeExtension[], hudItems = [CONTROL_ITEM_EVIDENCE, CONTROL_ITEM_STARMAP]) {
  const blank = createMinimalPloqSnapshot();
  const main = { ...blank.main, controlLayout: { ...blank.main.controlLayout!, hudItems } };
  openDocument.open({ ...blank, main, runtimeExtensions }, null);
}

async function inspect(target: string) {
  selectRenderTarget(target);
  await render(<SkinInspector />);
}

async function pick(menu: string, name: string) {
  await page.getByTitle(menu).click();
  await page.getByRole('menuitemradio', { name }).click();
}

test('a button moves past those that no list shows, and comes back with its look', async () => {
  const style = { mode: 'texture', texture: 'bag.png' };
  // Switched off but still mounted: its button keeps a place in the bar while the inspector shows
  // no row for it.
  const hidden = createTestExtension('ext.off', [], {
    enabled: false,
    views: [{ id: 'b', slot: 'hudItem' }],
    bindings: [{ id: 'b', viewId: 'b', enabled: true, config: {} }],
  });
  open(
    [{ ...KIT, viewConfigs: { bag: { style } } }, hidden],
    [CONTROL_ITEM_EVIDENCE, 'ext:ext.off:b', CONTROL_ITEM_STARMAP],
  );
  await inspect('controlBar');
  // The star map is third in the bar but second in the list. One press must carry it past the
  // hidden button and the evidence button, giving star map, evidence, `ext:ext.off:b`; a swap with
  // the direct neighbour would seem to do nothing. The bag, mounted afterwards, goes to the end.
  await page.getByRole('group', { name: '星路图 · button' }).getByRole('button', { name: '上移' }).click();
  const bag = page.getByRole('checkbox', { name: '工具箱 · bag' });
  await bag.click();
  expect(work().main.controlLayout?.hudItems).toEqual([
    CONTROL_ITEM_STARMAP,
    CONTROL_ITEM_EVIDENCE,
    'ext:ext.off:b',
    'ext:ext.kit:bag',
  ]);
  expect(kit().bindings).toMatchObject([{ config: { style } }]);
  // The texture stands in the view's settings and in the new binding, yet is collected once.
  expect(collectLocalAssetReferences(work())).toEqual(['bag.png']);

  // Waits until the box is drawn as checked, because the next click has to be taken as switching
  // off.
  await expect.element(bag).toBeChecked();
  await bag.click();
  expect([kit().bindings, collectLocalAssetReferences(work())]).toEqual([[], []]);
});

test("a page's settings are stored as the form shows them, over what is there by then, and its pictures go along", async () => {
  const source = { ...KIT.source, channel: 'installed', directory: 'extensions-dev/ext.kit' } as const;
  open([{ ...KIT, source }]);
  await inspect('entryPage');
  await pick('切换渲染来源', '工具箱 · home');
  // Only types the text. It isn't committed until Enter is pressed below, which leaves room for
  // another write in between.
  await page.getByRole('textbox', { name: '标题' }).fill('雾港');
  // Changes the same settings behind the form's back while the title is still being typed.
  RuntimeExtensionService.setViewConfig(
    'ext.kit',
    'home',
    (stored) => ({ ...stored, motto: '起雾了', poster: 'a.png' }),
    context(),
  );
  // Commits the title over what is stored by now. Had the form written back the settings it was
  // drawn with, the motto and the poster would be lost. The hint was set by nobody and comes from
  // the schema's default.
  await userEvent.keyboard('{Enter}');
  const config = { title: '雾港', motto: '起雾了', hint: '按任意键', poster: 'a.png' };
  expect(kit()).toMatchObject({ viewConfigs: { home: config }, bindings: [{ config }] });
  // The settings exist twice, for the view and in its binding, so renaming an asset has to reach
  // both copies.
  const renamed = { ...config, poster: 'b.png' };
  expect(remapAssetReferences(work(), () => 'b.png').runtimeExtensions).toMatchObject([
    { viewConfigs: { home: renamed }, bindings: [{ config: renamed }] },
  ]);

  await pick('切换渲染来源', '不使用');
  expect(kit().bindings).toEqual([]);
});

test('choosing an escape dialog mounts it too, in one step', async () => {
  open([KIT]);
  await inspect('escapeDialog');
  await pick('切换 Esc 弹窗', 'pause:menu');
  // The work had no binding for this view, so the choice has to write the dialog and mount the
  // view.
  expect(work().main.escapeDialog).toEqual({ extensionId: 'ext.kit', viewId: 'pause:menu' });
  await expect.element(page.getByTitle('切换 Esc 弹窗')).toHaveTextContent('工具箱 · 全屏弹窗 · pause:menu');
  // A single undo must take back both changes; two history steps would leave one of them in place
  // here.
  editHistory.undo();
  expect([work().main.escapeDialog, kit().bindings]).toEqual([undefined, []]);
});

test('the settings of an official layer switch nothing on, and are what a node starts with', () => {
  open([], []);
  // The interaction layer is mounted on a node, so the work needs one first.
  const { nextSnapshot, nodeUuid } = insertNodeIntoSnapshot(work(), 0, { kind: 'interaction' })!;
  openDocument.work.edit(() => nextSnapshot);
  const record = (id: string) => work().officialExtensions?.find((other) => other.id === id);
  RuntimeExtensionService.setOfficialViewConfig(
    OFFICIAL_DETECTIVE_ID,
    'present',
    () => ({ prompt: '拿出证据' }),
    context(),
  );
  // Storing settings creates the extension's record, but leaves it off.
  expect(record(OFFICIAL_DETECTIVE_ID)?.enabled).toBe(false);
  RuntimeExtensionService.mountInteractionLayer(OFFICIAL_DETECTIVE_ID, nodeUuid, context());
  // Two bindings of the same view live side by side: a disabled one, and the enabled one of the
  // node, which has taken over the stored prompt.
  expect(record(OFFICIAL_DETECTIVE_ID)?.bindings.filter(({ viewId }) => viewId === 'present')).toMatchObject([
    { enabled: false },
    { enabled: true, nodeId: nodeUuid, config: { prompt: '拿出证据' } },
  ]);
  // The work was opened with an empty bar, so the evidence item can only come from this call. The
  // button goes by its control item, not by an `ext:` id.
  RuntimeExtensionService.setOfficialViewEnabled(OFFICIAL_DETECTIVE_ID, 'handbookButton', true, context());
  expect(work().main.controlLayout?.hudItems).toEqual([CONTROL_ITEM_EVIDENCE]);
  // Not every official view can be switched for the whole work; the service throws for this one
  // instead of ignoring the call.
  expect(() => RuntimeExtensionService.setOfficialViewEnabled(OFFICIAL_VOICE_ID, 'input', true, context())).toThrow(
    '不支持全局启停',
  );
});

// Each row holds a target, its name and its fallback, where undefined means that the target can
// stay. A missing view of a known extension gives way to `controlBar`, a missing extension to
// `starchart`, and both are named by their raw id. The official row resolves although only the kit
// is passed in.
test.each([
  ['controlBar', '控制按钮', undefined],
  ['ext:ext.kit:pause:menu', '第三方扩展 · 工具箱 · 全屏弹窗 · pause:menu', undefined],
  ['ext:ext.vantoro.chapters:list', '官方扩展 · 章节列表 · 全屏弹窗 · list', undefined],
  ['ext:ext.kit:gone', 'ext:ext.kit:gone', 'controlBar'],
  ['ext:ext.gone', 'ext:ext.gone', 'starchart'],
])('the target %s has a name, or gives way to another', (target, name, fallback) => {
  const sources = listInspectSources({ runtimeExtensions: [KIT] });
  expect(describeRenderTarget(buildRenderTargetMenuEntries(sources, translate), target)).toBe(name);
  expect(fallbackRenderTarget(target, sources)).toBe(fallback);
});
