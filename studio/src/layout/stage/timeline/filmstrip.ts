/** Cuts small frames from videos, for their timeline blocks. */
import type { StageMedia } from '#core';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { getLruEntry, setLruEntry } from '#studio/platform/lru.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { releaseVideo } from '#studio/state/media/decodeFirstFrame.ts';

export interface FilmstripSpec {
  kind: 'video' | 'still';
  src: string;
  startSec: number;
  endSec: number;
  /** Repeats one picture instead of showing several frames. */
  tile: boolean;
}

const mediaLabels = (t: TranslateFn): Record<StageMedia['mode'], string> => ({
  scene_freeze_frame: t('stage.timeline.scene_still', '参考媒体（定格帧）'),
  scene_loop_slice: t('stage.timeline.scene_loop', '参考媒体（切片循环）'),
  scene_image: t('stage.timeline.scene_image', '参考媒体（底图）'),
  interaction_video: t('stage.timeline.waiting_video', '参考媒体（待机视频）'),
  empty: t('stage.timeline.nothing_behind_stage', '参考媒体（未关联）'),
});

/** What the background's row shows on a stage of `span` seconds. */
export function resolveMediaTrackPresentation(background: StageMedia, span: number, t: TranslateFn) {
  const { mode, bgMediaUrl: src, bgMediaType, startOffset: startSec } = background;
  const tile = mode === 'scene_freeze_frame' || mode === 'scene_image';
  const length = tile || mode === 'empty' ? 0 : span;
  const kind = bgMediaType === 'image' ? 'still' : 'video';
  const filmstrip: FilmstripSpec | undefined = src
    ? { kind, src, startSec, endSec: startSec + length, tile }
    : undefined;
  return {
    badge: mode === 'empty' ? '—' : tile ? 'IMAGE' : 'VIDEO',
    label: mediaLabels(t)[mode],
    length,
    isStill: tile,
    filmstrip,
  };
}

const SECONDS_PER_FRAME = 0.75;
const MAX_FRAMES = 24;
const FRAME_WIDTH = 128;
const FRAME_CACHE_MAX = 80;
/** How long a video may take to answer, so that it doesn't hold up the strips after it. */
const ANSWER_TIMEOUT_MS = 15_000;

/** The times at which a strip's frames are taken. */
export function planFilmstripFrames({
  startSec,
  endSec,
  tile,
}: Pick<FilmstripSpec, 'startSec' | 'endSec' | 'tile'>): number[] {
  const span = endSec - startSec;
  if (tile || !(span > 0)) return [startSec];
  const count = Math.min(MAX_FRAMES, Math.max(2, Math.ceil(span / SECONDS_PER_FRAME)));
  return Array.from({ length: count }, (_, index) => startSec + ((index + 0.5) * span) / count);
}

const frameCache = new Map<string, string[]>();
/** Each strip needs a video decoder, so only one strip is made at a time. */
const inTurn = createQueues();

/** Makes a strip and reports its frames as they come. If the video fails half-way, the frames so far are cached. */
export async function cutFilmstrip(
  src: string,
  times: readonly number[],
  tell: (frames: string[]) => void,
  signal: AbortSignal,
): Promise<void> {
  const key = `${src}|${times.map((time) => time.toFixed(2)).join(',')}`;
  const tellCached = () => {
    const cached = getLruEntry(frameCache, key);
    if (cached) tell(cached);
    return cached !== undefined;
  };
  if (tellCached()) return;
  await inTurn('', async () => {
    if (signal.aborted || tellCached()) return;
    const video = Object.assign(document.createElement('video'), {
      crossOrigin: 'anonymous',
      muted: true,
      preload: 'auto',
      src,
    });
    let frames: string[] = [];
    let isWell = await answers(video, 'loadeddata', signal);
    // Stops short of the video's end, where a finished seek may not show its picture yet.
    const last = Math.max(0, video.duration - 0.05);
    for (const time of times.map((wanted) => Math.min(wanted, last))) {
      if (isWell && Math.abs(video.currentTime - time) > 0.001) {
        video.currentTime = time;
        isWell = await answers(video, 'seeked', signal);
      }
      if (!isWell) break;
      tell((frames = [...frames, drawFrame(video)]));
    }
    releaseVideo(video);
    if (!signal.aborted) setLruEntry(frameCache, key, frames, FRAME_CACHE_MAX);
  });
}

/** Waits for an event of the video. False if the video fails, takes too long, or `signal` ends the wait. */
function answers(video: HTMLVideoElement, event: string, signal: AbortSignal): Promise<boolean> {
  const listening = new AbortController();
  return new Promise<boolean>((resolve) => {
    video.addEventListener(event, () => resolve(true), listening);
    video.addEventListener('error', () => resolve(false), listening);
    signal.addEventListener('abort', () => resolve(false), listening);
    setTimeout(() => resolve(false), ANSWER_TIMEOUT_MS);
  }).finally(() => listening.abort());
}

function drawFrame(video: HTMLVideoElement): string {
  const canvas = document.createElement('canvas');
  canvas.width = FRAME_WIDTH;
  canvas.height = Math.max(
    2,
    Math.round(FRAME_WIDTH * (video.videoWidth ? video.videoHeight / video.videoWidth : 9 / 16)),
  );
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', 0.72);
}
