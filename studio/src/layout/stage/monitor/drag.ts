/** Turns the movement of the pointer into a sticker's new place and size. */
import {
  centreOf,
  clamp,
  clampCenter,
  computeStageEntityGeometry,
  fixedSizeOf,
  type PresentedEntity,
  renormalizeTransformBox,
  resolveStickerInferredAnchor,
  roundTo,
  type StageAnchorBoxes,
  type StageBox,
} from '#core';
import type { StageAnchorMode, StageDraggableConfig, StageEntity, StageTransform } from '#schema';

export const HANDLES = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'] as const;
export type Handle = (typeof HANDLES)[number];
export type DragMode = Handle | 'move';

export interface StageMonitorDrag {
  mode: DragMode;
  /** Progress bars may be as thin as the author likes, and never snap. */
  isProgress: boolean;
  targetBox: StageBox;
  anchorMode: StageAnchorMode;
  initialTransform: StageTransform;
  /** The drawn size, as shares of the box. */
  initialW: number;
  initialH: number;
  /** The factors from the stored to the drawn size. */
  grown: { width: number; height: number };
  /** Set if the sticker may switch between the box of the picture and that of the device. */
  anchorBoxes: StageAnchorBoxes | undefined;
}

/** The positions of the guides, in pixels of the device. */
export interface SnapLines {
  x: number | null;
  y: number | null;
}

export const NO_SNAP_LINES: SnapLines = { x: null, y: null };

const SNAP_REACH = 0.015;
const LEAST_SHARE = { w: 0.04, h: 0.02 };
const LEAST_FIXED_PX = 10;

const canInferAnchor = ({ type, referenceRatio, anchorMode }: StageEntity): boolean =>
  type !== 'canvas' && referenceRatio === undefined && anchorMode !== 'canvas';

/** Records how a drag begins. `sticker` must be the drawn one, since the theme places and sizes buttons. */
export function captureStageMonitorDrag(
  sticker: PresentedEntity,
  targetBox: StageBox,
  mode: DragMode,
  anchorBoxes?: StageAnchorBoxes,
): StageMonitorDrag {
  const { transform, anchorMode, grown = { width: 1, height: 1 } } = sticker;
  const drawn = fixedSizeOf(transform) && computeStageEntityGeometry(sticker, targetBox);
  return {
    mode,
    isProgress: sticker.type === 'progress',
    targetBox,
    anchorMode,
    initialTransform: transform,
    initialW: (drawn ? drawn.pixelW / targetBox.width : transform.w) * grown.width,
    initialH: (drawn ? drawn.pixelH / targetBox.height : transform.h) * grown.height,
    grown,
    anchorBoxes: canInferAnchor(sticker) ? anchorBoxes : undefined,
  };
}

/** A centre and a length along one side of a box. */
interface Span {
  centre: number;
  size: number;
}

/** Moves the far edge of a span (`pull` 1) or the near one (-1). The centre stays within `reach` of the middle. */
function stretch({ centre, size }: Span, pull: number, delta: number, least: number, reach: number): Span {
  if (pull === 0) return { centre, size };
  const towards = centre * pull;
  const wanted = clamp(size + delta * pull, least, 1);
  const next = clamp(wanted, size - 2 * (reach + towards), size + 2 * (reach - towards));
  return { centre: centre + (pull * (next - size)) / 2, size: next };
}

const pullOf = (mode: DragMode, far: string, near: string) => (mode.includes(far) ? 1 : mode.includes(near) ? -1 : 0);

function follow(
  across: Span,
  down: Span,
  mode: DragMode,
  dx: number,
  dy: number,
  least: typeof LEAST_SHARE,
  reach: number,
): [Span, Span] {
  if (mode === 'move')
    return [
      { ...across, centre: across.centre + dx },
      { ...down, centre: down.centre + dy },
    ];
  return [
    stretch(across, pullOf(mode, 'e', 'w'), dx, least.w, reach),
    stretch(down, pullOf(mode, 's', 'n'), dy, least.h, reach),
  ];
}

function followDrag(drag: StageMonitorDrag, pixelDx: number, pixelDy: number, reach: number): [Span, Span] {
  const { initialTransform: start, targetBox: box } = drag;
  const fixedLeast = { w: LEAST_FIXED_PX / box.width, h: LEAST_FIXED_PX / box.height };
  const least = drag.isProgress ? { w: 0, h: 0 } : fixedSizeOf(start) ? fixedLeast : LEAST_SHARE;
  const across = { centre: start.x, size: drag.initialW };
  const down = { centre: start.y, size: drag.initialH };
  return follow(across, down, drag.mode, pixelDx / box.width, pixelDy / box.height, least, reach);
}

/** Anchors the drag to the picture while the sticker's centre is over it, else to the device, if the sticker fits. */
function reanchor(drag: StageMonitorDrag, pixelDx: number, pixelDy: number): StageMonitorDrag {
  const { anchorBoxes, targetBox: from } = drag;
  if (!anchorBoxes) return drag;
  const [across, down] = followDrag(drag, pixelDx, pixelDy, Infinity);
  const anchorMode = resolveStickerInferredAnchor(centreOf({ x: across.centre, y: down.centre }, from), anchorBoxes);
  const to = anchorMode === 'device' ? anchorBoxes.devBox : anchorBoxes.contentBox;
  const [wider, higher] = [from.width / to.width, from.height / to.height];
  if (anchorMode === drag.anchorMode || across.size * wider > 1 || down.size * higher > 1) return drag;
  return {
    ...drag,
    anchorMode,
    targetBox: to,
    initialTransform: renormalizeTransformBox(drag.initialTransform, from, to),
    initialW: drag.initialW * wider,
    initialH: drag.initialH * higher,
  };
}

/** Finds the dragged sticker's place. The deltas are device pixels since the press, even if its box has changed. */
export function computeStageMonitorDrag(
  pressed: StageMonitorDrag,
  pixelDx: number,
  pixelDy: number,
): Pick<StageMonitorDrag, 'anchorMode' | 'targetBox'> & { transform: StageTransform; snapLines: SnapLines } {
  const drag = reanchor(pressed, pixelDx, pixelDy);
  const { mode, isProgress, targetBox: box, initialTransform: start, anchorMode } = drag;
  const isFixed = Boolean(fixedSizeOf(start));
  const [across, down] = followDrag(drag, pixelDx, pixelDy, 0.5);
  const stored = (share: number) => (isProgress || isFixed ? share : roundTo(share, 4));

  const place = ({ centre, size }: Span) => {
    const inside = mode === 'move' || isFixed ? clampCenter(centre, size) : clamp(centre, -0.5, 0.5);
    const snaps = mode === 'move' && !isProgress && Math.abs(inside) < SNAP_REACH;
    return { at: snaps ? 0 : stored(inside), snaps };
  };
  const [x, y] = [place(across), place(down)];
  const size = { w: across.size / drag.grown.width, h: down.size / drag.grown.height };
  const [w, h] = mode === 'move' ? [start.w, start.h] : [stored(size.w), stored(size.h)];
  const fixedSize = { width: size.w * box.width, height: size.h * box.height };
  return {
    anchorMode,
    targetBox: box,
    transform: {
      ...start,
      x: x.at,
      y: y.at,
      w: Math.min(1, w),
      h: Math.min(1, h),
      ...(isFixed && mode !== 'move' && { fixedSize }),
    },
    snapLines: { x: x.snaps ? box.left + box.width / 2 : null, y: y.snaps ? box.top + box.height / 2 : null },
  };
}

export type TargetZone = NonNullable<StageDraggableConfig['targetZone']>;

export function getTargetZone({ transform: { x, y, w, h }, draggable }: StageEntity): TargetZone {
  return { enabled: true, x: x + 0.25, y, w, h, snapOnOverlap: true, overlapThreshold: 0.5, ...draggable?.targetZone };
}

/** A zone moves like a sticker, but snaps to nothing. */
export function editTargetZone(
  zone: TargetZone,
  box: StageBox,
  pixelDx: number,
  pixelDy: number,
  mode: DragMode,
): TargetZone {
  const [across, down] = follow(
    { centre: zone.x, size: zone.w },
    { centre: zone.y, size: zone.h },
    mode,
    pixelDx / box.width,
    pixelDy / box.height,
    LEAST_SHARE,
    0.5,
  );
  const at = ({ centre, size }: Span) => roundTo(mode === 'move' ? clampCenter(centre, size) : centre, 4);
  return { ...zone, x: at(across), y: at(down), w: roundTo(across.size, 4), h: roundTo(down.size, 4) };
}

/** Keeps a sticker's zone where it is when the sticker goes over to another box. */
export function keepTargetZone({ draggable }: StageEntity, from: StageBox, to: StageBox): Partial<StageEntity> {
  if (!draggable?.targetZone || from === to) return {};
  const zone = renormalizeTransformBox(draggable.targetZone, from, to);
  const fitting = { ...zone, w: Math.min(1, zone.w), h: Math.min(1, zone.h) };
  return { draggable: { ...draggable, targetZone: editTargetZone(fitting, to, 0, 0, 'move') } };
}
