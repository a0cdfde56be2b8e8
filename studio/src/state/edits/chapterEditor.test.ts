/*
 * Runs a ChapterEditor on an OpenDocument and an EditHistoryManager, with mocks for the recycle
 * bin callbacks and, except where an editor is built without it, for measuring videos. The editor
 * reads and writes the selection through the shared `selected` variable, so a test can move the
 * selection between two calls as the interface would. Each edit replaces the document's snapshot,
 * which the helpers `work`, `scenes` and `sceneIds` read afresh. The clock is fake, so merged undo
 * steps and late measurements depend on how far a test advances it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { OpenDocument } from '../document/OpenDocument.ts';
import { EditHistoryManager } from '../history/EditHistoryManager.ts';
import type { measureSceneVideo } from '../media/sceneVideo.ts';
import { ChapterEditor, type ChapterEditorInput } from './chapterEditor.ts';

const measure = vi.fn<typeof measureSceneVideo>();
const onNodesDeleted = vi.fn<(record: unknown, operationId: string) => void>();
const onNodesRestoredViaUndo = vi.fn<(record: unknown, operationId: string) => void>();

let history = new EditHistoryManager();
let document = new OpenDocument(history);
let selected: { nodeIds: readonly string[]; chapterIndex: number } = { nodeIds: [], chapterIndex: 0 };
/**
 * `createEditor` is hoisted, but it reads `history`, `document` and `selected`, so those must be
 * initialised above this line.
 */
let editor = createEditor();

function input(): ChapterEditorInput {
  return {
    work: document.work,
    clipboard: { nodes: null },
    // A getter, because tests change the index after the editor is built; a plain value would stay
    // at the index of that moment.
    get selectedChapterIndex() {
      return selected.chapterIndex;
    },
    // Replaces one half of the selection and keeps the other, so the node ids that a test reads
    // are the last ones that the editor or the test itself has set.
    selectNodes: (nodeIds) => void (selected = { ...selected, nodeIds }),
    selectChapter: (chapterIndex) => void (selected = { ...selected, chapterIndex }),
    onNodesDeleted,
    onNodesRestoredViaUndo,
  };
}

function createEditor(): ChapterEditor {
  return new ChapterEditor(input(), history, measure);
}

beforeEach(() => {
  // The fixed time makes the start of a deletion's id predictable: `del-1000000-`.
  vi.useFakeTimers({ now: 1_000_000 });
  history = new EditHistoryManager();
  document = new OpenDocument(history);
  selected = { nodeIds: [], chapterIndex: 0 };
  document.open(createMinimalPloqSnapshot(), null);
  // Comes last, since the editor holds on to the history and the work that it is given here.
  editor = createEditor();
  // A reset also drops answers queued with `mockReturnValueOnce`, so one that a test left unused
  // can't reach the next test.
  [onNodesDeleted, onNodesRestoredViaUndo, measure].forEach((mock) => mock.mockReset());
});

const work = (): PloqSnapshot => document.current!;
const scenes = () => work().chapters[selected.chapterIndex]!.scenes;
const sceneIds = () => scenes().map(({ id }) => id);
/**
 * Undoes everything there is to undo and returns the labels, newest first. The work is back at its
 * earliest reachable state afterwards, so later expectations see that state.
 */
const undoSteps = () => {
  const labels: (string | undefined)[] = [];
  while (history.getState().canUndo) labels.push(history.undo()?.label);
  return labels;
};

test('a node whose film took long to import goes into the chapter in which it was asked for', () => {
  const { unitId: chapterUnitId } = work().chapters[0]!;
  editor.addChapter();
  // Adding a chapter doesn't select it, so the test does. The node is then requested for chapter 0
  // while chapter 1 is shown, and the selected nodes must stay as they are.
  selected = { nodeIds: ['shown'], chapterIndex: 1 };
  const added = editor.addNode({ kind: 'scene', chapterUnitId })!;
  expect([work().chapters[0]!.scenes.at(-1)?.id, selected.nodeIds]).toEqual([added, ['shown']]);
  // A unit id that isn't found gives index -1, for which no node is inserted.
  expect(editor.addNode({ kind: 'scene', chapterUnitId: 'deleted' })).toBeUndefined();
});

test('edits build on each other and on those of other writers, drawn or not', () => {
  const first = editor.addNode({ kind: 'scene' })!;
  // Goes past the editor, straight to the document. An editor that kept a snapshot of its own
  // would overwrite this text with its next edit.
  document.work.edit(() => ({ ...work(), markdown: 'written elsewhere' }));
  const second = editor.addNode({ kind: 'scene', connectFrom: { nodeId: first } })!;
  editor.updateNodeData(first, { label: '雨夜' });
  expect(sceneIds()).toEqual(['scene-entry', first, second]);
  expect([work().markdown, scenes()[1]?.label, selected.nodeIds]).toEqual(['written elsewhere', '雨夜', [second]]);
  expect(work().chapters[0]?.connections).toMatchObject([{ source: first, target: second }]);
});

test('what depends on the work is worked out on it, not on what is shown', () => {
  const added = editor.addNode({ kind: 'scene', connectFrom: { nodeId: 'scene-entry' } })!;
  // Computes the new place from the chapter that the editor passes in. The two calls add up to 20;
  // positions worked out beforehand from one drawing would give 10 twice.
  const nudge = () =>
    editor.updateNodePositions(({ scenes: [, { id, canvasPosition } = {}] }) =>
      id && canvasPosition ? [{ id, x: canvasPosition.x + 10, y: canvasPosition.y }] : [],
    );
  const { x } = scenes()[1]!.canvasPosition!;
  [nudge, nudge].forEach((press) => press());
  editor.updateNodeData(added, ({ label }) => ({ label: `${label}！` }));
  // The function isn't called for a node that doesn't exist, and nothing is written.
  editor.updateNodeData('gone', () => ({ label: 'x' }));
  expect(scenes()[1]).toMatchObject({ canvasPosition: { x: x + 20 }, label: expect.stringMatching(/！$/) });

  // The chapter passed in already has the connection that `addNode` made from scene-entry, so
  // spreading its list keeps that one beside the new one.
  editor.updateChapterConnections(({ connections }) => ({
    connections: [...connections, { source: added, sourceHandle: '', target: 'scene-entry' }],
  }));
  expect(work().chapters[0]?.connections.map(({ source }) => source)).toEqual(['scene-entry', added]);
});

test('typing in one node is one undo step', () => {
  const other = editor.addNode({ kind: 'scene' })!;
  // Leaves the creation of the node out of the steps counted below.
  history.clear();
  // The three edits share the key `node:scene-entry` and follow each other within the merging
  // time. The other node has its own key and the two moves share a third, so six edits make three
  // steps.
  for (const label of ['a', 'ab', 'abc']) {
    editor.updateNodeData('scene-entry', { label });
    vi.advanceTimersByTime(500);
  }
  editor.updateNodeData(other, { label: 'x' });
  editor.updateNodePositions([{ id: other, x: 10.5, y: 0 }]);
  editor.updateNodePositions([{ id: other, x: 20, y: 0 }]);
  expect(undoSteps()).toEqual(['移动节点', '修改节点属性', '修改节点属性']);
  // Undoing the merged step leads back to the label before the first letter, not to 'ab'.
  expect(scenes()[0]?.label).toBe('开场');
});

test('a deletion is undone and redone together with its record', () => {
  const added = editor.addNode({ kind: 'scene', connectFrom: { nodeId: 'scene-entry' } })!;
  const before = work().chapters[0]!;
  editor.deleteNodes(['scene-entry', added]);
  expect([sceneIds(), history.getState().undoLabel]).toEqual([[], '删除节点']);
  history.undo();
  expect(work().chapters[0]).toEqual(before);
  history.redo();
  expect(sceneIds()).toEqual([]);
  // The second argument of both callbacks is the operation id. The deletion and its redo report to
  // the first mock, the undo to the second.
  const ids = [...onNodesDeleted.mock.calls, ...onNodesRestoredViaUndo.mock.calls].map(([, id]) => id);
  // Three calls with one distinct id: the recycle bin can match an undo or redo to the entry of
  // the first deletion.
  expect([ids.length, new Set(ids).size, ids[0]]).toEqual([3, 1, expect.stringMatching(/^del-1000000-\w+$/)]);

  const record = onNodesDeleted.mock.calls[0]![0] as Parameters<typeof editor.restoreDeletedNodes>[0];
  expect(editor.restoreFromRecycleBin(record, ids[0]!)).toBe(true);
  // The nodes are back in the work by now, so a second restore is refused and adds no undo step.
  expect(editor.restoreFromRecycleBin(record, ids[0]!)).toBe(false);
  // The one call comes from the undo further up. Restoring from the recycle bin doesn't report
  // through this callback until its own step is redone.
  expect(onNodesRestoredViaUndo).toHaveBeenCalledTimes(1);
  // One undo must both remove the nodes and report them as deleted, which is why the editor groups
  // the edit and the callbacks in one step.
  history.undo();
  expect(sceneIds()).toEqual([]);
  expect(onNodesDeleted).toHaveBeenLastCalledWith(record, ids[0]);
  history.redo();
  expect(onNodesRestoredViaUndo).toHaveBeenCalledTimes(2);
  // The step of the deletion is gone. If it had stayed, undoing it would try to bring back nodes
  // that are already there.
  expect(undoSteps()).toEqual(['恢复删除节点', '创建节点']);
});

test('a deletion that is redone keeps what the assistant has written in the node since', () => {
  const added = editor.addNode({ kind: 'scene' })!;
  editor.deleteNodes([added]);
  history.undo();
  // With this option the edit leaves the redo of the deletion in place, which the next line
  // depends on.
  editor.updateNodeData(added, { label: '雨夜' }, { undo: 'others' });
  history.redo();
  expect(sceneIds()).toEqual(['scene-entry']);
  // The redo took the work as it was just before it, so this undo restores the node with the new
  // label rather than the one recorded at the first deletion.
  history.undo();
  expect(scenes()[1]?.label).toBe('雨夜');
});

test('a scene takes the length of its video in one step with it, but not that of one it had before', async () => {
  const url = 'https://media.example/clip.webm';
  const { resources } = work();
  const assets = ['long', 'short'].map((id) => ({ id, name: id, url: `${url}#${id}` }));
  document.work.edit(() => ({ ...work(), resources: { ...resources!, videos: { ...resources!.videos, assets } } }));
  // Receives the resolver of the first measurement, so that the test can answer it after the
  // second one.
  let answerLate: (seconds: number) => void = () => undefined;
  const measureShort = () => new Promise<number>((resolve) => setTimeout(resolve, 8000, 12.34));
  // The first call, for 'long', stays open until `answerLate`; the second, for 'short', gives
  // 12.34 after 8 seconds.
  measure.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve))).mockImplementationOnce(measureShort);
  editor.updateNodeData('scene-entry', { videoAssetId: 'long' });
  editor.updateNodeData('scene-entry', { videoAssetId: 'short' });
  await vi.advanceTimersByTimeAsync(8000);
  // The scene has the video 'short' by now, so the 99 seconds measured for 'long' must be dropped.
  answerLate(99);
  // Advances by nothing, but lets the pending promise callbacks run.
  await vi.advanceTimersByTimeAsync(0);
  expect(scenes()[0]).toMatchObject({ totalDuration: 12.3, handles: [{ timestamp: 12.3 }] });
  // The length came 8 seconds after the video, yet one undo takes back both, because the length is
  // written with an endless merging window.
  history.undo();
  expect(scenes()[0]).toMatchObject({ videoAssetId: '', totalDuration: 0 });
});

test('a scene takes the length of a video that only the main process can read, such as an AVI', async () => {
  const getOrGenerateThumbnail = async () => ({ success: true, thumbnailRelativePath: 'still.webp', duration: 20 });
  vi.stubGlobal('vantoroDesktop', { project: { getOrGenerateThumbnail } });
  document.open(createMinimalPloqSnapshot(), '/work');
  // Without a third argument the editor uses the real `measureSceneVideo`, which has to get the 20
  // seconds from the stubbed desktop bridge.
  new ChapterEditor(input(), history).updateNodeData('scene-entry', { videoAssetId: 'assets/old.avi' });
  await vi.advanceTimersByTimeAsync(0);
  expect(scenes()[0]).toMatchObject({ totalDuration: 20, handles: [{ timestamp: 20 }] });
});

// The first two covers count as the author's: one is outside the covers folder, the other inside
// it but with an ordinary name. The last two match the studio's own names, `cover_` or 64
// hexadecimal digits (32 times '0a'), and are replaced.
test.each([
  ['art/take1.jpg', 'art/take1.jpg'],
  ['assets/images/covers/poster.jpg', 'assets/images/covers/poster.jpg'],
  ['assets/images/covers/cover_take1_x.webp', 'take2.webp'],
  [`assets/images/covers/${'0a'.repeat(32)}.webp`, 'take2.webp'],
])('with another film the cover %s becomes %s', async (coverAssetId, after) => {
  const extractVideoFrame = async () => ({ success: true, outputPath: 'take2.webp' });
  vi.stubGlobal('vantoroDesktop', { project: { extractVideoFrame } });
  document.open(createMinimalPloqSnapshot(), '/work');
  editor = createEditor();
  // A key of its own keeps this edit out of the step of the video change, so the undo below stops
  // at the former cover.
  editor.updateNodeData('scene-entry', { coverAssetId }, { coalesceKey: 'cover' });
  measure.mockResolvedValue(20);
  editor.updateNodeData('scene-entry', { videoAssetId: 'take2.mp4' });
  // The code that makes covers is loaded with a dynamic import, which the fake clock doesn't
  // drive, so it is awaited separately.
  await vi.dynamicImportSettled();
  await vi.advanceTimersByTimeAsync(0);
  expect(scenes()[0]).toMatchObject({ coverAssetId: after, totalDuration: 20 });
  history.undo();
  expect(scenes()[0]).toMatchObject({ coverAssetId, videoAssetId: '' });
});

test('the chapter selection stays on its chapter, also for the edits of the same moment', () => {
  editor.addChapter();
  editor.addChapter();
  editor.updateChapterData(2, { title: '港口' });
  selected = { ...selected, chapterIndex: 2 };
  // The selection goes from 2 to 1 here and to 0 with the reordering, without a redraw in between.
  // The node must therefore land in the chapter that was at 2.
  editor.deleteChapter(0);
  editor.reorderChapters(1, 0);
  editor.addNode({ kind: 'scene' });
  expect(work().chapters.map(({ title, scenes: own }) => [title, own.length])).toEqual([
    ['港口', 1],
    ['新剧集草稿', 0],
  ]);
  expect(selected.chapterIndex).toBe(0);

  const render = () => editor.refreshSelectedChapter();
  // The first call has nothing to compare with and just remembers the chapter at index 0.
  render();
  editor.reorderChapters(0, 1);
  render();
  // The undo moves the chapter from 1 back to 0 but leaves the selected index at 1. The next
  // refresh finds the index unchanged and follows the remembered unit id to 0.
  history.undo();
  render();
  expect(selected.chapterIndex).toBe(0);
  history.redo();
  // Another work has an editor of its own.
  createEditor().refreshSelectedChapter();
  // The redo put the chapter at 1 again, but a fresh editor remembers no chapter and so leaves the
  // index alone.
  expect(selected.chapterIndex).toBe(0);
});

test('when another writer deletes the last chapter while it is shown, the one before it is shown', () => {
  editor.addChapter();
  selected.chapterIndex = 1;
  editor.refreshSelectedChapter();
  document.work.edit((latest) => ({ ...latest, chapters: latest.chapters.slice(0, 1) }));
  // The remembered unit id is gone, so index 1 is limited to the last one left, 0.
  editor.refreshSelectedChapter();
  expect(selected.chapterIndex).toBe(0);
});

test('duplicating leaves the clipboard as it was; the inspector shows the copy, which covers no other', () => {
  const positions = new Map([['scene-entry', { x: 0, y: 0 }]]);
  editor.copyNodes(['scene-entry'], positions);
  const added = editor.addNode({ kind: 'scene' })!;
  editor.duplicateNodes([added], new Map());
  // Copying nothing must not empty the clipboard, so the paste below still finds scene-entry.
  editor.copyNodes([], positions);
  const [pasted] = editor.pasteNodes();
  expect(scenes().find(({ id }) => id === pasted)).toMatchObject({
    label: '开场 副本',
    canvasPosition: { x: 48, y: 48 },
    isEntry: false,
  });
  expect(selected.nodeIds).toEqual([pasted]);

  // The place one step away, 48, is taken by the first copy, so this one goes two steps away, to
  // 96.
  const [next] = editor.pasteNodes();
  expect(scenes().find(({ id }) => id === next)?.canvasPosition).toEqual({ x: 96, y: 96 });
});

test('with no work open nothing happens', () => {
  document.close();
  editor.updateNodeData('scene-entry', { label: 'x' });
  editor.deleteNodes(['scene-entry']);
  expect([editor.addNode({ kind: 'scene' }), editor.pasteNodes(), document.current]).toEqual([undefined, [], null]);
});
