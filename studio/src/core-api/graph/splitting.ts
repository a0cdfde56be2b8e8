/** Cuts a scene in two, and its video with it. */
import { errorText } from '#studio/platform/errorText.ts';
import { cutSceneVideo, type SceneHalves, splitSceneGraph, splitSceneInWork } from '#studio/state/edits/splitScene.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { type InChapter, requireChapter } from './chapterAccess.ts';

interface SplitRequest extends InChapter {
  sceneId: string;
  /**
   * In seconds from the scene's start.
   */
  splitTime: number;
  /**
   * Giving either path turns off the automatic cut. A half without a path then keeps the scene's
   * whole video.
   */
  part1VideoAssetPath?: string;
  part2VideoAssetPath?: string;
  part2Label?: string;
}

export async function splitScene(params: SplitRequest, context: StudioExecutionContext) {
  const { sceneId, splitTime, part2Label } = params;
  const { chapter } = requireChapter(params.chapterIndex, context);
  const [part1, part2] = [params.part1VideoAssetPath, params.part2VideoAssetPath].map((path) =>
    assertMediaReference(path ?? ''),
  );
  const video = chapter.scenes.find(({ id }) => id === sceneId)?.videoAssetId ?? '';
  const uncut = {
    sceneId,
    splitTime,
    part2Label,
    part1VideoAssetId: part1 || video,
    part2VideoAssetId: part2 || video,
  };
  // Tries the split on the graph first: cutting the video is slow, and a refused split would leave clips behind.
  const trial = splitSceneGraph(chapter, uncut).scene1;
  // Cutting also needs the desktop bridge. Without it, both halves refer to the same uncut video.
  const needsCut = video && !part1 && !part2 && globalThis.vantoroDesktop;
  // Cuts at the length that the trial gave the first half, so that clip and graph agree.
  const clips = needsCut ? await cutVideo(video, trial.totalDuration, context) : {};

  // The work may have been edited during the cut, so the split is applied to the present snapshot,
  // not to the one that the trial used.
  const latest = context.getSnapshot();
  // Looks through all chapters, but compares only videos: if no scene has this id any more, the
  // check passes.
  const isSameVideo = latest.chapters.every(({ scenes }) =>
    scenes.every(({ id, videoAssetId }) => id !== sceneId || videoAssetId === video),
  );
  if (!isSameVideo)
    throw new StudioApiError('VIDEO_SLICE_FAILED', `切片期间场景 ${sceneId} 的视频已被更换，请重新切分`);
  const { snapshot, scene1, scene2, relayConnection } = splitSceneInWork(latest, { ...uncut, ...clips });
  context.edit(() => snapshot, {
    description: `时间轴切分场景: ${scene1.label || sceneId} at ${splitTime}s`,
    chapterUnitId: chapter.unitId,
  });
  return { scene1, scene2, relayConnection };
}

async function cutVideo(
  video: string,
  seconds: number,
  { projectRoot, signal }: StudioExecutionContext,
): Promise<SceneHalves> {
  const clips = await cutSceneVideo(projectRoot, assertMediaReference(video), seconds, signal).catch(
    (error: unknown) => {
      throw new StudioApiError('VIDEO_SLICE_FAILED', errorText(error) || '视频切片失败');
    },
  );
  // Covers a cancellation that the cut itself didn't report: throwing here keeps the caller from
  // editing the work.
  signal?.throwIfAborted();
  return clips;
}
