/*
 * Checks that edits which shorten a loop keep the stickers' times and warn of those the loop no
 * longer reaches. Each case opens a story whose scene `a` has a loop at second 3 that leads to
 * `c`, applies the edit, then restores the loop and expects the warning to go.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { OpenDocument } from '../document/OpenDocument.ts';
import { updateNodeDataInSnapshot } from '../edits/nodes.ts';
import { splitSceneInWork } from '../edits/splitScene.ts';
import { choice, scene, story } from '../edits/testStory.ts';
import { EditHistoryManager } from '../history/EditHistoryManager.ts';

vi.mock('#studio/components/notice.tsx');
// The mocked notice functions are shared by the cases, so calls of an earlier case would spoil the
// count below.
beforeEach(() => vi.clearAllMocks());

const halves = { part1VideoAssetId: 'a.mp4', part2VideoAssetId: 'b.mp4' };
const loop = (loopDuration: number) => (work: PloqSnapshot) =>
  updateNodeDataInSnapshot(work, 'a', { handles: [{ ...work.chapters[0]!.scenes[0]!.handles[0]!, loopDuration }] })
    .nextSnapshot;

// Each edit leaves a loop of 2 seconds: the first two end the scene at 5, and the loop starts at
// 3.
test.each<[string, number, (work: PloqSnapshot) => PloqSnapshot]>([
  ['the razor', 4, (work) => splitSceneInWork(work, { sceneId: 'a', splitTime: 5, ...halves }).snapshot],
  ['a shorter scene', 4, (work) => updateNodeDataInSnapshot(work, 'a', { totalDuration: 5 }).nextSnapshot],
  ['a shorter loop', 4, loop(2)],
  ['a loop in place of a still', 0, loop(2)],
])('%s leaves the stickers their times, and names those that it hides until they show again', (_, length, edit) => {
  const sticker = (id: string, from: number) => ({ id, name: id, type: 'button', timeWindow: { from, to: 4 } });
  const receivers = [{ listenSourceType: 'time_video', timeThreshold: 3 }];
  // With 2 seconds, `late` starts too late and `told` waits for second 3, while `early` still
  // shows from 1.
  const entities = [sticker('early', 1), sticker('late', 2), { ...sticker('told', 0), receivers }];
  const handles = [{ id: 'at-3', label: '', timestamp: 3, loopDuration: length }];
  const opened = story({
    scenes: [scene('a', [], { handles })],
    interactions: [choice('c', [], { stage: { entities } })],
    connections: ['a at-3 c'],
  });
  const document = new OpenDocument(new EditHistoryManager());
  document.open(opened, null);
  document.work.edit(edit);

  expect(document.current!.chapters[0]!.interactions[0]!.stage).toBe(opened.chapters[0]!.interactions[0]!.stage);
  expect(notify).toHaveBeenLastCalledWith('warning', expect.stringMatching(/late、told$/), expect.anything());
  // Restores the former length; 0 means a loop without end, which reaches all the times.
  document.work.edit(loop(length));
  expect(dismissNotice).toHaveBeenCalledOnce();
});
