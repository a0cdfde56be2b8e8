/** Cuts a scene in two that play one after the other. */
import type { PloqChapter, PloqConnection, PloqHandle, PloqScene, PloqSnapshot } from '#schema';
import { sceneLength } from '#core';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { stoppableCall } from '#studio/platform/stoppableCall.ts';
import { StudioApiError } from '../operations/studioApi.ts';
import { createEndExit, round2, syncExitsToDuration } from './endExits.ts';
import { randomDigits } from './ids.ts';
import { applyPlacementMoves, planNodePlacement } from './insertion.ts';
import { mapChanged, withFields, withoutField } from './records.ts';

export interface SceneHalves {
  part1VideoAssetId: string;
  part2VideoAssetId: string;
}

export interface SplitSceneRequest extends SceneHalves {
  sceneId: string;
  splitTime: number;
  part2Label?: string | undefined;
}

const roundSec = (seconds: number) => round2(Math.max(0, seconds));
const makeId = (prefix: string) => `${prefix}-${Date.now().toString(36)}-${randomDigits(4)}`;

const sceneNotFound = (sceneId: string) => new StudioApiError('SCENE_NOT_FOUND', `未找到待切分场景: ${sceneId}`);

/** Sets the length of a scene with neither length nor video, such as the opening scene of a new work. */
function withStatedLength(scene: PloqScene): PloqScene {
  const totalDuration = sceneLength(scene) ?? 0;
  const handles = syncExitsToDuration(scene.id, scene.handles, scene.totalDuration, totalDuration);
  return { ...scene, totalDuration, handles };
}

export function splitSceneGraph(chapter: PloqChapter, request: SplitSceneRequest) {
  const stored = chapter.scenes.find(({ id }) => id === request.sceneId);
  if (!stored) throw sceneNotFound(request.sceneId);
  const scene = withStatedLength(stored);
  const [cut, total] = [roundSec(request.splitTime), roundSec(scene.totalDuration)];
  if (!(cut > 0 && cut < total))
    throw new StudioApiError('INVALID_SPLIT_TIME', `切分点 ${cut}s 必须在 0 ~ ${total}s 之间`);

  const isLater = ({ timestamp }: PloqHandle) => roundSec(timestamp) > cut;
  const endsInTime = (handle: PloqHandle) =>
    withFields(handle, { loopDuration: Math.min(handle.loopDuration, roundSec(cut - handle.timestamp)) });
  const relayHandle: PloqHandle = {
    id: makeId('handle-relay'),
    timestamp: cut,
    label: translate('canvas.next_part', '衔接下一段'),
    loopDuration: 0,
    loopVolume: 0,
  };
  const secondId = makeId('scene');
  /** Moves a connection to the half that has its exit. A connection that names no exit leaves by the first one. */
  const follow = (connection: PloqConnection): PloqConnection => {
    if (connection.source !== scene.id) return connection;
    const exit = scene.handles.find(({ id }) => id === connection.sourceHandle) ?? scene.handles[0];
    return exit && !isLater(exit) ? connection : { ...connection, source: secondId };
  };
  const connections = chapter.connections.map(follow);
  const followers = new Set(connections.filter(({ source }) => source === secondId).map(({ target }) => target));
  const plan =
    scene.canvasPosition &&
    planNodePlacement(chapter, {
      mountNodeId: scene.id,
      insertBeforeNodeIds: [...followers],
      fixedNodeIds: [scene.id],
    });

  const { fx } = scene;
  const isLeftEarly = scene.handles.some((handle) => !isLater(handle));
  const scene1: PloqScene = {
    ...scene,
    // Effects at the cut would interrupt the shot. An earlier exit still needs the one for leaving.
    ...(fx && { fx: isLeftEarly ? fx : withoutField(fx, 'exit') }),
    totalDuration: cut,
    videoAssetId: request.part1VideoAssetId,
    handles: [...scene.handles.filter((handle) => !isLater(handle)).map(endsInTime), relayHandle],
    endingType: 'failure',
  };
  const rest = roundSec(total - cut);
  const laterExits = scene.handles
    .filter(isLater)
    .map((handle) => ({ ...handle, timestamp: roundSec(roundSec(handle.timestamp) - cut) }));
  const scene2: PloqScene = {
    ...scene,
    ...(fx && { fx: withoutField(fx, 'enter') }),
    id: secondId,
    number: `${scene.number || 'SC'}-2`,
    label:
      request.part2Label ||
      (scene.label
        ? translate('canvas.second_half', '{label} (下半段)', { label: scene.label })
        : translate('canvas.new_scene', '新分镜')),
    totalDuration: rest,
    videoAssetId: request.part2VideoAssetId,
    // Without an exit the author couldn't continue the story from here.
    handles: laterExits.length > 0 ? laterExits : [createEndExit(secondId, rest)],
    isEntry: false,
    // Without a video, the cover is what viewers see.
    coverAssetId: request.part2VideoAssetId ? '' : scene.coverAssetId,
    ...(plan && { canvasPosition: plan.position }),
  };
  const relayConnection: PloqConnection = { source: scene.id, sourceHandle: relayHandle.id, target: secondId };
  const split = {
    ...chapter,
    scenes: chapter.scenes.flatMap((other) => (other === stored ? [scene1, scene2] : other)),
    connections: [...connections, relayConnection],
  };
  return {
    chapter: applyPlacementMoves(split, plan?.moves ?? []),
    scene1,
    scene2,
    relayHandle,
    relayConnection,
    follow,
  };
}

/** Splits a scene in any chapter. Connections into other chapters move too, or the second half would be skipped. */
export function splitSceneInWork(work: PloqSnapshot, request: SplitSceneRequest) {
  const index = work.chapters.findIndex(({ scenes }) => scenes.some(({ id }) => id === request.sceneId));
  if (index < 0) throw sceneNotFound(request.sceneId);
  const { chapter, follow, ...parts } = splitSceneGraph(work.chapters[index]!, request);
  const { globalConnections } = work.main;
  const main = withFields(work.main, { globalConnections: globalConnections && mapChanged(globalConnections, follow) });
  return { snapshot: { ...work, main, chapters: work.chapters.with(index, chapter) }, ...parts };
}

/** Cuts the video into two clips. The main process chooses their names, so only the returned paths count. */
export async function cutSceneVideo(
  projectRoot: string,
  videoPath: string,
  splitTime: number,
  signal?: AbortSignal,
): Promise<SceneHalves> {
  const dot = videoPath.lastIndexOf('.');
  const [base, extension] = dot > 0 ? [videoPath.slice(0, dot), videoPath.slice(dot)] : [videoPath, '.mp4'];
  const cut = async (part: number, stretch: { startTimeSec: number; durationSec?: number }) => {
    const target = `${base}_part${part}${extension}`;
    const { outputPath } = await stoppableCall(signal, (jobId) =>
      getProjectBridge().sliceVideoSegment(projectRoot, videoPath, target, stretch, jobId),
    );
    return outputPath;
  };
  const [part1VideoAssetId, part2VideoAssetId] = await Promise.all([
    cut(1, { startTimeSec: 0, durationSec: splitTime }),
    cut(2, { startTimeSec: splitTime }),
  ]);
  return { part1VideoAssetId, part2VideoAssetId };
}
