/** The media under the stage, and how long the stage lasts over them. */
import {
  clamp,
  EMPTY_STAGE_MEDIA,
  resolveNodeStageMedia,
  sceneLength,
  type StageMedia,
  type UpstreamScene,
} from '#core';
import type { PloqResources, PloqSnapshot, StageEntity } from '#schema';
import { withLoopDuration, withTriggerTime } from '#studio/layout/inspector/scene/timelineHandles.ts';
import { round2, withoutLoop } from '#studio/state/edits/endExits.ts';
import { mapChanged, withFields } from '#studio/state/edits/records.ts';
import { releaseVideo } from '#studio/state/media/decodeFirstFrame.ts';
import { findTargetChapter, type StageAddress } from '#studio/state/stages/endings.ts';

type Target = StageAddress | null;
type Snapshot = PloqSnapshot | null;

export function resolveStageMedia(target: Target, snapshot: Snapshot, resources?: PloqResources): StageMedia {
  if (!snapshot || (target?.targetType !== 'interaction' && target?.targetType !== 'ending')) return EMPTY_STAGE_MEDIA;
  return resolveNodeStageMedia({ ...target, chapterIndex: findTargetChapter(snapshot, target) }, snapshot, resources);
}

/** A scene that leads into the edited interaction. */
export interface UpstreamSceneCandidate extends UpstreamScene {
  key: string;
  edgeSourceHandle: string;
  hasVideo: boolean;
}

export function collectUpstreamSceneCandidates(target: Target, snapshot: Snapshot): UpstreamSceneCandidate[] {
  const chapter = target?.targetType === 'interaction' && snapshot?.chapters[findTargetChapter(snapshot, target)];
  if (!chapter) return [];
  return chapter.connections.flatMap(({ source, target: into, sourceHandle: edgeSourceHandle }) => {
    const scene = into === target.targetId && chapter.scenes.find(({ id }) => id === source);
    if (!scene) return [];
    const handle = scene.handles.find(({ id }) => id === edgeSourceHandle) ?? scene.handles[0];
    return {
      key: `${scene.id}::${edgeSourceHandle}`,
      sceneId: scene.id,
      edgeSourceHandle,
      handleId: handle?.id ?? '',
      label: scene.label || scene.number || scene.id,
      timestamp: handle?.timestamp ?? 0,
      loopDuration: handle?.loopDuration ?? 0,
      hasVideo: Boolean(scene.videoAssetId),
    };
  });
}

/** The work as if only the preferred scene led into the interaction. Unchanged if that scene is the first anyway. */
export function withPreviewUpstream(target: Target, snapshot: PloqSnapshot, preferredKey: string | null): PloqSnapshot {
  if (!preferredKey) return snapshot;
  const preferred = collectUpstreamSceneCandidates(target, snapshot).find(
    ({ key }, index) => index > 0 && key === preferredKey,
  );
  if (!preferred) return snapshot;
  const chapters = snapshot.chapters.map((chapter) => ({
    ...chapter,
    connections: chapter.connections.filter(
      ({ source, target: into, sourceHandle }) =>
        into !== target?.targetId || (source === preferred.sceneId && sourceHandle === preferred.edgeSourceHandle),
    ),
  }));
  return { ...snapshot, chapters };
}

export const isSliceOfScene = ({ mode }: StageMedia) => mode === 'scene_loop_slice' || mode === 'scene_freeze_frame';

/** The stage's length in seconds. `measured` is the length of the video, once it has been loaded. */
export function resolveStageDuration(background: StageMedia, timeoutSeconds: number, measured: number | null): number {
  if (background.mode === 'scene_loop_slice') return background.timeRange.duration || 4;
  if (timeoutSeconds > 0) return timeoutSeconds;
  return (background.mode !== 'scene_freeze_frame' && (measured ?? background.mediaDuration)) || 10;
}

const PAGE_SECONDS = 10;

/** An ending page stays until the viewer leaves it, so its timeline is long enough for the author's timings. */
export function lengthOfEndingPage(stickers: readonly StageEntity[]): number {
  const moments = stickers.flatMap(({ timeWindow }) => (timeWindow ? [timeWindow.from, timeWindow.to] : []));
  return Math.ceil(Math.max(PAGE_SECONDS, ...moments) / PAGE_SECONDS) * PAGE_SECONDS;
}

function clampUpstreamAnchorTime(sceneDuration: number, time: number): number {
  return round2(clamp(Number.isFinite(time) ? time : 0, 0, sceneDuration > 0 ? sceneDuration : Infinity));
}

export type UpstreamHandlePatch = Partial<Pick<UpstreamScene, 'timestamp' | 'loopDuration'>>;

/** Changes the exit of the scene before the interaction. If the scene's length is known, the loop ends within it. */
export function patchUpstreamHandleInSnapshot(
  snapshot: PloqSnapshot,
  { sceneId, handleId }: Pick<UpstreamScene, 'sceneId' | 'handleId'>,
  { timestamp, loopDuration }: UpstreamHandlePatch,
): PloqSnapshot {
  const chapters = mapChanged(snapshot.chapters, (chapter) => {
    const scenes = mapChanged(chapter.scenes, (scene) => {
      if (scene.id !== sceneId) return scene;
      const length = sceneLength(scene) ?? Number.MAX_SAFE_INTEGER;
      const handles = mapChanged(scene.handles, (handle) => {
        if (handle.id !== handleId) return handle;
        const moved =
          timestamp === undefined
            ? handle
            : withTriggerTime(handle, clampUpstreamAnchorTime(length, timestamp), length);
        if (loopDuration === undefined) return withFields(handle, moved);
        const unlooped = moved === handle ? withoutLoop(handle, scene, length) : moved;
        return withFields(handle, withLoopDuration(unlooped, Math.min(loopDuration, length), length));
      });
      return withFields(scene, { handles });
    });
    return withFields(chapter, { scenes });
  });
  return withFields(snapshot, { chapters });
}

/** Calls `tell` with the media's width divided by its height, once loaded. Returns a function to cancel. */
export function measureNaturalRatio(
  { bgMediaUrl, bgMediaType }: StageMedia,
  tell: (ratio: number) => void,
): () => void {
  if (!bgMediaUrl || bgMediaType === 'none') return () => {};
  const report = (width: number, height: number) => width > 0 && height > 0 && tell(width / height);
  if (bgMediaType === 'image') {
    const image = new Image();
    image.onload = () => report(image.naturalWidth, image.naturalHeight);
    image.src = bgMediaUrl;
    return () => void (image.onload = null);
  }
  const video = document.createElement('video');
  video.preload = 'metadata';
  video.onloadedmetadata = () => {
    report(video.videoWidth, video.videoHeight);
    releaseVideo(video);
  };
  video.src = bgMediaUrl;
  return () => releaseVideo(video);
}

/** Whether the interaction lies over a still of the scene before. The timeline is locked then. */
export const isUntimed = ({ mode, upstreamScene }: StageMedia): boolean =>
  mode === 'scene_freeze_frame' && Boolean(upstreamScene);
