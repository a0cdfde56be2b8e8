/*
 * Builds new stickers from a table of defaults per kind, and copies existing ones beside their
 * source. Both ways draw a free id and a layer from the stickers that are passed in, so callers
 * should pass the stage's current list. A copy then gets new ids for its emitters and receivers,
 * and new names for signals that name the source or that only the source uses. Adding the returned
 * sticker to the stage is left to the caller.
 */
import { clampCenter, roundTo } from '#core';
import {
  DEFAULT_STAGE_POLYGON_POINTS,
  nextStageEntityZIndex,
  type StageEntity,
  StageEntitySchema,
  type StageEntityType,
  type StagePolygonPoint,
  type StageVisualConfig,
} from '#schema';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import { translate } from '#studio/i18n/language.tsx';
import { copyRecord } from '../edits/records.ts';
import { mapMembers } from '../export/assetReferences.ts';
import { collectSignalWiring, newNames } from './signals.ts';

type Stickers = readonly StageEntity[];
type Size = [w: number, h: number];

interface StickerKind {
  /**
   * Shares of the frame's width and height, not pixels: [1, 1] is the whole frame.
   */
  size: Size;
  /** The sticker shows a text of its own. */
  hasText?: boolean;
  /** The size of the target zone for dragging. */
  zone?: Size;
  /**
   * Laid over the common look in `createDefaultStageEntity`, so a kind lists only what differs
   * from it.
   */
  visual?: Partial<StageVisualConfig>;
  /**
   * Spread last into the new sticker, so a key here replaces the whole field of that name instead
   * of merging with it.
   */
  fields?: object;
}

const PLATE = { backgroundType: 'color', backgroundColor: '#2c2c2e', borderRadius: 4, borderWidth: 1 } as const;
/**
 * Its size also serves as the drag target zone of the kinds that set no `zone`.
 */
const TEXT_PLATE: StickerKind = { size: [0.18, 0.065], hasText: true, visual: PLATE };
const PICTURE = { zone: [0.25, 0.25], visual: { imageFit: 'contain' } } satisfies Partial<StickerKind>;

/**
 * The `Record` type makes a new sticker type a compile error until it has an entry here.
 */
const KINDS: Record<StageEntityType, StickerKind> = {
  button: { ...TEXT_PLATE, fields: { styleInherit: true, layoutMode: 'layout', anchorMode: 'device' } },
  qte: TEXT_PLATE,
  counter: TEXT_PLATE,
  image: { ...PICTURE, size: [0.25, 0.25] },
  video: { size: [0.4, 0.225], fields: { ignoreEvents: true, video: {} } },
  progress: {
    size: [0.6, 0.02],
    visual: PLATE,
    fields: { ignoreEvents: true, progress: { input: { value: 50 } } },
  },
  lottie: { ...PICTURE, size: [0.2, 0.12], fields: { animated: { format: 'lottie' } } },
  pag: { ...PICTURE, size: [0.2, 0.12], fields: { animated: { format: 'pag' } } },
  polygon: {
    size: [0.22, 0.22],
    visual: { borderWidth: 1, borderColor: '#ffffff' },
  },
  canvas: {
    size: [1, 1],
    visual: { borderWidth: 1, borderColor: 'rgba(255, 255, 255, 0.35)' },
    fields: { canvasConfig: {} },
  },
};

/** Whether the sticker has the size that new ones of its kind get. */
export const hasDefaultSize = ({ type, transform: { w, h, fixedSize } }: StageEntity): boolean =>
  !fixedSize && w === KINDS[type].size[0] && h === KINDS[type].size[1];

/**
 * Matched by index with `DEFAULT_STAGE_POLYGON_POINTS`, so the order must follow those points.
 */
const CORNERS = ['top_left', 'top_right', 'bottom_right', 'bottom_left'];

/** The outline of a new polygon, its corners named in the author's language. */
export const squareOutline = (): StagePolygonPoint[] =>
  DEFAULT_STAGE_POLYGON_POINTS.map((point, index) => ({
    ...point,
    name: translate(`stage.kinds.${CORNERS[index]}`, point.name),
  }));

const canvasesOf = (stickers: Stickers) => stickers.filter(({ type }) => type === 'canvas');

/** New canvases get the layers 1 to 9, below other new stickers. */
function nextLayer(type: StageEntityType, stickers: Stickers): number {
  if (type !== 'canvas') return nextStageEntityZIndex(stickers);
  // The 0 covers a stage without canvases, which gives layer 1. With canvases on 3 and 7 the next
  // one gets 8. Once one is on 9, further canvases share layer 9.
  return Math.min(9, Math.max(0, ...canvasesOf(stickers).map(({ zIndex }) => zIndex)) + 1);
}

export function createDefaultStageEntity(type: StageEntityType, count: number, stickers: Stickers = []): StageEntity {
  const { size, hasText, zone = TEXT_PLATE.size, visual, fields } = KINDS[type];
  // Canvases are numbered among themselves and ignore `count`: with two canvases present the next
  // is number 3, while a button with `count` 4 is number 5.
  const number = (type === 'canvas' ? canvasesOf(stickers).length : count) + 1;
  // The schema completes what is left out here, such as the position, and throws if a default in
  // `KINDS` doesn't fit it.
  return StageEntitySchema.parse({
    id: uniqueEntityId(stickers),
    type,
    name: `${translate(`new_sticker.${type}`)} ${number}`,
    zIndex: nextLayer(type, stickers),
    transform: { w: size[0], h: size[1] },
    timeWindow: {},
    visual: {
      fontColor: '#ffffff',
      backgroundColor: 'transparent',
      gradientColorEnd: '#1c1c1e',
      imageFit: 'cover',
      borderRadius: 0,
      borderColor: STUDIO_TOKEN.accent,
      ...visual,
      ...(hasText && { text: translate('new_sticker.text', '按钮文字') }),
    },
    draggable: { targetZone: { x: 0.25, w: zone[0], h: zone[1] }, radialPivot: {} },
    ...(type === 'polygon' && { polygonConfig: { activePointId: 'pt_1', points: squareOutline() } }),
    ...fields,
  });
}

/** Makes an id of the prefix and the time, and adds a number if the id is taken. */
export function uniqueTimeId(prefix: string, taken: readonly { id: string }[]): string {
  const ids = new Set(taken.map(({ id }) => id));
  let id = `${prefix}-${Date.now()}`;
  // Needed when several parts are made within one millisecond: if `ent-1000` is taken,
  // `ent-1000-1` is tried next. The rising number ends the loop even while the clock stands still.
  for (let count = 1; ids.has(id); count++) id = `${prefix}-${Date.now()}-${count}`;
  return id;
}

const uniqueEntityId = (stickers: readonly { id: string }[]): string => uniqueTimeId('ent', stickers);

/**
 * Matches the ending in both languages, so that copying a copy doesn't pile endings up: "Door copy
 * 2" is cut back to "Door" before the new suffix is added.
 */
const COPY_ENDING = /(\s*副本|\s+copy)(\s*\d+)?$/;

/**
 * Tries the bare suffix first, then the numbers 2 to 99, and after that appends the time. A name
 * that consists of nothing but the ending is kept whole, as the stem would be empty.
 */
export function nextCopyName(name: string, stickers: readonly { name: string }[]): string {
  const copy = `${name.replace(COPY_ENDING, '') || name}${translate('canvas.copy_suffix', ' 副本')}`;
  const taken = new Set(stickers.map((sticker) => sticker.name));
  const names = [copy, ...Array.from({ length: 98 }, (_, index) => `${copy} ${index + 2}`)];
  return names.find((candidate) => !taken.has(candidate)) ?? `${copy} ${Date.now()}`;
}

export function renewSignalIds<Item extends { id?: string | undefined }>(
  items: readonly Item[],
  prefix: string,
): Item[] {
  // The number is the item's position: with the prefix `ent-5` the second item gets `ent-5-s2`.
  // Items without an id stay without one but still count.
  return items.map((item, index) => (item.id ? { ...item, id: `${prefix}-s${index + 1}` } : { ...item }));
}

/**
 * Gives the copy its own ready-made signals, which name their sticker, and those that are given in `renamed`: with
 * shared ones, a tap would trigger both stickers.
 */
export function withOwnSignal(copy: StageEntity, sourceId: string, renamed?: ReadonlyMap<string, string>): StageEntity {
  // Compares whole parts between colons, so an id that merely starts with the source's id is left
  // alone. For a copy `ent-9` of `ent-5`, `BOOT:ent-5` becomes `BOOT:ent-9`.
  const ownPart = (part: string) => (part === sourceId ? copy.id : part);
  const own = (signal: string) =>
    /^(BOOT|ENDING|PF):/.test(signal)
      ? signal.split(':').map(ownPart).join(':')
      : (renamed?.get(signal.trim()) ?? signal);
  // Descends into nested members, because signal names also sit in the actions of a receiver.
  // Sending and listening sides go through the same renaming, which keeps the copy wired to
  // itself.
  const follow = <T>(owner: T): T =>
    mapMembers(owner, (member, field) => {
      if (typeof member !== 'string') return follow(member);
      return field === 'signalName' || field === 'listenSignal' ? own(member) : member;
    });
  return { ...copy, emitters: follow(copy.emitters), receivers: follow(copy.receivers) };
}

/** Returns new names for the signals by which a sticker triggers only itself. */
function renamePrivateSignals(source: StageEntity, stickers: Stickers): Map<string, string> {
  const { senders, listeners } = collectSignalWiring([source]);
  const others = collectSignalWiring(stickers.filter(({ id }) => id !== source.id));
  // A signal that another sticker sends or hears keeps its name, so the copy takes part in the
  // same exchange as its source.
  const shared = [...others.senders.keys(), ...others.listeners.keys()];
  const own = [...senders.keys()].filter((signal) => listeners.has(signal) && !shared.includes(signal));
  // `newNames` renames only names that are taken. Passing the source's own senders as taken
  // therefore gives each private signal a new name, such as `open_2` for `open` if that is free.
  return newNames(own, [...senders.keys(), ...shared]);
}

const OFFSET_STEP_PX = 10;
const MAX_OFFSET_STEPS = 20;

/**
 * Copies a sticker, and places the copy beside it, unless the theme places both. `box` is the area in which the source
 * is placed, in pixels.
 */
export function cloneStageEntity(
  source: StageEntity,
  stickers: Stickers,
  box: { width: number; height: number },
): StageEntity {
  const id = uniqueEntityId(stickers);
  const copy = copyRecord(source);
  if (source.layoutMode !== 'layout') Object.assign(copy.transform, freePlaceBeside(source, stickers, box));
  const renewed = {
    id,
    name: nextCopyName(source.name, stickers),
    zIndex: nextLayer(source.type, stickers),
    emitters: renewSignalIds(copy.emitters, id),
    receivers: renewSignalIds(copy.receivers, id),
  };
  // The new id must already be in place here, since `withOwnSignal` writes `copy.id` into the
  // signals that name the source.
  return withOwnSignal({ ...copy, ...renewed }, source.id, renamePrivateSignals(source, stickers));
}

function freePlaceBeside(source: StageEntity, stickers: Stickers, box: { width: number; height: number }) {
  const { x, y, w, h } = source.transform;
  // Candidates run diagonally in steps of 10 pixels, converted to shares. In a box of 400 by 800
  // the first step adds 0.025 to x and 0.0125 to y. The minimum of 1 prevents a division by zero
  // for a box without a size.
  const places = Array.from({ length: MAX_OFFSET_STEPS }, (_, index) => ({
    x: clampCenter(x + ((index + 1) * OFFSET_STEP_PX) / Math.max(1, box.width), w),
    y: clampCenter(y + ((index + 1) * OFFSET_STEP_PX) / Math.max(1, box.height), h),
  }));
  const others = stickers.filter(({ id }) => id !== source.id).map(({ transform }) => transform);
  // A place is taken only if another sticker has nearly the same x and y. Mere overlap doesn't
  // count.
  const isFree = (place: { x: number; y: number }) =>
    others.every((other) => Math.abs(other.x - place.x) >= 0.0001 || Math.abs(other.y - place.y) >= 0.0001);
  // When all 20 places are taken, the farthest one is used.
  const place = places.find(isFree) ?? places.at(-1)!;
  return { x: roundTo(place.x, 4), y: roundTo(place.y, 4) };
}
