/** Adapts the lengths of scenes when their video is rendered again under the same name. */
import { logicalAssetPath, type PloqScene, type PloqSnapshot } from '#schema';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { firstNames, translate } from '#studio/i18n/language.tsx';
import { createQueues } from '#studio/platform/queue.ts';
import { openDocument, type OpenWork } from '../document/openWork.ts';
import { roundVideoDurationSeconds } from '../media/durationProbe.ts';
import { measureSceneVideo } from '../media/sceneVideo.ts';
import { isScene, type StoryNode } from './connections.ts';
import { describeLostTimes, handlesPatchFor } from './endExits.ts';
import { updateNodes } from './nodes.ts';

export const newLengthText = (scenes: readonly PloqScene[], n: number): string =>
  translate('canvas.video_length_changed', '「{scenes}」的视频现在长 {n}s', {
    scenes: firstNames(scenes.map(({ label }) => label)),
    n,
  });

/**
 * The last known length of each replaced video. A half-rendered video is measured too short, so its scenes are
 * adapted again as it grows.
 */
const formerLengths = new Map<string, number>();
/** One measurement of a video at a time, so that the latest counts. */
const inOrder = createQueues();

/**
 * Gives a replaced video's new length to scenes that were as long as the old one, unless exits or loops would be cut
 * short. Scenes that undo brings back later get it, too. Asks the author about the other scenes.
 */
export const followNewCut = (work: OpenWork, video: string, knownLength = 0): Promise<void> =>
  inOrder(`${work.projectRoot}/${video}`, () => measureAndFollow(work, video, knownLength));

async function measureAndFollow(work: OpenWork, video: string, knownLength: number): Promise<void> {
  // Scenes without a set length (0) follow their video anyway.
  const isOfVideo = (node: StoryNode): node is PloqScene =>
    isScene(node) && node.totalDuration > 0 && logicalAssetPath(node.videoAssetId) === video;
  const scenes = () => work.current?.chapters.flatMap((chapter) => chapter.scenes.filter(isOfVideo)) ?? [];
  const id = `new-cut:${work.projectRoot}/${video}`;
  const formerLength = formerLengths.get(id) ?? knownLength;
  if (scenes().length === 0 && formerLength === 0) return;
  formerLengths.set(id, formerLength);
  const measured = await measureSceneVideo(work.current?.resources, work.projectRoot, video);
  const totalDuration = roundVideoDurationSeconds(measured);
  if (totalDuration === 0) return;
  formerLengths.set(id, totalDuration);
  if (totalDuration === roundVideoDurationSeconds(formerLength)) return;

  const changesOf = (scene: PloqScene) => ({ totalDuration, ...handlesPatchFor(scene, { totalDuration }, false) });
  const lossesOf = (scene: PloqScene) => describeLostTimes(scene, changesOf(scene).handles);
  const follows = (scene: PloqScene) => Math.abs(scene.totalDuration - formerLength) <= 0.1 && !lossesOf(scene);
  const align = (isMeant: (scene: PloqScene) => boolean) => (state: PloqSnapshot) =>
    updateNodes(state, (node) => (isOfVideo(node) && isMeant(node) ? { ...node, ...changesOf(node) } : node));
  work.edit(align(follows), { undo: 'lasting', save: 'yields' });
  // A difference of up to half a second is too small to ask about.
  const others = scenes().filter((scene) => Math.abs(scene.totalDuration - totalDuration) > 0.5);
  if (others.length === 0) return dismissNotice(id);
  const label = translate('inspector.scene.duration_align_video', '对齐视频 {n}s', { n: totalDuration });
  const alignAll = align((scene) => scene.totalDuration !== totalDuration);
  // The notice stays, since whoever renders videos looks at another program. By then the work may have been reopened.
  const opened = () => [work, openDocument.work].find((one) => one.current && one.projectRoot === work.projectRoot);
  notify('warning', newLengthText(others, totalDuration), {
    id,
    description: others.map(lossesOf).filter(Boolean).join('\n'),
    duration: Infinity,
    action: { label, run: () => void opened()?.edit(alignAll, { description: '修改节点属性' }) },
  });
}
