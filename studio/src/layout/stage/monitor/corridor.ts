/** The corridors between a draggable sticker and its zone: the inner one has no damping, the outer one is the limit. */
import { clamp, resolveCorridorRadii } from '#core';
import type { StageDraggableConfig, StageTransform } from '#schema';
import type { TargetZone } from './drag.ts';

type Size = { width: number; height: number };
type Damping = NonNullable<StageDraggableConfig['damping']>;

/** The SVG path around two circles and the space between them. */
function buildSweptCorridorSvgPath(x1: number, y1: number, r1: number, x2: number, y2: number, r2: number): string {
  const distance = Math.hypot(x2 - x1, y2 - y1);
  if (distance <= Math.abs(r1 - r2) + 0.0001) {
    const [x, y, r] = r1 >= r2 ? [x1, y1, r1] : [x2, y2, r2];
    return `M ${x - r} ${y} A ${r} ${r} 0 1 0 ${x + r} ${y} A ${r} ${r} 0 1 0 ${x - r} ${y} Z`;
  }
  const heading = Math.atan2(y2 - y1, x2 - x1);
  const spread = Math.PI / 2 + Math.asin(clamp((r2 - r1) / distance, -1, 1));
  const pair = (a: number, b: number) => `${a.toFixed(2)} ${b.toFixed(2)}`;
  const touch = (x: number, y: number, r: number, side: number) =>
    pair(x + r * Math.cos(heading + side * spread), y + r * Math.sin(heading + side * spread));
  const arc = (r: number, isLarge: boolean) => `A ${pair(r, r)} 0 ${Number(isLarge)} 1`;
  const start = touch(x1, y1, r1, -1);
  return `M ${start} L ${touch(x2, y2, r2, -1)} ${arc(r2, r2 > r1)} ${touch(x2, y2, r2, 1)} L ${touch(x1, y1, r1, 1)} ${arc(r1, r2 < r1)} ${start} Z`;
}

/** The geometry of the corridors in pixels of the device, from the sticker's top left corner. */
export function computeCorridorGizmoGeometry(transform: StageTransform, zone: TargetZone, damping: Damping, box: Size) {
  const size = { width: (transform.w || 0.18) * box.width, height: (transform.h || 0.065) * box.height };
  const [sX, sY] = [size.width / 2, size.height / 2];
  const [tX, tY] = [sX + (zone.x - transform.x) * box.width, sY + (zone.y - transform.y) * box.height];
  const start = resolveCorridorRadii(size, damping);
  const end = resolveCorridorRadii({ width: zone.w * box.width, height: zone.h * box.height }, damping);
  return {
    sX,
    sY,
    tX,
    tY,
    pathComfort: buildSweptCorridorSvgPath(sX, sY, start.comfort, tX, tY, end.comfort),
    pathLimit: buildSweptCorridorSvgPath(sX, sY, start.limit, tX, tY, end.limit),
  };
}
