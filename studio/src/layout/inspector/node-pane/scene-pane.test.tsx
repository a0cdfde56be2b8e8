/*
 * Drives the inspector panel in a real browser and checks what its controls write into the open
 * document. Each test starts with openScenes, which mounts the panel, opens a fresh work and adds
 * scenes through the chapter editor; the test then types or clicks and reads the scenes back from
 * openDocument. The open document, the selection, the undo history and the registries live in
 * modules outside the rendered tree, so whatever a test opens or registers there has to be closed
 * or taken back.
 */
import { useEffect } from 'react';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqScene, PloqSceneSchema } from '#schema';
import { DialogHost, DialogProvider, useDialog } from '#studio/components/dialog/dialogs.tsx';
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';
import { setDialogPush } from '#studio/registries/dialogs.ts';
import { setCanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { nodeComponentRegistry } from '#studio/registries/registries.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { chapterEditorOf, keepSelectionInStep } from '#studio/state/edits/useChapterEditor.ts';
import { ProjectRootProvider } from '#studio/state/files/projectRoot.tsx';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { TEST_VIDEO } from '#studio/state/media/testVideo.ts';
import { ShortcutProvider } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { selectNodes } from '#studio/state/view/viewState.ts';
import { NodeInspectorPanel } from './NodeInspectorPanel.tsx';

beforeAll(() => page.viewport(340, 1200));
// 414 by 896 is the default viewport of Vitest's browser mode, so the narrow, tall one doesn't
// outlast these tests.
afterAll(() => page.viewport(414, 896));

afterEach(() => openDocument.close());

/**
 * Asks for the editor on each call, because every test opens another work and an editor kept in a
 * constant would belong to an old one.
 */
const editor = () => chapterEditorOf(openDocument.work);

/**
 * The second effect has no dependency list, so after every render the dialog registry gets the
 * latest push. DialogHost must be mounted beside this for the confirmations to show.
 */
function Inspector() {
  useEffect(() => keepSelectionInStep(), []);
  const { push } = useDialog();
  useEffect(() => setDialogPush(push));
  return <NodeInspectorPanel />;
}

/**
 * Read anew on each call. Index 0 is the opening scene that the minimal snapshot brings, so scenes
 * passed to openScenes start at index 1.
 */
const scenes = () => openDocument.current!.chapters[0]!.scenes;
/**
 * Exact matching keeps 5秒 from also finding 15秒. It has no effect when the name is a regular
 * expression.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

/** Scenes after the opening one; the last is selected. */
async function openScenes(...fields: Partial<PloqScene>[]): Promise<string[]> {
  // Mounted before the work is opened, so the effect that keeps the selection in step already runs
  // when the scenes are added.
  await render(
    <DialogProvider>
      <ShortcutProvider>
        <ProjectRootProvider>
          <Inspector />
          <DialogHost />
        </ProjectRootProvider>
      </ShortcutProvider>
    </DialogProvider>,
  );
  const work = createMinimalPloqSnapshot();
  // One video whose length can be measured and one that yields no length, for the two outcomes of
  // the duration field.
  work.resources!.videos.assets = [
    { id: 'clip', name: 'clip', url: TEST_VIDEO },
    { id: 'broken', name: 'broken', url: 'data:video/webm;base64,AAAA' },
  ];
  openDocument.open(work, null);
  const ids = fields.map((initial) => editor().addNode({ kind: 'scene', fields: initial })!);
  // The last scene's label in the name field shows that the panel has caught up; without this
  // wait, a test could act on the scene drawn before.
  await expect.element(page.getByTitle('编辑节点名称')).toHaveValue(scenes().at(-1)!.label);
  // Drops the steps that added the scenes, so an undo in a test takes back only the test's own
  // edit.
  editHistory.clear();
  return ids;
}

test('what is typed goes to the node it was typed for, beside what others change there', async () => {
  const [first, second] = await openScenes({ label: '灯塔' }, { label: '风暴' });
  // The name is typed for the second scene, then another edit and a change of selection follow at
  // once. The name must still land on the second scene without wiping the summary.
  await page.getByTitle('编辑节点名称').fill('风暴之夜');
  editor().updateNodeData(second!, { summary: '由助手写下' });
  selectNodes([first!]);
  await expect.element(page.getByTitle('编辑节点名称')).toHaveValue('灯塔');
  expect(scenes()[1]).toMatchObject({ label: '灯塔' });
  expect(scenes()[2]).toMatchObject({ label: '风暴之夜', slugline: '风暴之夜', summary: '由助手写下' });
  // Checked by key, since toMatchObject ignores extra fields. Committing a name must not add
  // fields that the scene didn't have.
  expect(Object.keys(scenes()[2]!)).not.toContain('videoUrl');

  await page.getByRole('switch', { name: '是否为起点' }).click();
  // Switching the entry on for one scene switches it off for the opening one; a single undo takes
  // back both.
  expect(scenes().map(({ isEntry }) => isEntry)).toEqual([false, true, false]);
  editHistory.undo();
  await expect.element(page.getByRole('switch', { name: '是否为起点' })).not.toBeChecked();

  // The opening scene is entry and first in its chapter, so its switch is locked.
  selectNodes([scenes()[0]!.id]);
  await expect.element(page.getByRole('switch', { name: '是否为起点' })).toBeChecked();
  await expect.element(page.getByRole('switch', { name: '是否为起点' })).toBeDisabled();
});

test('a scene lasts as long as its video, or as the author says when that has no length', async () => {
  const [id] = await openScenes({ videoAssetId: 'clip', totalDuration: 12 });
  // 12 and 2 are 10 seconds apart, far over the tolerance of 0.05, hence the alert.
  await expect.element(page.getByRole('alert')).toHaveTextContent('场景时长 12s 与视频 2s 不一致');
  await button('对齐视频 2s').click();
  await expect.element(page.getByText('2s · 来自视频')).toBeVisible();
  expect(scenes()[1]).toMatchObject({ totalDuration: 2 });
  await expect.element(page.getByRole('spinbutton', { name: '场景时长' })).not.toBeInTheDocument();
  await expect.element(button('对齐视频 2s')).not.toBeInTheDocument();
  // A stored 0 differs from the video's 2 seconds by more than the tolerance, so the button comes
  // back.
  editor().updateNodeData(id!, { totalDuration: 0 });
  await button('对齐视频 2s').click();
  expect(scenes()[1]).toMatchObject({ totalDuration: 2 });

  editor().updateNodeData(id!, { videoAssetId: 'broken' });
  await expect.element(page.getByText('未能读取视频时长，可手动填写')).toBeVisible();
  // Enter commits the typed 0, which is then raised to the schema's minimum of 0.01.
  await page.getByRole('spinbutton', { name: '场景时长' }).fill('0');
  await userEvent.keyboard('{Enter}');
  expect(scenes()[1]).toMatchObject({ totalDuration: 0.01 });
  await button('15秒').click();
  expect(scenes()[1]).toMatchObject({ totalDuration: 15 });
});

test('an ending is chosen and drawn by the scene itself, and lasts until the story goes on from there', async () => {
  // An empty stage is enough here: the button only counts its entities, hence 图层: 0.
  const stage = { entities: [], outputs: [] } as unknown as NonNullable<PloqScene['endingStage']>['failure'];
  // No ending type is given, so the scene counts as a bad ending and the failure stage is the one
  // in use.
  const [id] = await openScenes({ endingStage: { failure: stage } });
  const opened = vi.fn<(event: Event) => void>();
  window.addEventListener('open-stage-editor', opened);
  await button('编辑本场景排版 (图层: 0)').click();
  window.removeEventListener('open-stage-editor', opened);
  expect(opened.mock.calls[0]?.[0]).toMatchObject({ detail: { targetId: id, endingVariant: 'failure' } });
  // Only the failure stage exists, so the good ending still offers to make a first one.
  await button('好结局').click();
  await expect.element(button('自定义本场景排版')).toBeVisible();
  await button('坏结局').click();
  await button('恢复为全局结局画面').click();
  expect(scenes()[1]).toMatchObject({ endingType: 'failure', endingStage: undefined });

  await button('好结局').click();
  // With a connection leading on, the scene can no longer end the story and the whole ending card
  // goes.
  const connections = [{ source: id!, sourceHandle: '', target: scenes()[0]!.id }];
  editor().updateChapterConnections(() => ({ connections }));
  await expect.element(button('自定义本场景排版')).not.toBeInTheDocument();

  // The first scene of a second chapter may be its only one, and ends badly unless the author can say otherwise.
  selectNodes([scenes()[0]!.id]);
  await button('坏结局').click();
  expect(scenes()[0]).toMatchObject({ isEntry: true, endingType: 'failure' });
});

test('cards are added to a scene, filled in and taken away', async () => {
  // The first scene only supplies a group name to pick later; the second is selected and ends up
  // at index 2.
  await openScenes({ groupName: '第一幕' }, {});
  const add = async (name: string) => {
    await button('添加组件 +').click();
    await page.getByRole('menuitem', { name }).click();
  };
  await add('中途触发');
  // Without a video the scene's own length has a 5秒 chip too, higher up, so the last one belongs
  // to the new trigger.
  await button('5秒').last().click();
  await page.getByRole('textbox', { name: '标识标签' }).fill('逃走');
  await page.getByTitle('增加 1').first().click();
  expect(scenes()[2]?.handles).toMatchObject([{ timestamp: 15 }, { timestamp: 2, loopDuration: 5, label: '逃走' }]);

  await add('转场与镜头动效');
  await button('进入时').click();
  await expect.element(page.getByRole('menuitemradio', { name: '电影暗角' })).not.toBeInTheDocument();
  await page.getByRole('menuitemradio', { name: '闪光' }).click();
  await button('强').click();
  expect(scenes()[2]?.fx).toEqual({ enter: { preset: 'flash', intensity: 'l' } });
  await button('进入时').click();
  await page.getByRole('menuitemradio', { name: '无效果' }).click();
  // Choosing no effect removes the slot but leaves an empty fx object, which keeps the card
  // mounted.
  expect(scenes()[2]?.fx).toEqual({});

  await add('背景音乐 (连贯播放)');
  // 45 is over the limit and is stored as 30, as the check below shows.
  await page.getByRole('spinbutton', { name: '淡入时长' }).fill('45');
  await add('路径图合并分组');
  await button('选择已有分组').click();
  await page.getByRole('menuitemradio', { name: '第一幕' }).click();
  expect(scenes()[2]).toMatchObject({ zoneMusic: { fadeInSec: 30, fadeOutSec: 2 }, groupName: '第一幕' });

  await page.getByRole('textbox', { name: '分组名称' }).fill('');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('textbox', { name: '分组名称' })).not.toBeInTheDocument();
  // Each round removes the first card on the page, so this list must follow the order in which the
  // cards are drawn.
  for (const card of ['中途触发', '背景音乐', '转场']) {
    await page.getByRole('button', { name: '移除此组件' }).first().click();
    await expect.element(button(new RegExp(`^${card}`))).not.toBeInTheDocument();
  }
  expect(scenes()[2]).toMatchObject({ handles: [{ timestamp: 15 }], fx: undefined, zoneMusic: undefined });
});

test('extensions add cards to the scenes they are meant for, and their own data is kept with the scene', async () => {
  // The dotted key is a path: the text ends up under ext, then acme-notes, then note.
  const note: ComponentSchema = {
    id: 'note',
    title: '拍摄备注',
    properties: [{ key: 'ext.acme-notes.note', label: '备注', type: 'text' }],
  };
  await openScenes({});
  // Registered for interactions, so it must stay out of a scene, while the next one is let in by
  // its condition on the node kind.
  nodeComponentRegistry.register({ id: 'a', targetNodeKind: 'interaction', schema: { ...note, title: '别处' } });
  nodeComponentRegistry.register({ id: 'b', schema: note, when: [{ key: 'nodeKind', equals: 'scene' }] });
  await expect.element(button('拍摄备注')).toBeVisible();
  await expect.element(button('别处')).not.toBeInTheDocument();
  await page.getByRole('textbox', { name: '备注' }).fill('补拍');
  // Parsing shows that the schema keeps the extension's data instead of dropping it.
  await expect.poll(() => PloqSceneSchema.parse(scenes().at(-1)).ext).toEqual({ 'acme-notes': { note: '补拍' } });
  ['a', 'b'].forEach((id) => nodeComponentRegistry.unregister(id));
});

test('one node or several are deleted when the author agrees, and one of several is picked', async () => {
  const [first, second, third] = await openScenes({ label: '' }, { label: '甲' }, { label: '乙' });
  await button('删除此节点及其连线').click();
  await expect.element(page.getByText('确定删除节点「乙」吗？')).toBeVisible();
  await button('确定删除').click();
  expect(scenes()).toHaveLength(3);

  const onDeleteNodes = vi.fn<(ids: string[]) => void>();
  // The third scene is already deleted, so its id is selected in vain and the list counts two.
  selectNodes([first!, second!, third!]);
  await expect.element(page.getByText('节点清单 (2)')).toBeVisible();
  await button('批量设置区域背景音乐...').click();
  // Deleting several nodes goes through the canvas handlers. The mock deletes nothing, so 甲 is
  // still there to be picked afterwards.
  setCanvasCommandHandlers({ onDeleteNodes });
  await button('批量删除所选节点 (2)').click();
  await button('确认').click();
  setCanvasCommandHandlers({});
  expect(onDeleteNodes).toHaveBeenCalledWith([first, second]);
  await page.getByTitle('点击单选聚焦：甲').click();
  await expect.element(page.getByTitle('编辑节点名称')).toHaveValue('甲');
});
