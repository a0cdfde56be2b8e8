/** Edits of the star map's look and hand-made layout. They return the work's changed variables. */
import { createStarChartOrientationTransform, type StarChartPosition, type StarChartRect } from '#core';
import type {
  PloqButtonConfig,
  PloqSnapshot,
  PloqVariablesFile,
  StarChartPresentation,
  StarChartRegion,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { filterChanged, mapChanged, withFields } from '../edits/records.ts';

export type StarChartOrientation = PloqButtonConfig['orientation'];
type Work = Pick<PloqSnapshot, 'variables'>;

const GRID = 20;

/** Older works store the direction outside the presentation. */
export function getStarChartOrientation(starMap?: Partial<PloqButtonConfig> | null): StarChartOrientation {
  return starMap?.presentation?.orientation ?? starMap?.orientation ?? 'horizontal';
}

/**
 * The edits below go through here. withFields returns the object it was given when its fields stay
 * the same, so a patch without effect gives back the same variables.
 */
export function patchStarMap({ variables }: Work, patch: Partial<PloqButtonConfig>): PloqVariablesFile {
  return withFields(variables, { starMap: withFields(variables.starMap, patch) });
}

/**
 * Merges one level deeper than patchStarMap, which would replace the whole presentation.
 */
export function patchStarChartPresentation(work: Work, patch: Partial<StarChartPresentation>): PloqVariablesFile {
  return patchStarMap(work, { presentation: withFields(presentationOf(work), patch) });
}

const presentationOf = ({ variables }: Work): StarChartPresentation => variables.starMap.presentation;

function mapValues<Value>(map: Record<string, Value>, change: (value: Value) => Value): Record<string, Value> {
  return Object.fromEntries(Object.entries(map).map(([id, value]) => [id, change(value)]));
}

/** Changes the chart's direction. Everything that was placed by hand is turned with it. */
export function changeStarChartOrientation(work: Work, orientation: StarChartOrientation): PloqVariablesFile {
  const from = getStarChartOrientation(work.variables.starMap);
  // Without this, the placed nodes would be turned although the direction stays the same.
  if (from === orientation) return work.variables;
  const turn = createStarChartOrientationTransform();
  const presentation = presentationOf(work);
  // Writes the direction in both places, so a reader of the older field gets the same answer. Each
  // spread comes before the turned values, so fields such as `pinned` stay. Only the lanes need to
  // know the former direction.
  return patchStarMap(work, {
    orientation,
    presentation: {
      ...presentation,
      orientation,
      nodePositions: mapValues(presentation.nodePositions, (position) => ({ ...position, ...turn.point(position) })),
      regions: presentation.regions.map((region) => ({ ...region, rect: turn.rect(region.rect) })),
      edgeAnnotations: mapValues(presentation.edgeAnnotations, (note) =>
        note.waypoints ? { ...note, waypoints: note.waypoints.map(turn.point) } : note,
      ),
      lanes: presentation.lanes.map((lane) => ({ ...lane, ...turn.lane(lane, from) })),
    },
  });
}

export function toggleStarChartEdgeLabels(work: Work): PloqVariablesFile {
  return patchStarChartPresentation(work, { showEdgeLabels: !presentationOf(work).showEdgeLabels });
}

/** JSON stores NaN and Infinity as null, so the position or region would be lost when the work is read again. */
const areFinite = (...values: number[]): boolean => values.every(Number.isFinite);

export function moveStarChartNode(work: Work, nodeId: string, { x, y, pinned }: StarChartPosition): PloqVariablesFile {
  if (!areFinite(x, y)) return work.variables;
  return placeStarChartNodes(work, { [nodeId]: { x, y, pinned } });
}

/** Sets the positions of some nodes. All other nodes keep theirs. */
export function placeStarChartNodes(work: Work, positions: StarChartPresentation['nodePositions']): PloqVariablesFile {
  // Later entries win, so the given nodes replace their stored positions.
  const nodePositions = { ...presentationOf(work).nodePositions, ...positions };
  // Placing a node also switches the custom layout on; reset and snapping leave that switch as it
  // is.
  return patchStarChartPresentation(work, { customLayoutEnabled: true, nodePositions });
}

/** Returns the positions that the author has set in one chapter's chart. Nodes of other chapters are left out. */
export function placedNodes(work: PloqSnapshot, chapterIndex: number): StarChartPresentation['nodePositions'] {
  // `toSpliced` returns a copy, so the work keeps its chapters. An index past the end removes
  // none, and then the nodes of every chapter are left out.
  const nodes = work.chapters.toSpliced(chapterIndex, 1).flatMap((other) => [...other.scenes, ...other.interactions]);
  // Positions are picked by exclusion: one whose id belongs to no chapter counts as placed here.
  // With positions for `a`, `b` and `x`, and `b` in another chapter, the result holds `a` and `x`.
  const unseen = new Set(nodes.map(({ id }) => id));
  const positions = Object.entries(presentationOf(work).nodePositions);
  return Object.fromEntries(positions.filter(([id]) => !unseen.has(id)));
}

export function resetStarChartLayout(work: PloqSnapshot, chapterIndex: number): PloqVariablesFile {
  const placed = placedNodes(work, chapterIndex);
  // Keeps what placedNodes leaves out, so the other chapters' positions survive, while those of
  // ids found in no chapter go too.
  const others = Object.entries(presentationOf(work).nodePositions).filter(([id]) => !Object.hasOwn(placed, id));
  return patchStarChartPresentation(work, { nodePositions: Object.fromEntries(others) });
}

export function snapStarChartToGrid(work: PloqSnapshot, chapterIndex: number): PloqVariablesFile {
  // Adding 0 turns -0 into 0.
  const snap = (value: number) => Math.round(value / GRID) * GRID + 0;
  // Rounds to the nearest 20: 47 becomes 40, 50 becomes 60, and -50 becomes -40, as Math.round
  // takes halves upwards. Nodes without a stored position get none.
  const snapped = mapValues(placedNodes(work, chapterIndex), ({ x, y }) => ({ x: snap(x), y: snap(y), pinned: true }));
  // The merge is needed because `snapped` lacks the positions of the other chapters' nodes.
  return patchStarChartPresentation(work, { nodePositions: { ...presentationOf(work).nodePositions, ...snapped } });
}

export function addStarChartRegion(work: Work): PloqVariablesFile {
  const { regions } = presentationOf(work);
  // The number in the title counts the new region too: with two present it is 3.
  const region: StarChartRegion = {
    id: `region-${Date.now()}`,
    title: translate('canvas.act', '第 {n} 幕', { n: regions.length + 1 }),
    description: translate('canvas.act_story', '剧情分幕区域'),
    color: 'rgba(255, 255, 255, 0.03)',
    borderColor: 'rgba(255, 255, 255, 0.12)',
    rect: { x: 30, y: 40, width: 520, height: 360 },
  };
  return patchStarChartPresentation(work, { regions: [...regions, region] });
}

export function resizeStarChartRegion(work: Work, regionId: string, rect: StarChartRect): PloqVariablesFile {
  // Copies just the four numbers, so other fields of the object passed in aren't stored.
  const { x, y, width, height } = rect;
  if (!areFinite(x, y, width, height)) return work.variables;
  const regions = mapChanged(presentationOf(work).regions, (region) =>
    region.id === regionId ? { ...region, rect: { x, y, width, height } } : region,
  );
  return patchStarChartPresentation(work, { regions });
}

export function deleteStarChartRegion(work: Work, regionId: string): PloqVariablesFile {
  // For an unknown id filterChanged returns the same array, and the variables come back unchanged.
  const regions = filterChanged(presentationOf(work).regions, ({ id }) => id !== regionId);
  return patchStarChartPresentation(work, { regions });
}
