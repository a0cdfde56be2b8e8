/** Pointer gestures on the picture: changing the crop frame or a layer, and drawing. */
import type { PointerEvent as Press } from 'react';
import { followPointer } from '#studio/layout/stage/followPointer.ts';
import { constrainCropRectToPercentRatio, type CropHandle, moveCropRect, resizeCropRect } from '../layers/crop.ts';
import { type Point, shapeEndAt } from '../layers/drawing.ts';
import { layerAt } from '../layers/flatten.ts';
import type { LayerKey } from '../layers/order.ts';
import { createLayerId, sanitizeImageEditorTextInput } from '../layers/records.ts';
import { extentOf, scaleSticker, scaleText, snapLayerPosition, snapRotation } from '../layers/transforms.ts';
import { percentRatioOf, setShownCropRect, shownCropRect } from './cropping.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { selectLayer, updateLayer, updateSticker, updateText } from './layerEdits.ts';
import { isLocked, NOTHING_BEING_DRAWN } from './state.ts';

/** The class of the element that has the picture's size on the screen. All gestures start on it or an element in it. */
export const FRAME_CLASS = 'image-frame';

/**
 * The handlers of one drag. Positions are not clamped, so they can be below 0 or above 100 once
 * the pointer is outside the picture.
 */
interface Drag {
  /** Called with the pointer's position and its distance from the start, both in percent of the picture. */
  move: (at: Point, offset: Point, event: PointerEvent) => void;
  /**
   * Runs before the editor's drag ends. A cancelled drag goes through `takeBack`, which does not
   * call it.
   */
  end?: () => void;
}

export const isMainPress = ({ isPrimary, button }: Press): boolean => isPrimary && button === 0;

/** Starts a drag, unless the editor is locked or `begin` returns nothing. Escape cancels the drag. */
function dragOnFrame(
  editor: ImageEditor,
  press: Press,
  begin: (from: Point, frame: DOMRect) => Drag | undefined,
): void {
  // The lock is checked here for the press and again on each move, since the editor can become
  // locked in the middle of a drag.
  if (!isMainPress(press) || isLocked(editor.state)) return;
  press.stopPropagation();
  press.preventDefault();
  // `closest` also matches the pressed element itself. The frame is measured once, so the whole
  // drag is computed with the size and place it had at the press.
  const frame = press.currentTarget.closest(`.${FRAME_CLASS}`)!.getBoundingClientRect();
  // In a frame of 800 by 400 pixels, 80 pixels are 10 percent across but 20 percent down, so the
  // two axes must not be mixed without converting back.
  const inPercent = (x: number, y: number) => ({ x: (x / frame.width) * 100, y: (y / frame.height) * 100 });
  const placeOf = (event: Press | PointerEvent) => inPercent(event.clientX - frame.left, event.clientY - frame.top);
  const { cropRect } = editor.state;
  // Runs before `beginDrag`. If it returns nothing, no drag starts, but state that it has set
  // stays.
  const drag = begin(placeOf(press), frame);
  if (!drag) return;
  editor.beginDrag();
  followPointer(press, {
    move: (dx, dy, event) => isLocked(editor.state) || drag.move(placeOf(event), inPercent(dx, dy), event),
    end: () => {
      // The order matters: a stroke or shape is added to the edit here, and that change must still
      // fall within the drag.
      drag.end?.();
      editor.endDrag();
    },
    // Strokes and shapes in progress are written with `editor.set`, not as changes of the edit, so
    // a cancel has to clear them explicitly. The crop frame gets the value it had before the
    // press.
    takeBack: () => editor.takeBackDrag({ cropRect, ...NOTHING_BEING_DRAWN }),
  });
}

/** Resizes the crop frame by a handle, or moves it if no handle is given. */
export function dragCrop(editor: ImageEditor, press: Press, handle?: CropHandle): void {
  // Each move applies the whole offset to this first frame instead of the latest one. Rounding or
  // clamping can't add up, and moving the pointer back undoes the resize.
  const start = shownCropRect(editor.state);
  const ratio = percentRatioOf(editor.state);
  const rectAt = ({ x, y }: Point) => {
    if (!handle) return moveCropRect(start, x, y);
    const free = resizeCropRect(start, handle, x, y);
    return ratio ? constrainCropRectToPercentRatio(free, handle, ratio) : free;
  };
  dragOnFrame(editor, press, () => ({ move: (_, offset) => setShownCropRect(editor, rectAt(offset)) }));
}

/**
 * `layer` stays as it was at the press, and every move computes from it. Reading the updated layer
 * instead would apply the offset, angle or factor again on each move.
 */
export function dragLayer(editor: ImageEditor, press: Press, key: LayerKey, mode: 'move' | 'scale' | 'rotate'): void {
  const layer = layerAt(editor.state.edit, key);
  if (!layer) return;
  dragOnFrame(editor, press, (from, { width, height }) => {
    selectLayer(editor, key);
    /** The vector from the layer's centre to a point, in screen pixels, `y` first. */
    const armTo = ({ x, y }: Point) => [((y - layer.yPct) / 100) * height, ((x - layer.xPct) / 100) * width] as const;
    // `atan2` takes `y` first, hence the order in `armTo`. Screen `y` grows downwards, so a point
    // right of the centre has 0 degrees and one below it 90.
    const angleTo = (point: Point) => (Math.atan2(...armTo(point)) * 180) / Math.PI;
    const move: Drag['move'] = (at, { x, y }) => {
      // The distance from the centre now, divided by that at the press: from 50 to 75 pixels gives
      // 1.5. The minimum of 1 avoids a division by zero for a press on the centre itself.
      const factor = Math.hypot(...armTo(at)) / Math.max(1, Math.hypot(...armTo(from)));
      if (mode === 'move') {
        updateLayer(editor, key, snapLayerPosition(layer.xPct + x, layer.yPct + y, ...extentOf(layer, width / height)));
      } else if (mode === 'rotate') {
        // The angle jumps at 180 degrees. Turning from 170 to -170 adds -340, which is the same
        // direction as adding 20.
        updateLayer(editor, key, { rotation: snapRotation(layer.rotation + angleTo(at) - angleTo(from)) });
      } else if ('src' in layer) updateSticker(editor, layer.id, { widthPct: scaleSticker(layer, factor) });
      else updateText(editor, layer.id, { fontSizePct: scaleText(layer, factor) });
    };
    return { move };
  });
}

const isInside = ({ x, y }: Point) => x >= 0 && x <= 100 && y >= 0 && y <= 100;

/**
 * While a label waits for its text, the press is left alone entirely, so its default action and
 * its propagation are kept.
 */
export function handleDrawStart(editor: ImageEditor, press: Press): void {
  const { toolMode, pendingText } = editor.state;
  if (pendingText) return;
  dragOnFrame(editor, press, (from, frame) => {
    if (!isInside(from)) return undefined;
    if (toolMode === 'brush') return drawStroke(editor, from);
    if (toolMode === 'shape') return drawShape(editor, from, frame);
    // Any mode other than brush and shape places a label. No drag follows; `confirmTextLabel`
    // finishes the job.
    editor.set({ pendingText: from });
    return undefined;
  });
}

/** Draws a stroke. It ends when the pointer leaves the picture. With Shift it is a straight line. */
function drawStroke(editor: ImageEditor, from: Point): Drag {
  editor.set({ currentPath: { points: [from] } });
  const end = () => {
    const { currentPath, brushColor: color, brushSize: size, edit } = editor.state;
    // Drops a click without movement, which has one point. It also makes a second call harmless,
    // such as the release after the stroke has already ended at the picture's edge.
    if (!currentPath || currentPath.points.length < 2) return editor.set({ currentPath: null });
    const stroke = { id: createLayerId('draw-path'), points: currentPath.points, color, size };
    editor.change({ drawPaths: [...edit.drawPaths, stroke] }, { currentPath: null });
  };
  const move: Drag['move'] = (at, _, { shiftKey }) => {
    const points = editor.state.currentPath?.points;
    // Once the stroke has ended, `currentPath` is null, so coming back into the picture does not
    // resume it.
    if (!points || !isInside(at)) return end();
    points.push(at);
    // Shift discards the points between the start and the pointer. After `[from, a, b]` it leaves
    // `[from, c]`, and releasing Shift continues freehand from `c`.
    editor.set({ currentPath: { points: shiftKey ? [from, at] : points } });
  };
  return { move, end };
}

/**
 * In percent of the picture.
 */
const SMALLEST_SHAPE = 0.2;

function drawShape(editor: ImageEditor, start: Point, frame: DOMRect): Drag {
  const { shapeKind: kind, shapeStyle: style, brushColor: color, brushSize: size } = editor.state;
  editor.set({ currentShape: { id: createLayerId('draw-shape'), kind, style, start, end: start, color, size } });
  return {
    move(at) {
      const shape = editor.state.currentShape;
      // Points outside are ignored, so the shape keeps its last end inside and, unlike a stroke,
      // goes on when the pointer returns.
      if (shape && isInside(at)) editor.set({ currentShape: { ...shape, end: shapeEndAt(shape, at, frame) } });
    },
    end() {
      const { currentShape: shape, edit } = editor.state;
      const isSeen =
        shape && Math.max(Math.abs(shape.end.x - start.x), Math.abs(shape.end.y - start.y)) > SMALLEST_SHAPE;
      editor.change(isSeen ? { drawShapes: [...edit.drawShapes, shape] } : {}, { currentShape: null });
    },
  };
}

/** Adds the typed label to the drawing, unless it is empty. */
export function confirmTextLabel(editor: ImageEditor, typed: string): void {
  const { pendingText, brushColor: color, textFontSize: fontSize, edit } = editor.state;
  const text = sanitizeImageEditorTextInput(typed).trim();
  // Empty or blank text, or no pending place, yields no label. The pending place is cleared in
  // either case.
  const label = pendingText && text && { id: createLayerId('draw-text'), ...pendingText, text, color, fontSize };
  editor.change(label ? { drawTextLabels: [...edit.drawTextLabels, label] } : {}, { pendingText: null });
}
