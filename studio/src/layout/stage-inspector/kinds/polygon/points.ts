/** The vertices of a polygon, as shares of its box from the top left corner. */
import { type StageEntity, StagePolygonConfigSchema, type StagePolygonPoint } from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { squareOutline } from '#studio/state/stages/newStickers.ts';

/**
 * `polygonOf`, `removePoint` and the delete buttons of the inspector share this limit, so that a
 * deletion cannot leave a polygon that would then be shown as a square.
 */
export const MIN_POINTS = 3;

export type PolygonConfig = NonNullable<StageEntity['polygonConfig']>;

/** The polygon to edit. One with fewer than three vertices is drawn as a square, so the square is what is edited. */
export function polygonOf({ polygonConfig }: StageEntity): PolygonConfig {
  // A usable config is returned as it is, without a copy, so callers must not change it in place.
  if (polygonConfig && polygonConfig.points.length >= MIN_POINTS) return polygonConfig;
  // Setting `points` to undefined after the spread discards the short list and lets the schema
  // supply its default, while the other fields are still passed on. A missing config spreads to
  // nothing.
  return StagePolygonConfigSchema.parse({ ...polygonConfig, points: undefined });
}

/**
 * Corners must be given in the order in which the outline runs. Ids follow the position, so they
 * repeat from shape to shape and are unique only within one.
 */
const outline = (...corners: [name: string, x: number, y: number][]): StagePolygonPoint[] =>
  corners.map(([name, x, y], index) => ({ id: `pt_${index + 1}`, name, x, y }));

/**
 * Built on each call because labels and vertex names depend on the translator. The names become
 * part of the points, so a chosen shape keeps the wording it was created with.
 */
export const presetShapes = (t: TranslateFn) => [
  { id: 'square', label: t('stage.kinds.shape_square', '正方形'), points: squareOutline() },
  {
    id: 'triangle',
    label: t('stage.kinds.triangle', '三角形'),
    points: outline(
      [t('stage.kinds.top', '顶点'), 0.5, 0],
      [t('stage.kinds.bottom_right', '右下'), 1, 1],
      [t('stage.kinds.bottom_left', '左下'), 0, 1],
    ),
  },
  {
    id: 'diamond',
    label: t('stage.kinds.diamond', '菱形'),
    points: outline(
      [t('stage.kinds.corner_up', '上顶'), 0.5, 0],
      [t('stage.kinds.corner_right', '右顶'), 1, 0.5],
      [t('stage.kinds.bottom', '下顶'), 0.5, 1],
      [t('stage.kinds.corner_left', '左顶'), 0, 0.5],
    ),
  },
  {
    id: 'pentagon',
    label: t('stage.kinds.pentagon', '五边形'),
    points: outline(
      [t('stage.kinds.top', '顶点'), 0.5, 0],
      [t('stage.kinds.top_right', '右上'), 1, 0.38],
      [t('stage.kinds.bottom_right', '右下'), 0.81, 1],
      [t('stage.kinds.bottom_left', '左下'), 0.19, 1],
      [t('stage.kinds.top_left', '左上'), 0, 0.38],
    ),
  },
  {
    id: 'hexagon',
    label: t('stage.kinds.hexagon', '六边形'),
    points: outline(
      [t('stage.kinds.corner_up_left', '上左'), 0.25, 0],
      [t('stage.kinds.corner_up_right', '上右'), 0.75, 0],
      [t('stage.behaviour.right', '右侧'), 1, 0.5],
      [t('stage.kinds.corner_down_right', '下右'), 0.75, 1],
      [t('stage.kinds.corner_down_left', '下左'), 0.25, 1],
      [t('stage.behaviour.left', '左侧'), 0, 0.5],
    ),
  },
  {
    id: 'trapezoid',
    label: t('stage.kinds.trapezoid', '梯形'),
    points: outline(
      [t('stage.kinds.corner_up_left', '上左'), 0.2, 0],
      [t('stage.kinds.corner_up_right', '上右'), 0.8, 0],
      [t('stage.kinds.corner_down_right', '下右'), 1, 1],
      [t('stage.kinds.corner_down_left', '下左'), 0, 1],
    ),
  },
];

/**
 * Keeps three decimals, a tenth of a percent: 0.33333 becomes 0.333.
 */
export const roundShare = (share: number): number => Math.round(share * 1000) / 1000;

type Vertices = Pick<PolygonConfig, 'points' | 'activePointId'>;

/** Adds a vertex halfway between the active one (or else the last) and the next, and makes it active. */
export function insertPointAfter({ points, activePointId }: Vertices): Vertices {
  // `findIndex` gives -1 for an unknown id, which plus one is 0, so `||` picks the end of the
  // list. With the second of four vertices active, the index is 2.
  const index = points.findIndex(({ id }) => id === activePointId) + 1 || points.length;
  const before = points[index - 1]!;
  // The remainder closes the outline. In the preset triangle with its last vertex (0, 1) active,
  // the index is 3 and 3 % 3 gives the first vertex (0.5, 0), so the new one lies at (0.25, 0.5).
  const after = points[index % points.length]!;
  // The id comes from the clock and a random part, not from the count, because a count could
  // repeat an id after a deletion.
  const point = {
    id: `pt_${Date.now().toString(36).slice(-4)}_${Math.random().toString(36).slice(2, 5)}`,
    name: translate('stage.kinds.point', '点 {n}', { n: points.length + 1 }),
    x: roundShare((before.x + after.x) / 2),
    y: roundShare((before.y + after.y) / 2),
  };
  return { points: points.toSpliced(index, 0, point), activePointId: point.id };
}

/**
 * Returns the polygon's vertices unchanged at the minimum, so the limit holds even if the list
 * shrank after the button was drawn. If the removed vertex was active, the first remaining one
 * takes over; otherwise the selection stays.
 */
export function removePoint({ points, activePointId }: Vertices, pointId: string): Vertices {
  if (points.length <= MIN_POINTS) return { points, activePointId };
  const kept = points.filter(({ id }) => id !== pointId);
  return { points: kept, activePointId: activePointId === pointId ? kept[0]!.id : activePointId };
}
