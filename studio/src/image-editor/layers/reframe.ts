/** A crop changes the frame that layers are placed in, and not where they lie on the picture. */
import type { TransformSettings } from '#studio/state/images/adjustments.ts';
import type { CropRect } from '#studio/state/images/pictures.ts';
import type { Point } from './drawing.ts';
import type { Layers } from './flatten.ts';
import type { PlacedLayer } from './records.ts';

/** `frame` is a part of the picture that the layers are in, and `zoom` how much larger the screen will show it. */
export function reframed<Edit extends Layers & { transform: TransformSettings }>(
  edit: Edit,
  frame: CropRect,
  zoom = 1,
): Edit {
  const { x, y, width, height } = turned(frame, edit.transform);
  const placed = (point: Point) => ({ x: ((point.x - x) * 100) / width, y: ((point.y - y) * 100) / height });
  const centred = ({ xPct, yPct }: PlacedLayer) => {
    const centre = placed({ x: xPct, y: yPct });
    return { xPct: centre.x, yPct: centre.y };
  };
  const widened = (share: number) => (share * 100) / width;
  return {
    ...edit,
    stickerLayers: edit.stickerLayers.map((layer) => ({
      ...layer,
      ...centred(layer),
      widthPct: widened(layer.widthPct),
    })),
    textLayers: edit.textLayers.map((layer) => ({
      ...layer,
      ...centred(layer),
      fontSizePct: widened(layer.fontSizePct),
    })),
    drawPaths: edit.drawPaths.map((path) => ({ ...path, points: path.points.map(placed), size: path.size * zoom })),
    drawShapes: edit.drawShapes.map((shape) => ({
      ...shape,
      start: placed(shape.start),
      end: placed(shape.end),
      size: shape.size * zoom,
    })),
    drawTextLabels: edit.drawTextLabels.map((label) => ({
      ...label,
      ...placed(label),
      fontSize: label.fontSize * zoom,
    })),
  };
}

/** Layers lie on the mirrored and turned picture, and a crop frame on the picture before that. */
function turned({ x, y, width, height }: CropRect, { rotation, flipH, flipV }: TransformSettings): CropRect {
  const turn = new DOMMatrix()
    .translate(50, 50)
    .rotate(rotation)
    .scale(flipH ? -1 : 1, flipV ? -1 : 1)
    .translate(-50, -50);
  const [one, other] = [turn.transformPoint({ x, y }), turn.transformPoint({ x: x + width, y: y + height })];
  return {
    x: Math.min(one.x, other.x),
    y: Math.min(one.y, other.y),
    width: Math.abs(one.x - other.x),
    height: Math.abs(one.y - other.y),
  };
}
