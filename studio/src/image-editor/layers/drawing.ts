/** Strokes, shapes and labels. Positions are in percent of the picture, sizes in pixels of the screen. */
import { createPen, type Pen, type Size } from '#studio/state/images/pictures.ts';
import { FONT_FAMILIES } from './records.ts';

export interface Point {
  x: number;
  y: number;
}

interface Mark {
  id: string;
  color: string;
}

export interface DrawPath extends Mark {
  points: readonly Point[];
  size: number;
}

export type ShapeKind = 'rectangle' | 'square' | 'triangle' | 'diamond' | 'ellipse' | 'circle';

export interface DrawShape extends Mark {
  kind: ShapeKind;
  style: 'stroke' | 'fill';
  /** `start` and `end` are opposite corners of the shape's box. */
  start: Point;
  end: Point;
  size: number;
  /** The direction of a triangle, in degrees clockwise. Always a multiple of 90. */
  rotation?: number;
}

/** A label. `x` and `y` are its top left corner, but it is rotated about its centre. */
export interface DrawTextLabel extends Mark, Point {
  text: string;
  /** In steps of `LABEL_STEP_PX`. */
  fontSize: number;
  /** Degrees clockwise. */
  rotation?: number;
}

export interface Drawing {
  drawPaths: readonly DrawPath[];
  drawShapes: readonly DrawShape[];
  drawTextLabels: readonly DrawTextLabel[];
}

export const LABEL_STEP_PX = 4;
/** How far a label's shadow reaches, as a share of its font size. */
export const LABEL_SHADOW = 0.2;
export const LABEL_FONT = FONT_FAMILIES[0].value;
const labelFontOf = (size: number) => `700 ${size}px ${LABEL_FONT}`;
export const EMPTY_DRAWING: Drawing = { drawPaths: [], drawShapes: [], drawTextLabels: [] };

export const hasDrawing = ({ drawPaths, drawShapes, drawTextLabels }: Drawing): boolean =>
  drawPaths.length + drawShapes.length + drawTextLabels.length > 0;

/** The end point of a dragged shape. Squares and circles keep equal sides and stay inside the picture. */
export function shapeEndAt({ kind, start }: DrawShape, point: Point, shown: Size): Point {
  if (kind !== 'square' && kind !== 'circle') return point;
  const [dx, dy] = [(point.x - start.x) * shown.width, (point.y - start.y) * shown.height];
  const roomX = (dx < 0 ? start.x : 100 - start.x) * shown.width;
  const roomY = (dy < 0 ? start.y : 100 - start.y) * shown.height;
  const side = Math.min(Math.max(Math.abs(dx), Math.abs(dy)), roomX, roomY);
  return { x: start.x + (dx < 0 ? -side : side) / shown.width, y: start.y + (dy < 0 ? -side : side) / shown.height };
}

/** Outlines are SVG paths in percent of the picture. The preview and the saved file both draw them. */
export const lineThrough = (points: readonly Point[]): string => `M${points.map(({ x, y }) => `${x} ${y}`).join('L')}`;

export function outlineOf({ kind, start, end, rotation = 0 }: DrawShape): string {
  const [left, right] = [Math.min(start.x, end.x), Math.max(start.x, end.x)];
  const [top, bottom] = [Math.min(start.y, end.y), Math.max(start.y, end.y)];
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  if (kind === 'triangle') {
    const turns = (4 + rotation / 90) % 4;
    if (turns === 1) return `M${right} ${y}L${left} ${bottom}V${top}Z`;
    if (turns === 2) return `M${x} ${bottom}L${left} ${top}H${right}Z`;
    if (turns === 3) return `M${left} ${y}L${right} ${top}V${bottom}Z`;
    return `M${x} ${top}L${right} ${bottom}H${left}Z`;
  }
  if (kind === 'diamond') return `M${x} ${top}L${right} ${y}L${x} ${bottom}L${left} ${y}Z`;
  if (kind !== 'ellipse' && kind !== 'circle') return `M${left} ${top}H${right}V${bottom}H${left}Z`;
  const arc = `A${x - left} ${y - top} 0 0 1`;
  return `M${left} ${y}${arc} ${right} ${y}${arc} ${left} ${y}Z`;
}

/** The label's size in screen pixels. */
export function labelSizeOf({ text, fontSize }: DrawTextLabel): Size {
  const height = LABEL_STEP_PX * fontSize;
  return { width: Object.assign(createPen(1, 1), { font: labelFontOf(height) }).measureText(text).width, height };
}

/** Draws strokes, shapes and labels onto the picture. `shown` is the picture's size on the screen. */
export function drawLayerToCanvas(pen: Pen, drawing: Drawing, shown: Size): void {
  const { width, height } = pen.canvas;
  const scale = Math.min(width, height) / Math.max(1, Math.min(shown.width, shown.height));
  const paint = (outline: string, { color, size }: DrawPath | DrawShape, isFilled = false) => {
    const path = new Path2D();
    path.addPath(new Path2D(outline), { a: width / 100, d: height / 100 });
    Object.assign(pen, { fillStyle: color, strokeStyle: color, lineWidth: Math.max(1, size * scale) });
    if (isFilled) pen.fill(path);
    pen.stroke(path);
  };

  pen.save();
  Object.assign(pen, { lineCap: 'round', lineJoin: 'round', textAlign: 'center' });
  for (const path of drawing.drawPaths) paint(lineThrough(path.points), path);
  for (const shape of drawing.drawShapes) paint(outlineOf(shape), shape, shape.style === 'fill');
  for (const { x, y, text, color, fontSize, rotation = 0 } of drawing.drawTextLabels) {
    const size = LABEL_STEP_PX * fontSize * scale;
    pen.font = labelFontOf(size);
    Object.assign(pen, { fillStyle: color, shadowColor: 'black', shadowBlur: LABEL_SHADOW * size });
    const measured = pen.measureText(text);
    // CSS centres a line between the font's ascent and descent, so the baseline is placed the same way.
    const baseline = (measured.fontBoundingBoxAscent - measured.fontBoundingBoxDescent) / 2;
    pen.save();
    pen.translate((x / 100) * width + measured.width / 2, (y / 100) * height + size / 2);
    pen.rotate((rotation * Math.PI) / 180);
    pen.fillText(text, 0, baseline);
    pen.restore();
  }
  pen.restore();
}
