/**
 * Keeps the stickers that viewers can press or drag wholly on the screen and, where possible, large enough for a
 * finger, on screens of any size. Stickers that already fit stay as they were laid out, unless others need room.
 */
import type { InteractionLayout, StageEmitterEvent, StageEntity } from '#schema';
import { centreOf, resolveEntityTargetBox, type StageBox, type StageSurface } from '../geometry.ts';
import { computeLayoutModeGeometry } from '../layoutMode.ts';
import {
  drawnGeometry,
  type Extent,
  extentOf,
  extentOfAll,
  isOver,
  movedInto,
  overlapOf,
  type PresentedEntity,
  type Room,
} from './drawn.ts';

/** The sizes for a finger in pixels, in free space and among neighbours. Stickers designed smaller stay smaller. */
const FINGER = { free: 48, crowded: 40 };
/** The gap between stickers that have moved apart, in pixels. */
export const GAP = 8;

const NOT_BY_HAND: readonly StageEmitterEvent[] = ['anim_start', 'anim_complete', 'entity_enter', 'entity_exit'];

/** Whether a viewer can trigger anything with the entity. */
export const isStageButton = ({ ignoreEvents, emitters, triggerBinding }: StageEntity): boolean =>
  !ignoreEvents && (triggerBinding.mode !== 'none' || emitters.some(({ event }) => !NOT_BY_HAND.includes(event)));

const isDraggable = ({ ignoreEvents, draggable }: StageEntity) => !ignoreEvents && draggable?.enabled === true;

interface Obstacle extends Extent {
  /** The sticker's place at the stage's design size. */
  design: Extent;
  /** Others make room for the sticker, never the other way round. */
  isHeld: boolean;
}

interface Pressable extends Obstacle {
  entity: PresentedEntity;
  target: StageBox;
  stored: Extent;
}

/** Whether two stickers are apart by design. Others, such as a button on a card, may go on overlapping. */
const areApart = (a: Obstacle, b: Obstacle) => !isOver(a.design, b.design);

const covers = ({ x, y, width, height }: Extent, { left, top, ...room }: StageBox) =>
  x - width / 2 <= left &&
  y - height / 2 <= top &&
  x + width / 2 >= left + room.width &&
  y + height / 2 >= top + room.height;

function growthOf(sticker: Pressable, all: readonly Pressable[]): number {
  const { entity, stored, design } = sticker;
  // A draggable sticker has to fit its target, so it isn't enlarged.
  if (isDraggable(entity)) return 1;
  const growthTo = (size: number) =>
    Math.max(1, Math.min(size, design.width, design.height) / Math.min(stored.width, stored.height));
  const wanted = growthTo(FINGER.free);
  if (wanted === 1) return 1;
  let room = Infinity;
  for (const other of all) {
    if (other === sticker || !areApart(sticker, other)) continue;
    const { x, y, width, height } = other.stored;
    const across = (2 * (Math.abs(x - stored.x) - GAP)) / (width + stored.width);
    const down = (2 * (Math.abs(y - stored.y) - GAP)) / (height + stored.height);
    room = Math.min(room, Math.max(across, down));
  }
  // Stickers without text grow only into free space, since they may belong together, like the keys of a piano.
  return Math.max(entity.visual.text ? growthTo(FINGER.crowded) : 1, Math.min(wanted, room));
}

function bringInto(room: StageBox, sticker: Pressable, growth: number): void {
  // On a screen of another shape, a sticker may be wide enough and only too flat.
  const grown = (side: 'width' | 'height') =>
    Math.min(sticker[side] * growth, Math.max(sticker[side], sticker.design[side]));
  const [width, height] = [grown('width'), grown('height')];
  let [across, down] = [Math.min(1, room.width / width), Math.min(1, room.height / height)];
  if (sticker.entity.transform.rotation % 180 !== 0) across = down = Math.min(across, down);
  if (growth !== 1 || across < 1 || down < 1)
    Object.assign(sticker, { width: Math.round(width * across), height: Math.round(height * down) });
  Object.assign(sticker, movedInto(room, sticker));
}

/** Scales a sticker to the visible part of its target box, so that texts on a cut-off picture don't crowd. */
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

/** Rounds in each phase. Stickers move apart first either way, then only up and down, and then only sideways. */
const ROUNDS = 40;

function settle(sticker: Obstacle, other: Obstacle, axis: 'x' | 'y', room: StageBox): void {
  if (sticker.isHeld) return;
  Object.assign(sticker, movedInto(room, sticker));
  // If the held sticker leaves no room on this side, the other side may have some.
  if (!other.isHeld || overlapOf(sticker, other, axis) <= 1) return;
  sticker[axis] = 2 * other[axis] - sticker[axis];
  Object.assign(sticker, movedInto(room, sticker));
}

/** Lists the pairs of stickers that overlap, but not by design, and can move apart. */
function listCrowded<Sticker extends Obstacle>(stickers: readonly Sticker[]): [Sticker, Sticker][] {
  const crowded: [Sticker, Sticker][] = [];
  stickers.forEach((a, index) => {
    for (let next = index + 1; next < stickers.length; next++) {
      const b = stickers[next]!;
      if (isOver(a, b) && !(a.isHeld && b.isHeld) && areApart(a, b)) crowded.push([a, b]);
    }
  });
  return crowded;
}

const areInRow = ({ design: a }: Obstacle, { design: b }: Obstacle) =>
  2 * Math.abs(a.y - b.y) < Math.min(a.height, b.height);

function straightenRows(stickers: readonly Obstacle[], room: StageBox): void {
  for (const sticker of stickers) {
    const row = stickers.filter((other) => areInRow(sticker, other));
    const y = row.reduce((sum, other) => sum + other.y, 0) / row.length;
    for (const other of row) Object.assign(other, movedInto(room, { ...other, y }));
  }
}

/** Returns a sticker's `y`, moved down if the player's buttons overlap it and can hide more than a fifth of it. */
function clearOf(controls: Extent, sticker: Extent): number {
  const { y, width, height } = sticker;
  const covered = Math.min(width, controls.width) * Math.min(height, controls.height);
  return 5 * covered > width * height && isOver(sticker, controls) ? controls.y + (controls.height + height) / 2 : y;
}

/** Moves stickers below the player's buttons, with their whole row. Polygons stay: they mark a part of the film. */
function lowerRows(stickers: readonly Obstacle[], { controls }: Room): void {
  const loose = stickers.filter(({ isHeld }) => !isHeld);
  const lines = loose.map((sticker) => {
    const row = loose.filter((other) => areInRow(sticker, other) && overlapOf(sticker, other, 'y') > 0);
    return Math.max(sticker.y, ...row.map((other) => clearOf(controls, { ...other, y: sticker.y })));
  });
  loose.forEach((sticker, index) => Object.assign(sticker, { y: lines[index] }));
}

/** Moves overlapping stickers apart, in the order given. A row that is too long becomes a column. */
function makeRoom(stickers: readonly Obstacle[], room: Room): void {
  for (let round = 0; round < 3 * ROUNDS; round++) {
    const crowded = listCrowded(stickers);
    if (crowded.length === 0) return;
    const isUpAndDown = round >= ROUNDS && round < 2 * ROUNDS;
    for (const [a, b] of crowded) {
      const isFree = !a.isHeld && !b.isHeld;
      const isRow = areInRow(a, b);
      const isSideways = isRow || round >= ROUNDS || overlapOf(a, b, 'x') < overlapOf(a, b, 'y');
      const axis = isSideways && !isUpAndDown ? 'x' : 'y';
      if (isRow && isUpAndDown && isFree) a.x = b.x = room.left + room.width / 2;
      const isFirst = (isFree && axis === 'y') || a[axis] <= b[axis];
      const way = Math.max(0, overlapOf(a, b, axis) + GAP) * (isFirst ? 1 : -1);
      const share = a.isHeld ? 0 : b.isHeld ? 1 : 0.5;
      a[axis] -= way * share;
      b[axis] += way * (1 - share);
      settle(a, b, axis, room);
      settle(b, a, axis, room);
    }
    const moved = [...new Set(crowded.flat())].filter(({ isHeld }) => !isHeld);
    if (round < ROUNDS) straightenRows(moved, room);
    lowerRows(stickers, room);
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

/** Moves the target of a draggable sticker onto the screen. */
function withGoalInSight(entity: PresentedEntity, target: StageBox, room: StageBox): PresentedEntity {
  const zone = isDraggable(entity) && entity.draggable?.targetZone;
  if (!zone || !zone.enabled) return entity;
  const goal = centreOf(zone, target);
  const { x, y } = movedInto(room, { ...goal, width: zone.w * target.width, height: zone.h * target.height });
  if (x === goal.x && y === goal.y) return entity;
  const targetZone = { ...zone, x: zone.x + (x - goal.x) / target.width, y: zone.y + (y - goal.y) / target.height };
  return { ...entity, draggable: { ...entity.draggable!, targetZone } };
}

/** Makes one obstacle of the theme's buttons, which are in place already. */
function obstacleOf(
  buttons: readonly PresentedEntity[],
  { boxes, baseBoxes: { devBox } }: StageSurface,
  layoutParams: InteractionLayout | null | undefined,
): Obstacle {
  const designed = computeLayoutModeGeometry(buttons, { devBox, layoutParams });
  return {
    ...extentOfAll(buttons.map((button) => extentOf(drawnGeometry(button, boxes.devBox)))),
    design: extentOfAll([...designed.values()].map((place) => ({ ...place, ...centreOf(place, devBox) }))),
    isHeld: true,
  };
}

/** `arranged`: the buttons that the theme has put into rows. They stay, and the other stickers keep clear of them. */
export function bringWithinReach(
  entities: readonly PresentedEntity[],
  surface: StageSurface,
  room: Room,
  themeLayout: InteractionLayout | null | undefined,
  arranged: readonly PresentedEntity[],
): PresentedEntity[] {
  const free = new Map<string, Pressable>();
  for (const entity of entities) {
    if (entity.layoutMode === 'layout' || entity.type === 'canvas') continue;
    if (!isStageButton(entity) && !isDraggable(entity)) continue;
    const extentIn = (box: StageBox) => extentOf(drawnGeometry(entity, box), entity.transform.rotation);
    const target = resolveEntityTargetBox(entity, surface.boxes, entities);
    const stored = extentIn(target);
    // A sticker that covers the whole screen can be pressed anywhere, so it stays.
    if (covers(stored, room)) continue;
    const design = extentIn(resolveEntityTargetBox(entity, surface.baseBoxes, entities));
    free.set(entity.id, { ...stored, entity, target, stored, design, isHeld: entity.type === 'polygon' });
  }
  if (free.size === 0) return [...entities];

  const stickers = [...free.values()].toSorted((a, b) => (areInRow(a, b) ? a.x - b.x : a.y - b.y));
  for (const sticker of stickers) bringInto(room, sticker, growthOf(sticker, stickers));
  if (listCrowded(stickers).length > 0)
    for (const sticker of stickers) if (sticker.entity.visual.text) squeezeInto(room, sticker);
  lowerRows(stickers, room);
  makeRoom(arranged.length > 0 ? [...stickers, obstacleOf(arranged, surface, themeLayout)] : stickers, room);
  return entities.map((entity) => {
    const sticker = free.get(entity.id);
    return sticker ? withGoalInSight(asPlaced(sticker), sticker.target, room) : entity;
  });
}
