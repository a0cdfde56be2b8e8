/** Keeps layers in place when the picture is cropped or turned: their positions are in percent of the visible frame. */
import { isOnItsSide, type TransformSettings } from '#studio/state/images/adjustments.ts';
import type { CropRect, Size } from '#studio/state/images/pictures.ts';
import { type DrawTextLabel, labelSizeOf, type Point } from './drawing.ts';
import type { Layers } from './flatten.ts';

/** The frame that the editor shows: a part of the opened picture, which is mirrored and then turned. */
export interface Frame {
  opened: Size;
  part: CropRect;
  transform: TransformSettings;
  /** The number of screen pixels for one pixel of the picture. */
  scale: number;
}

export const turnedSize = ({ width, height }: Size, transform: TransformSettings): Size =>
  isOnItsSide(transform) ? { width: height, height: width } : { width, height };

export function reframed<Edit extends Layers>(edit: Edit, from: Frame, to: Frame): Edit {
  const map = placesIn(to).multiply(placesIn(from).inverse());
  const placed = ({ x, y }: Point): Point => pointOn(map, x, y);
  const centred = ({ xPct, yPct }: { xPct: number; yPct: number }) => {
    const { x, y } = placed({ x: xPct, y: yPct });
    return { xPct: x, yPct: y };
  };
  const { isMirrored, rotated, lettersRotated } = turnBetween(from.transform, to.transform);
  const [before, after] = [shownSizeOf(from), shownSizeOf(to)];
  const zoom = to.scale / from.scale;
  const widened = (share: number) => tidy((share * zoom * before.width) / after.width);
  const relabelled = (label: DrawTextLabel): DrawTextLabel => {
    const { width, height } = labelSizeOf(label);
    const [halfWidth, halfHeight] = [width * 50, height * 50];
    const centre = placed({ x: label.x + halfWidth / before.width, y: label.y + halfHeight / before.height });
    return {
      ...label,
      x: centre.x - (halfWidth * zoom) / after.width,
      y: centre.y - (halfHeight * zoom) / after.height,
      fontSize: label.fontSize * zoom,
      rotation: lettersRotated(label.rotation ?? 0),
    };
  };
  return {
    ...edit,
    stickerLayers: edit.stickerLayers.map((layer) => ({
      ...layer,
      ...centred(layer),
      widthPct: widened(layer.widthPct),
      rotation: rotated(layer.rotation),
      ...(isMirrored && { mirrored: !layer.mirrored }),
    })),
    textLayers: edit.textLayers.map((layer) => ({
      ...layer,
      ...centred(layer),
      fontSizePct: widened(layer.fontSizePct),
      rotation: lettersRotated(layer.rotation),
    })),
    drawPaths: edit.drawPaths.map((path) => ({ ...path, points: path.points.map(placed), size: path.size * zoom })),
    drawShapes: edit.drawShapes.map((shape) => ({
      ...shape,
      start: placed(shape.start),
      end: placed(shape.end),
      size: shape.size * zoom,
      rotation: rotated(shape.rotation ?? 0),
    })),
    drawTextLabels: edit.drawTextLabels.map(relabelled),
  };
}

/** Converts a rectangle from percent of the original picture to percent of the mirrored and turned one. */
export const turnedRect = (rect: CropRect, transform: TransformSettings): CropRect => rectOn(turnOf(transform), rect);

export const unturnedRect = (rect: CropRect, transform: TransformSettings): CropRect =>
  rectOn(turnOf(transform).inverse(), rect);

const shownSizeOf = ({ opened, part, transform, scale }: Frame): Size =>
  turnedSize(
    { width: (opened.width * part.width * scale) / 100, height: (opened.height * part.height * scale) / 100 },
    transform,
  );

const turnOf = ({ rotation, flipH, flipV }: TransformSettings): DOMMatrix =>
  new DOMMatrix()
    .translate(50, 50)
    .rotate(rotation)
    .scale(flipH ? -1 : 1, flipV ? -1 : 1)
    .translate(-50, -50);

/** Makes the matrix that converts percent of the opened picture to percent of the frame. */
const placesIn = ({ part, transform }: Frame): DOMMatrix =>
  turnOf(transform)
    .scale(100 / part.width, 100 / part.height)
    .translate(-part.x, -part.y);

/** Removes the rounding errors of a matrix. Otherwise they would count as a change. */
const tidy = (value: number) => Math.round(value * 1e9) / 1e9;

function pointOn(map: DOMMatrix, x: number, y: number): Point {
  const point = map.transformPoint({ x, y });
  return { x: tidy(point.x), y: tidy(point.y) };
}

function rectOn(map: DOMMatrix, { x, y, width, height }: CropRect): CropRect {
  const [one, other] = [pointOn(map, x, y), pointOn(map, x + width, y + height)];
  return {
    x: Math.min(one.x, other.x),
    y: Math.min(one.y, other.y),
    width: tidy(Math.abs(one.x - other.x)),
    height: tidy(Math.abs(one.y - other.y)),
  };
}

/** Brings an angle into the range from -180 to 180. */
const inHalfTurns = (degrees: number) =>
  Math.abs(degrees) > 180 ? degrees - 360 * Math.round(degrees / 360) : degrees;

/** How a change of transform changes the angle of a layer. */
function turnBetween(from: TransformSettings, to: TransformSettings) {
  const { a, b, c, d } = turnOf(to).multiply(turnOf(from).inverse());
  const isMirrored = a * d < b * c;
  // A mirrored layer is flipped horizontally first, and then turned by the remaining angle.
  const turn = Math.round((Math.atan2(...(isMirrored ? ([-b, -a] as const) : ([b, a] as const))) * 180) / Math.PI);
  const rotated = (rotation: number) => inHalfTurns(isMirrored ? turn - rotation : turn + rotation);
  /** Text keeps its angle when the picture is turned, and stays readable when it is mirrored. */
  const lettersRotated = (rotation: number) => {
    const next = isMirrored ? 0 - rotation : rotation;
    return Math.abs(inHalfTurns(next - rotation)) > 90 ? inHalfTurns(next + 180) : next;
  };
  return { isMirrored, rotated, lettersRotated };
}
