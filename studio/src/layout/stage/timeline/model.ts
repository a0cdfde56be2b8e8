/** The stickers of a stage as rows of timed blocks, and the arithmetic of their time windows. */
import { clamp, roundTo, type SemanticRole } from '#core';
import type { StageEntity, StageEntityType } from '#schema';
import { type TranslateFn } from '#studio/i18n/language.tsx';
import { twoDigits } from '#studio/state/media/formatMedia.ts';

export const FPS = 25;
const MEDIA_ROW_HEIGHT = 22;
export const TRIGGER_ROW_HEIGHT = 26;

const ACTION_PREFIX = 'action-';
const TRACK_PREFIX = 'track-';

export interface TimelineBlock {
  id: string;
  start: number;
  end: number;
  effectId: string;
  movable?: boolean;
  flexible?: boolean;
  disable?: boolean;
  minStart?: number;
  maxEnd?: number;
}

export interface TimelineRow {
  id: string;
  rowHeight?: number;
  actions: TimelineBlock[];
}

export type TimedSticker = Pick<StageEntity, 'id' | 'timeWindow' | 'timelineTrackId' | 'editorHidden'>;
export type TimeWindow = NonNullable<StageEntity['timeWindow']>;

export const WHOLE_SPAN: TimeWindow = { from: 0, to: -1 };

export const trackKeyOfEntity = ({ id, timelineTrackId }: TimedSticker): string => timelineTrackId || id;

const after = (prefix: string, id: string) => (id.startsWith(prefix) && id.slice(prefix.length)) || null;

/** Null for the rows and blocks that stand for no sticker. */
export const entityIdFromActionId = (id: string) => after(ACTION_PREFIX, id);
export const trackKeyFromRowId = (id: string) => after(TRACK_PREFIX, id);

export function buildTimelineRows(
  stickers: readonly TimedSticker[],
  duration: number,
  isLocked: boolean,
): TimelineRow[] {
  const fixedRow = (id: string, blockId: string, rowHeight: number): TimelineRow => ({
    id,
    rowHeight,
    actions: [{ id: blockId, effectId: id, start: 0, end: duration, movable: false, flexible: false, disable: true }],
  });
  const media = fixedRow('media', 'media-clip', MEDIA_ROW_HEIGHT);
  if (stickers.length === 0)
    return [media, fixedRow('empty-placeholder', 'empty-placeholder-action', TRIGGER_ROW_HEIGHT)];

  const tracks = new Map<string, TimelineBlock[]>();
  for (const sticker of stickers.filter(({ editorHidden }) => !editorHidden)) {
    const { from, to } = sticker.timeWindow ?? WHOLE_SPAN;
    // A sticker that begins after the stage's end would have no width, so it gets the last fifth.
    const start = clamp(from, 0, from < duration ? duration : duration * 0.8);
    const block = {
      id: ACTION_PREFIX + sticker.id,
      effectId: `effect-${sticker.id}`,
      start,
      end: to > 0 && from < duration ? clamp(to, start, duration) : duration,
      movable: !isLocked,
      flexible: !isLocked,
      minStart: 0,
      maxEnd: duration,
    };
    const key = trackKeyOfEntity(sticker);
    tracks.set(key, [...(tracks.get(key) ?? []), block]);
  }
  const rows = [...tracks].map(([key, blocks]) => ({
    id: TRACK_PREFIX + key,
    rowHeight: TRIGGER_ROW_HEIGHT,
    actions: blocks.sort((a, b) => a.start - b.start),
  }));
  return [media, ...rows];
}

/** The least length in seconds. It keeps a sticker from vanishing when its block is pushed together. */
const SHORTEST_WINDOW = 0.1;

/** The time window of a dropped block. One that reaches the end is open-ended, in case the stage becomes longer. */
export function windowOfBlock(start: number, end: number, duration: number): TimeWindow {
  const from = clamp(start, 0, duration - SHORTEST_WINDOW);
  return {
    from: roundTo(from, 2),
    to: end >= duration - 0.05 ? -1 : roundTo(Math.max(from + SHORTEST_WINDOW, end), 2),
  };
}

export function withInPoint({ to }: TimeWindow, time: number, duration: number): TimeWindow {
  const from = roundTo(clamp(time, 0, duration), 2);
  return { from, to: to > 0 && to <= from ? roundTo(from + 0.5, 2) : to };
}

export function withOutPoint({ from }: TimeWindow, time: number, duration: number): TimeWindow {
  return { from, to: roundTo(Math.max(from + SHORTEST_WINDOW, Math.min(time, duration)), 2) };
}

const SNAP_REACH_PX = 6;

/** Snaps a time to the nearest start or end of the stage or of a sticker, if one is close enough at this zoom. */
export function snapTime(
  time: number,
  stickers: readonly TimedSticker[],
  duration: number,
  scaleWidth: number,
): number {
  const edges = stickers.flatMap(({ timeWindow }) => (timeWindow ? [timeWindow.from, timeWindow.to] : []));
  const distanceTo = (point: number) => Math.abs(point - time);
  const inReach = [0, duration, ...edges].filter(
    (point) => point >= 0 && point <= duration && distanceTo(point) <= SNAP_REACH_PX / scaleWidth,
  );
  return inReach.sort((a, b) => distanceTo(a) - distanceTo(b))[0] ?? time;
}

/** The number of the frame at a time. The small addition makes up for rounding: 1.16 × 25 is slightly less than 29. */
export const frameAt = (seconds: number): number => Math.floor(Math.max(0, seconds) * FPS + 1e-6);

const minutesAndSeconds = (seconds: number) => `${twoDigits(seconds / 60)}:${twoDigits(seconds % 60)}`;

export function formatTime(seconds: number): string {
  const hundredths = seconds > 0 ? Math.round(seconds * 100) : 0;
  return `${minutesAndSeconds(hundredths / 100)}.${twoDigits(hundredths % 100)}`;
}

/** A label of the ruler; empty where labels would be too close to each other. */
export function formatRulerTime(value: number, scaleWidth: number): string {
  const second = Math.round(value);
  const every = scaleWidth < 35 ? 5 : scaleWidth < 65 ? 2 : 1;
  return value >= 0 && second % every === 0 ? minutesAndSeconds(second) : '';
}

export const stickerTags = (t: TranslateFn): Record<StageEntityType, { tag: string; role: SemanticRole }> => ({
  button: { tag: t('stage.timeline.button', '按钮'), role: 'accent2' },
  qte: { tag: 'QTE', role: 'accent2' },
  polygon: { tag: t('stage.timeline.polygon', '手势约束'), role: 'warn' },
  counter: { tag: t('stage.timeline.counter', '倒计时'), role: 'warn' },
  image: { tag: t('stage.timeline.image', '图片'), role: 'ok' },
  video: { tag: t('stage.timeline.video', '视频'), role: 'ok' },
  lottie: { tag: 'Lottie', role: 'ok' },
  pag: { tag: 'PAG', role: 'ok' },
  canvas: { tag: t('stage.timeline.canvas', '自由画布'), role: 'ok' },
  progress: { tag: t('stage.timeline.progress_bar', '进度条'), role: 'ok' },
});
