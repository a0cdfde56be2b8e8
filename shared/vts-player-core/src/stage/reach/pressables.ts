/**
 * Whatever a viewer may press is wholly on the screen and large enough for a finger, also on screens that the author has never
 * seen. Stickers of which that is true already stay as they were laid out.
 */
import type { InteractionLayout, StageEmitterEvent, StageEntity } from '#schema';
import { centreOf, resolveEntityTargetBox, type StageBox, type StageSurface } from '../geometry.ts';
import { computeLayoutModeGeometry } from '../layoutMode.ts';
import { drawnGeometry, type Extent, extentOf, movedInto, type PresentedEntity } from './drawn.ts';

/** What a finger hits without aiming, and what it still hits among neighbours. A sticker that was designed smaller stays so. */
const FINGER = { free: 48, crowded: 40 };
/** Between stickers that make room for each other. */
const GAP = 8;

const NOT_BY_HAND: readonly StageEmitterEvent[] = ['anim_start', 'anim_complete', 'entity_enter', 'entity_exit'];

/** Whether a press on the entity does anything. */
export const isStageButton = ({ ignoreEvents, emitters, triggerBinding }: StageEntity): boolean =>
  !ignoreEvents && (triggerBinding.mode !== 'none' || emitters.some(({ event }) => !NOT_BY_HAND.includes(event)));

const isDraggable = ({ ignoreEvents, draggable }: StageEntity) => !ignoreEvents && draggable?.enabled === true;

interface Pressable extends Extent {
  entity: PresentedEntity;
  target: StageBox;
  stored: Extent;
  /** At the size that the stage was designed for. */
  design: Extent;
  isArranged: boolean;
}

/** How far two rectangles lie over each other, along both axes. */
const overlapOf = (a: Extent, b: Extent) => ({
  x: (a.width + b.width) / 2 - Math.abs(a.x - b.x),
  y: (a.height + b.height) / 2 - Math.abs(a.y - b.y),
});

/** Places are rounded to whole pixels, which may make neighbours touch. */
function isOver(a: Extent, b: Extent): boolean {
  const { x, y } = overlapOf(a, b);
  return x > 1 && y > 1;
}

/** Stickers that lie over each other by design, as a button on a card, may go on doing so. */
const areApart = (a: Pressable, b: Pressable) => !isOver(a.design, b.design);

const covers = ({ x, y, width, height }: Extent, { left, top, ...room }: StageBox) =>
  x - width / 2 <= left &&
  y - height / 2 <= top &&
  x + width / 2 >= left + room.width &&
  y + height / 2 >= top + room.height;

function growthOf(sticker: Pressable, all: readonly Pressable[]): number {
  const { entity, stored, design } = sticker;
  // What is dragged has to fit where it goes.
  if (sticker.isArranged || isDraggable(entity)) return 1;
  const growthTo = (size: number) =>
    Math.max(1, Math.min(size, design.width, design.height) / Math.min(stored.width, stored.height));
  const wanted = growthTo(FINGER.free);
  if (wanted === 1) return 1;
  const neighbours = all.filter((other) => other !== sticker && !other.isArranged && areApart(sticker, other));
  const rooms = neighbours.map(({ stored: { x, y, width, height } }) =>
    Math.max(
      (2 * Math.abs(x - stored.x)) / (width + stored.width),
      (2 * Math.abs(y - stored.y)) / (height + stored.height),
    ),
  );
  // Pictures and parts of the film keep their places among each other, like the keys of a piano. Texts make room.
  return Math.max(entity.visual.text ? growthTo(FINGER.crowded) : 1, Math.min(wanted, ...rooms));
}

function bringInto(room: StageBox, sticker: Pressable, growth: number): void {
  const [width, height] = [sticker.width * growth, sticker.height * growth];
  let [across, down] = [Math.min(1, room.width / width), Math.min(1, room.height / height)];
  if (sticker.entity.transform.rotation % 180 !== 0) across = down = Math.min(across, down);
  if (growth !== 1 || across < 1 || down < 1)
    Object.assign(sticker, { width: Math.round(width * across), height: Math.round(height * down) });
  Object.assign(sticker, movedInto(room, sticker));
}

/** A picture may lose its sides. Texts that then crowd at the edge share out what is left of it, as they did the whole. */
function squeezeInto(room: StageBox, sticker: Pressable): void {
  const { target, stored } = sticker;
  const left = Math.max(target.left, room.left);
  const top = Math.max(target.top, room.top);
  const across = (Math.min(target.left + target.width, room.left + room.width) - left) / target.width;
  const down = (Math.min(target.top + target.height, room.top + room.height) - top) / target.height;
  const least = Math.min(sticker.height, FINGER.crowded);
  Object.assign(sticker, {
    x: left + (stored.x - target.left) * across,
    y: top + (stored.y - target.top) * down,
    width: Math.round(sticker.width * across),
    height: Math.max(least, Math.round(sticker.height * down)),
  });
  Object.assign(sticker, movedInto(room, sticker));
}

/** So many rounds each way: the shorter one, then only up and down, then only sideways. */
const ROUNDS = 40;

/** Moves stickers aside that have come to lie over each other. Their order stays. */
function makeRoom(stickers: readonly Pressable[], room: StageBox): void {
  const pairs = stickers.flatMap((a, index) =>
    stickers.slice(index + 1).flatMap((b) => (areApart(a, b) ? [[a, b] as const] : [])),
  );
  const isHeld = ({ isArranged, entity }: Pressable) => isArranged || entity.type === 'polygon';
  for (let round = 0; round < 3 * ROUNDS; round++) {
    const crowded = pairs.filter(([a, b]) => isOver(a, b) && !(isHeld(a) && isHeld(b)));
    if (crowded.length === 0) return;
    for (const [a, b] of crowded) {
      const overlap = overlapOf(a, b);
      const shorter = overlap.x < overlap.y ? 'x' : 'y';
      const axis = round < ROUNDS ? shorter : round < 2 * ROUNDS ? 'y' : 'x';
      const way = Math.max(0, overlap[axis] + GAP) * (b[axis] < a[axis] ? -1 : 1);
      const share = isHeld(a) ? 0 : isHeld(b) ? 1 : 0.5;
      a[axis] -= way * share;
      b[axis] += way * (1 - share);
      for (const sticker of [a, b]) if (!isHeld(sticker)) Object.assign(sticker, movedInto(room, sticker));
    }
  }
}

function asPlaced({ entity, target, stored, x, y, width, height }: Pressable): PresentedEntity {
  const isMoved = x !== stored.x || y !== stored.y;
  const isResized = width !== stored.width || height !== stored.height;
  if (!isMoved && !isResized) return entity;
  const place = { x: (x - target.left) / target.width - 0.5, y: (y - target.top) / target.height - 0.5 };
  const grown = { width: width / stored.width, height: height / stored.height };
  return {
    ...entity,
    transform: { ...entity.transform, ...(isMoved && place) },
    ...(isResized && { grown }),
  };
}

/** The place to which a sticker is dragged has to be on the screen too. */
function withGoalInSight(entity: PresentedEntity, target: StageBox, room: StageBox): PresentedEntity {
  const zone = isDraggable(entity) && entity.draggable?.targetZone;
  if (!zone || !zone.enabled) return entity;
  const goal = centreOf(zone, target);
  const { x, y } = movedInto(room, { ...goal, width: zone.w * target.width, height: zone.h * target.height });
  if (x === goal.x && y === goal.y) return entity;
  const targetZone = { ...zone, x: zone.x + (x - goal.x) / target.width, y: zone.y + (y - goal.y) / target.height };
  return { ...entity, draggable: { ...entity.draggable!, targetZone } };
}

/** `isArranged`: the theme's buttons, which are in place already. Hidden ones take no room. */
export function bringWithinReach(
  entities: readonly PresentedEntity[],
  { boxes, baseBoxes }: StageSurface,
  room: StageBox,
  themeLayout: InteractionLayout | null | undefined,
  isArranged: (entity: StageEntity) => boolean,
): PresentedEntity[] {
  const { devBox } = baseBoxes;
  const rows = computeLayoutModeGeometry(entities, { devBox, layoutParams: themeLayout, isVisible: isArranged });
  const pressables = new Map<string, Pressable>();
  for (const entity of entities) {
    const isInPlace = isArranged(entity);
    const isFree = entity.layoutMode !== 'layout' && entity.type !== 'canvas';
    if (!(isInPlace || isFree) || !(isStageButton(entity) || isDraggable(entity))) continue;
    const extentIn = (box: StageBox) => extentOf(drawnGeometry(entity, box), entity.transform.rotation);
    const target = resolveEntityTargetBox(entity, boxes, entities);
    const stored = extentIn(target);
    // What is larger than the screen can be pressed everywhere.
    if (covers(stored, room)) continue;
    const inRow = rows.get(entity.id);
    const design = inRow
      ? { ...inRow, ...centreOf(inRow, devBox) }
      : extentIn(resolveEntityTargetBox(entity, baseBoxes, entities));
    pressables.set(entity.id, { entity, target, stored, design, isArranged: isInPlace, ...stored });
  }
  const all = [...pressables.values()];
  const free = all.filter((sticker) => !sticker.isArranged);
  for (const sticker of free) bringInto(room, sticker, growthOf(sticker, all));
  if (free.some((a) => free.some((b) => areApart(a, b) && isOver(a, b))))
    for (const sticker of free) if (sticker.entity.visual.text) squeezeInto(room, sticker);
  makeRoom(all, room);
  return entities.map((entity) => {
    const sticker = pressables.get(entity.id);
    return sticker && !sticker.isArranged ? withGoalInSight(asPlaced(sticker), sticker.target, room) : entity;
  });
}
