/*
 * Tests the extensions pane and its actions in a browser, against an extension store in memory, a
 * stubbed `fetch` and, where needed, a project folder in memory. The stubs read shared module
 * variables when they are called, so a test steers them by assigning `installed` or `answer`, even
 * after the pane is shown. Requests gather in `asked` and notices in `told`. These are set anew
 * before each test, and the open work is closed after it. Elements are mostly found by role and
 * accessible name, so the Chinese labels are part of what is checked.
 */
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { createMinimalPloqSnapshot } from '#schema';
import { listDevExtensions } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { registerRuntimeExtensionWorkspace } from '#studio/extensibility/workspace/registry.ts';
import { translate } from '#studio/i18n/language.tsx';
import type { InstalledExtension } from '#studio/platform/desktopBridge.ts';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { agreementsInMemory, folderInMemory } from '#studio/state/operations/testFolder.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { displayManifest } from './builtinCards.ts';
import { ExtensionsPane } from './ExtensionsPane.tsx';
import { deleteDevExtension, switchDevExtension } from './installed/actions.ts';
import { downloadMarketplacePackage, fetchMarketplacePackages } from './marketplace/marketplaceApi.ts';

let installed: InstalledExtension[];
/**
 * Makes the reply to a request from its path. It may return plain data, a finished `Response` or a
 * promise of either.
 */
let answer: (path: string) => unknown;
const asked: string[] = [];
/**
 * The error and warning toasts of a test, joined as JSON. Information notices aren't recorded.
 */
let told = '';

/**
 * Replaces the array and the changed item, so lists handed out earlier keep their state.
 */
const change = (id: string, patch: Partial<InstalledExtension>) => {
  installed = installed.map((item) => (item.manifest.id === id ? { ...item, ...patch } : item));
};
const store = {
  // Hands out a copy, so the pane can't change the store by writing to what it got. The sort is
  // stable: rows with equal numbers stay in their array order.
  list: async () => structuredClone(installed).toSorted((a, b) => a.order - b.order),
  setOrder: async (id: string, order: number) => change(id, { order }),
  setEnabled: async (id: string, enabled: boolean) => change(id, { enabled }),
  readMainSource: async () => null,
  readFile: async () => null,
};

beforeEach(() => {
  // All three start with the number 0, the case in which exchanging two numbers would move
  // nothing.
  installed = ['a', 'b', 'c'].map((name) => ({
    manifest: displayManifest({
      id: `ext.me.${name}`,
      name,
      publisher: 'me',
      version: '1.0.0',
      description: `关于 ${name}`,
    }),
    enabled: true,
    order: 0,
  }));
  answer = () => ({ success: true, items: [] });
  asked.length = 0;
  told = '';
  for (const kind of ['error', 'warning'] as const) {
    vi.spyOn(toast, kind).mockImplementation((...notice) => (told += JSON.stringify(notice)));
  }
  vi.stubGlobal('vantoroDesktop', { extensions: store });
  vi.stubGlobal('fetch', async (path: string) => {
    asked.push(path);
    // Awaiting allows a reply that is still pending. Plain data becomes a JSON response with
    // status 200, while a `Response` passes through, which is how the tests produce HTTP errors.
    const body = await answer(path);
    return body instanceof Response ? body : Response.json(body);
  });
});
// The open work is module state and would otherwise reach into the next test.
afterEach(() => openDocument.close());

/**
 * Matches a part of the name, so a tab is also found when its label carries a count.
 */
const button = (name: string) => page.getByRole('button', { name });
/**
 * Must match exactly, since `a` is also a part of other rows' names.
 */
const row = (name: string) => page.getByRole('listitem', { name, exact: true });

async function show(tab: string) {
  await render(<ExtensionsPane />);
  await button(tab).first().click();
}

test('the marketplace is asked only what is chosen, and read with care', async () => {
  // Just the last item survives. Its empty publisher gets a placeholder, the repeated and the
  // unknown tag vanish, the rest are put in order, a count that is no number becomes 0, and the
  // missing version becomes 1.0.0.
  const items = [
    { id: 'ext.vantoro.starchart' },
    { id: 7 },
    { id: 'ext.me.a', name: '甲', publisher: '', slotTags: ['overlay', 'entry', 'entry', '?'], downloadCount: '多' },
  ];
  answer = () => ({ success: true, items });
  expect(await fetchMarketplacePackages({ slotMode: 'all', category: 'all', keyword: ' ' })).toMatchObject([
    {
      id: 'ext.me.a',
      publisher: '未知开发者',
      slotTags: ['entry', 'overlay'],
      downloadCount: 0,
      latestVersion: '1.0.0',
    },
  ]);
  await fetchMarketplacePackages({ slots: ['popup'], slotMode: 'all' });
  await fetchMarketplacePackages({ slots: ['popup', 'entry'], slotMode: 'all', category: 'x', keyword: ' a ' });
  // The value `all` for the category and a blank keyword add nothing to the address. `slotMode` is
  // sent with two slots but left out with one, where it makes no difference; ` a ` is trimmed.
  expect(asked.map((path) => path.replace('/api/marketplace/extensions', ''))).toEqual([
    '',
    '?slot=popup',
    '?slot=popup&slot=entry&slotMode=all&category=x&keyword=a',
  ]);

  // A SHA-256 has 64 hex digits. The first ticket has a full hash but no address, the second an
  // address but one digit too few, and the third is an HTTP error.
  for (const [ticket, refusal] of [
    [{ sha256: 'A'.repeat(64) }, '没有可下载'],
    [{ downloadUrl: 'https://a/b', sha256: 'A'.repeat(63) }, '缺少有效的 SHA-256'],
    [new Response('', { status: 404 }), 'HTTP 404'],
  ] as const) {
    answer = () => ticket;
    await expect(downloadMarketplacePackage('ext.me.a')).rejects.toThrow(refusal);
  }
});

test('a failed read can be repeated, and an answer to an older search is dropped', async () => {
  answer = () => new Response('', { status: 503 });
  await show('扩展商城');
  await expect.element(page.getByRole('alert')).toHaveTextContent('HTTP 503');
  let answerLate!: (body: unknown) => void;
  // The executor runs at once, so `answerLate` is set before anything calls it.
  const late = new Promise((resolve) => (answerLate = resolve));
  const listing = (name: string) => ({ success: true, items: [{ id: `ext.you.${name}`, name }] });
  // Leaves the request without a keyword hanging, while the newer search is answered immediately.
  answer = (path) => (path.includes('keyword') ? listing('new') : late);
  asked.length = 0;
  await button('重试').click();
  // Makes sure that the older request is under way before the search is typed; without this the
  // two might not overlap.
  await expect.poll(() => asked.length).toBe(1);
  await page.getByRole('textbox').fill('new');
  await expect.element(page.getByRole('article', { name: 'new' })).toBeVisible();
  // The older request is answered last. A pane that took whatever came in last would now show
  // `old` under the search for `new`.
  answerLate(listing('old'));
  await button('刷新').click();
  await expect.element(page.getByRole('article')).toHaveAccessibleName('new');
});

test('rows with the same number change places, and a refused write is told', async () => {
  await show('已安装');
  // Moving `c` up gives a, c, b, numbered 0, 1, 2.
  await row('c').getByRole('button', { name: '上移' }).click();
  await expect.element(page.getByRole('listitem').nth(1)).toHaveAccessibleName('c');

  // Works although the pane is already shown, since the bridge holds this same `store` object.
  vi.spyOn(store, 'setEnabled').mockRejectedValue(new Error('写不进去'));
  await row('a').getByRole('checkbox').click();
  await expect.poll(() => told).toMatch('写不进去');
  // The row is unlocked after the failure too, and the refresh shows what is stored: still on.
  await expect.element(row('a').getByRole('checkbox')).toBeEnabled();
  await expect.element(row('a').getByRole('checkbox')).toBeChecked();
});

test('the row of a runtime extension is on while the work plays it, and shows whom it displaced and a failed compile', async ({
  onTestFinished,
}) => {
  // A record with one start page view and an enabled binding for it. Two such records compete for
  // the same slot.
  const withStartPage = (id: string, enabled: boolean) => {
    const extension = createTestExtension(id, [], {
      enabled,
      views: [{ id: 'home', slot: 'entry' }],
      bindings: [{ id: 'home', viewId: 'home', config: {}, enabled: true }],
    });
    return { ...extension, source: { ...extension.source, channel: 'installed' as const } };
  };
  // `ext.me.gone` isn't installed, so its row comes from the work. It holds the start page until
  // `ext.me.a` is switched on.
  const runtimeExtensions = [withStartPage('ext.me.a', false), withStartPage('ext.me.gone', true)];
  openDocument.open({ ...createMinimalPloqSnapshot(), runtimeExtensions }, null);
  onTestFinished(
    registerRuntimeExtensionWorkspace(() =>
      createStudioExecutionContext(openDocument.work, { caller: { source: 'ui' } }),
    ),
  );
  // With a runtime manifest, a row's switch follows the work's record. `b` has none there and
  // shows as off, although the store says it is enabled.
  for (const { manifest } of installed) Object.assign(manifest, { runtime: { entry: 'main.ts' } });
  await show('已安装');
  const isOn = (name: string) => expect.element(row(name).getByRole('checkbox'));
  await isOn('ext.me.gone').toBeChecked();
  await isOn('b').not.toBeChecked();
  await row('a').getByRole('checkbox').click();
  // The one binding replaced is the start page of `ext.me.gone`.
  await expect.poll(() => told).toMatch('已启用「a」，并替换了 1 个');
  await row('a').getByRole('button', { name: '激活失败' }).click();
  // The error and its hint are separated by a line break, which JSON writes as an escape. That is
  // why `.*` can span both. No special hint fits this error, so the general one is expected.
  await expect.poll(() => told).toMatch(/请先打开作品.*请修复扩展源码或清单/);

  // Switching off stops the extension, which also takes its error badge away.
  await row('a').getByRole('checkbox').click();
  await expect.element(row('a').getByRole('button', { name: '激活失败' })).not.toBeInTheDocument();
  await isOn('a').not.toBeChecked();
  // The undo restores the work's record, and the checkbox must follow without a click.
  editHistory.undo();
  expect(openDocument.current!.runtimeExtensions![0]!.enabled).toBe(true);
  await isOn('a').toBeChecked();
});

test('deleting a folder takes its extension out of the work, unless another folder is a copy of it, which its row tells', async () => {
  // Has no name, so the rows are labelled with the id.
  const manifest = { id: 'ext.me.a', runtime: {} };
  const folders = ['work/extensions-dev/a', 'work/extensions-dev/a-old'];
  const files = Object.fromEntries(folders.map((folder) => [`${folder}/manifest.json`, JSON.stringify(manifest)]));
  // Works on `files` itself, so deletions can be read from that object at the end.
  const disk = folderInMemory(files);
  const commitSnapshot = vi.fn(async () => ({ originals: null }));
  const readLocalState = async () => ({});
  const onDevExtensionsDirChanged = () => () => {};
  const project = {
    ...disk,
    readDirTreeIfExists: disk.readTree,
    readLocalState,
    commitSnapshot,
    onDevExtensionsDirChanged,
  };
  vi.stubGlobal('vantoroDesktop', { extensions: store, project });
  openDocument.open(
    { ...createMinimalPloqSnapshot(), runtimeExtensions: [createTestExtension('ext.me.a', [])] },
    'work',
  );
  await show('已安装');
  for (const name of ['a', 'a-old']) await expect.element(row(`ext.me.a · ${name}`)).toBeVisible();
  const left: number[] = [];
  // Deletes `a-old` first. The folder `a` still has the same id, so the record must stay; once `a`
  // goes too, the record goes with it. Hence the counts 1 and 0.
  for (const folderPath of folders.toReversed()) {
    await deleteDevExtension('work', { folderPath, manifest });
    left.push(openDocument.current!.runtimeExtensions!.length);
  }
  expect([left, files]).toEqual([[1, 0], {}]);
  // Both deletions flush, but just the second changed the work, so there is a single commit.
  expect(commitSnapshot).toHaveBeenCalledOnce();
});

test('of two copies of an editor extension each is switched by itself', async ({ onTestFinished }) => {
  const names = ['a', 'a-old'];
  // Each copy writes its folder's name into the page title, which tells whose code ran last.
  const files = Object.fromEntries(
    names.flatMap((name) => [
      [`work/extensions-dev/${name}/manifest.json`, '{"id": "ext.me.a", "main": "main.js"}'],
      [`work/extensions-dev/${name}/main.js`, `export const activate = () => void (document.title = '${name}')`],
    ]),
  );
  const disk = folderInMemory(files);
  // Older studios kept the switch of both in one place.
  const local = { devExtensions: { enabled: { 'ext.me.a': false } } };
  const project = {
    ...disk,
    readDirTreeIfExists: disk.readTree,
    readLocalState: async () => local,
    // Merges the patch into `local`, so that the next read returns what a switch has stored.
    patchLocalState: async (_: string, patch: object) => void Object.assign(local, patch),
    ...agreementsInMemory(),
  };
  vi.stubGlobal('vantoroDesktop', { extensions: store, project });
  openDocument.open(createMinimalPloqSnapshot(), 'work');
  onTestFinished(
    registerRuntimeExtensionWorkspace(() =>
      createStudioExecutionContext(openDocument.work, { caller: { source: 'ui' } }),
    ),
  );
  // Takes the rows afresh before and after the switch, as an item from an earlier list would carry
  // an outdated state. Returns the title and then the state of both rows.
  const click = async (row: number, enabled: boolean) => {
    await switchDevExtension('work', (await listDevExtensions('work'))[row]!, enabled, translate);
    const rows = await listDevExtensions('work');
    return [document.title, ...rows.map((item) => item.enabled)];
  };
  expect(await click(0, true)).toEqual(['a', true, false]);
  expect(await click(1, true)).toEqual(['a-old', true, true]);
  // With `a-old` off, the title goes back to `a`: the copy that is still on has been started
  // again.
  expect(await click(1, false)).toEqual(['a', true, false]);
});

test('what the author typed for a submission stays until another extension is chosen', async () => {
  await show('我的发布');
  await page.getByLabelText('一句话简介').fill('我写的');
  await page.getByLabelText('本次更新说明').fill('修了');
  // Shortens the list that the next refresh reads. The form must not take this for a choice of
  // another extension.
  installed = installed.slice(0, 2);
  const sent = {
    id: 's',
    extensionId: 'a',
    version: '1',
    name: 'a',
    category: '',
    slotTags: [],
    packageUrl: null,
    createdAt: '',
  };
  answer = () => ({ success: true, items: [{ ...sent, status: 'rejected', reviewReason: '缺少说明' }] });
  await button('刷新').click();
  await expect.element(page.getByText('缺少说明')).toBeVisible();
  // Waits for the tab's new count, so the field below is checked after the shorter list has
  // arrived.
  await expect.element(button('已安装')).toHaveTextContent('7');
  await expect.element(page.getByLabelText('一句话简介')).toHaveValue('我写的');
  await button('打包并提交审核').click();
  // No slot was chosen, so the submission is refused with a notice.
  await expect.poll(() => told).toMatch('请至少选择该扩展提供的一个插槽能力');

  await button('选择扩展').click();
  await page.getByRole('menuitemradio', { name: 'b（已安装 1.0.0）' }).click();
  // Choosing `b` fills in its own description, but the notes on the update stay as typed.
  await expect.element(page.getByLabelText('一句话简介')).toHaveValue('关于 b');
  await expect.element(page.getByLabelText('本次更新说明')).toHaveValue('修了');
});
