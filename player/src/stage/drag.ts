/** Computes where an entity goes when the viewer drags it. Lengths are pixels of the surface. */
import { centreOf, clamp, resolveCorridorRadii, type StageBox, type StagePoint } from '#core';
import { type StageDraggableConfig, type StageEntity, StageRadialPivotSchema } from '#schema';
import type { HandOffset } from './motion/mover.ts';

export interface DragField {
  entity: StageEntity;
  /** The box to which the entity's transform refers. */
  box: StageBox;
  width: number;
  height: number;
}

export interface DragSample {
  hand: HandOffset;
  /** How far the drag has come, from 0 to 1. */
  progress: number;
  angleDeg: number;
  isTargetReached: boolean;
  /** The offset to which the entity snaps once it has reached the target. */
  snap?: HandOffset;
}

/** Computes a sample of the drag. `pull` is how far the pointer has moved since it was pressed. */
export type Drag = (pull: StagePoint) => DragSample;

export const AT_HOME: HandOffset = { x: 0, y: 0, rotation: 0 };

/** The offset of an entity before anybody touches it: one that can be turned begins at its start angle. */
export function restingHand(field: DragField): HandOffset {
  const { draggable } = field.entity;
  if (!draggable?.enabled || draggable.type !== 'rotate') return AT_HOME;
  const turn = turnOf(draggable);
  return turnedBy(field, turn.startAngleDeg * turn.sign);
}

/** Begins where an earlier drag has left the entity; `grip` is the pointer's place on the surface. */
export function beginDrag(field: DragField, from: HandOffset, grip: StagePoint): Drag {
  return field.entity.draggable?.type === 'rotate' ? beginTurn(field, from, grip) : beginSlide(field, from);
}

function beginSlide(field: DragField, from: HandOffset): Drag {
  const { entity, box, width, height } = field;
  const zone = entity.draggable?.targetZone;
  if (!zone?.enabled) {
    return (pull) => {
      const hand = { ...from, x: from.x + pull.x, y: from.y + pull.y };
      const progress = Math.min(1, Math.hypot(hand.x, hand.y) / (box.width / 2));
      return { hand, progress, angleDeg: directionOf(hand), isTargetReached: false };
    };
  }
  const home = centreOf(entity.transform, box);
  const goal = centreOf(zone, box);
  const way = { x: goal.x - home.x, y: goal.y - home.y };
  const length = Math.hypot(way.x, way.y);
  const resist = corridorOf(field, zone, way, length);
  const share = (centre: StagePoint) => {
    const size = { width: zone.w * box.width, height: zone.h * box.height };
    const across = overlap(centre.x, width, goal.x, size.width);
    const down = overlap(centre.y, height, goal.y, size.height);
    return (across * down) / Math.max(1, Math.min(width * height, size.width * size.height));
  };
  return (pull) => {
    const { x, y } = resist({ x: from.x + pull.x, y: from.y + pull.y });
    const done = length > 0 ? (x * way.x + y * way.y) / length ** 2 : 1;
    return {
      hand: { x, y, rotation: from.rotation },
      progress: Math.min(1, Math.max(0, done)),
      angleDeg: directionOf({ x, y }),
      isTargetReached: share({ x: home.x + x, y: home.y + y }) >= zone.overlapThreshold,
      ...(zone.snapOnOverlap && { snap: { ...way, rotation: from.rotation } }),
    };
  };
}

function directionOf({ x, y }: StagePoint): number {
  return ((Math.atan2(y, x) * 180) / Math.PI + 360) % 360;
}

function overlap(a: number, aSize: number, b: number, bSize: number): number {
  return Math.max(0, Math.min(a + aSize / 2, b + bSize / 2) - Math.max(a - aSize / 2, b - bSize / 2));
}

/**
 * Limits a drag to the corridor to the target. Inside the corridor the entity follows the pointer; outside, it resists
 * like a rubber band.
 */
function corridorOf(
  { entity, box, width, height }: DragField,
  zone: { w: number; h: number },
  way: StagePoint,
  length: number,
): (offset: StagePoint) => StagePoint {
  const damping = entity.draggable?.damping;
  if (!damping?.enabled || length === 0) return (offset) => offset;
  const along = { x: way.x / length, y: way.y / length };
  const start = resolveCorridorRadii({ width, height }, damping);
  const end = resolveCorridorRadii({ width: zone.w * box.width, height: zone.h * box.height }, damping);
  const give = 1 / (1 + damping.intensity / 2);
  return ({ x, y }) => {
    const ahead = x * along.x + y * along.y;
    const done = clamp(ahead / length, 0, 1);
    const roomTo = (edge: 'comfort' | 'limit') => start[edge] + (end[edge] - start[edge]) * done - start.own;
    const free = Math.max(0, roomTo('comfort'));
    const farthest = Math.max(1, roomTo('limit') - free);
    const soften = (excess: number) => farthest * (1 - Math.exp((-give * excess) / farthest));
    const limit = (value: number, low: number, high: number) => {
      if (value < low) return low - soften(low - value);
      return value > high ? high + soften(value - high) : value;
    };
    const forward = limit(ahead, -free, length + free);
    const aside = limit(y * along.x - x * along.y, -free, free);
    return { x: forward * along.x - aside * along.y, y: forward * along.y + aside * along.x };
  };
}

const DEFAULT_PIVOT = StageRadialPivotSchema.parse({});

function turnOf({ radialPivot = DEFAULT_PIVOT }: StageDraggableConfig) {
  return { ...radialPivot, sign: radialPivot.direction === 'clockwise' ? 1 : -1 };
}

function beginTurn(field: DragField, from: HandOffset, grip: StagePoint): Drag {
  const turn = turnOf(field.entity.draggable!);
  const centre = centreOf(field.entity.transform, field.box);
  const pivot = pivotOf(field);
  const axis = { x: centre.x + pivot.x, y: centre.y + pivot.y };
  const angleAt = ({ x, y }: StagePoint) => (Math.atan2(y - axis.y, x - axis.x) * 180) / Math.PI;
  // The editor stores the target of a counter-clockwise turn as a negative angle.
  const goal = Math.abs(turn.targetAngleDeg - turn.startAngleDeg);
  let travel = from.rotation * turn.sign - turn.startAngleDeg;
  let last = angleAt(grip);
  return (pull) => {
    const now = angleAt({ x: grip.x + pull.x, y: grip.y + pull.y });
    // Takes the smaller turn, also where the angle jumps from 180 to -180 degrees.
    const step = ((((now - last + 180) % 360) + 360) % 360) - 180;
    last = now;
    const next = Math.min(turn.maxAngleDeg, Math.max(0, travel + step * turn.sign));
    travel = turn.allowReverse ? next : Math.max(travel, next);
    const angleDeg = turn.startAngleDeg + travel;
    return {
      hand: turnedBy(field, angleDeg * turn.sign),
      progress: Math.min(1, travel / (goal > 0 ? goal : turn.maxAngleDeg)),
      angleDeg,
      isTargetReached: travel > 0 && travel >= goal,
    };
  };
}

/** The pivot's offset from the entity's centre, rotated with the entity. */
function pivotOf({ entity, width, height }: DragField): StagePoint {
  const { pivotX, pivotY } = turnOf(entity.draggable!);
  return rotated({ x: pivotX * width, y: pivotY * height }, entity.transform.rotation);
}

/** The offset of an entity that is turned about its pivot, which moves its centre on an arc. */
function turnedBy(field: DragField, rotation: number): HandOffset {
  const pivot = pivotOf(field);
  const arm = rotated(pivot, rotation);
  return { x: pivot.x - arm.x, y: pivot.y - arm.y, rotation };
}

function rotated({ x, y }: StagePoint, degrees: number): StagePoint {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
  return { x: x * cos - y * sin, y: x * sin + y * cos };
}

const REBOUND_SECONDS = { slow: 0.5, normal: 0.25, fast: 0.12, instant: 0 };

/** How many seconds the entity takes to slide back; undefined if it doesn't. */
export function reboundOf(draggable: StageDraggableConfig, isTargetReached: boolean): number | undefined {
  const { reboundMode, reboundSpeed, reboundOnRelease, reboundDurationSec } = draggable;
  const returns = reboundMode === 'always' || (reboundMode === 'on_miss' && reboundOnRelease && !isTargetReached);
  if (!returns) return undefined;
  // Older works always have `normal`, with seconds of their own.
  return reboundSpeed === 'normal' ? reboundDurationSec : REBOUND_SECONDS[reboundSpeed];
}
