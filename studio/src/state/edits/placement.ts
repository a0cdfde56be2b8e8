/** Finds a free place for a new node: near the wanted point, or beside the exit that it continues. */
import { normalizeInteractionExits, type PloqCanvasPosition, type PloqChapter, type PloqInteraction } from '#schema';
import {
  CANVAS_NODE_SIZE,
  collectChildOrder,
  estimateInteractionHeight,
  INTERACTION_EXIT_ROW_HEIGHT,
  INTERACTION_HEADER_HEIGHT,
  INTERACTION_MEDIA_SLOT_HEIGHT,
  interactionExitCount,
  layoutBlueprintNodes,
  readExits,
  TIMEOUT_HANDLE_ID,
} from '#core';
import { findStoryNode, isScene, resolveExitHandle, type StoryNode } from './connections.ts';

/** The distance from one column of nodes to the next. */
export const NODE_GAP_X = 360;
/** The distance that two nodes keep, on one axis at least. */
export const PLACEMENT_MARGIN = 40;
/** A new node this near to its automatic row snaps to that row. */
const MAGNET_RADIUS_Y = 120;
const FALLBACK_ORIGIN: PloqCanvasPosition = { x: 200, y: 220 };
const SEARCH_COLS = 10;
const SEARCH_ROWS = 12;

/** The height of the band that an interaction's card shows in place of a video. */
const INTERACTION_STANDBY_BAND_HEIGHT = 122;
const INTERACTION_ADD_BRANCH_ROW_HEIGHT = 36;
const EXIT_NAME_HEIGHT = 36;
/** The height of one line. An exit has up to two, for its conditions and its effects. */
const EXIT_FACT_LINE_HEIGHT = 16;

export interface NodeSize {
  width: number;
  height: number;
}

export interface NodeRect extends NodeSize, PloqCanvasPosition {
  id: string;
}

export function sceneNodeSize(): NodeSize {
  return { ...CANVAS_NODE_SIZE };
}

export function interactionNodeSize(exitCount: number, hasVideo = true): NodeSize {
  const band = hasVideo ? 0 : INTERACTION_STANDBY_BAND_HEIGHT;
  const addBranchRow = exitCount > 0 ? INTERACTION_ADD_BRANCH_ROW_HEIGHT : 0;
  return {
    width: CANVAS_NODE_SIZE.width,
    height: estimateInteractionHeight(exitCount, hasVideo) + band + addBranchRow,
  };
}

/** Estimates the height of an interaction's card before it has been drawn. */
function estimateCanvasInteractionHeight(interaction: PloqInteraction): number {
  const { height } = interactionNodeSize(interactionExitCount(interaction), Boolean(interaction.videoAssetId));
  return normalizeInteractionExits(interaction).reduce((sum, { requiredConditions, variableEffects }) => {
    const factLines = Number(requiredConditions.length > 0) + Number(variableEffects.length > 0);
    const row = EXIT_NAME_HEIGHT + EXIT_FACT_LINE_HEIGHT * factLines;
    return sum + Math.max(0, row - INTERACTION_EXIT_ROW_HEIGHT);
  }, height);
}

export function estimateNodeSize(node: StoryNode): NodeSize {
  const { width, height } = CANVAS_NODE_SIZE;
  return { width, height: isScene(node) ? height : estimateCanvasInteractionHeight(node) };
}

/** Returns the areas of the nodes that have a stored position. */
export function chapterNodeRects({ scenes, interactions }: PloqChapter): NodeRect[] {
  return [...scenes, ...interactions].flatMap((node) =>
    node.canvasPosition ? [{ id: node.id, ...node.canvasPosition, ...estimateNodeSize(node) }] : [],
  );
}

type Box = Omit<NodeRect, 'id'>;

export function rectsOverlap(a: Box, b: Box): boolean {
  return (
    a.x < b.x + b.width + PLACEMENT_MARGIN &&
    b.x < a.x + a.width + PLACEMENT_MARGIN &&
    a.y < b.y + b.height + PLACEMENT_MARGIN &&
    b.y < a.y + a.height + PLACEMENT_MARGIN
  );
}

/** Returns 0, 1, -1, 2, -2 and so on, so that the nearest rows come first. */
export function rowSearchOrder(): number[] {
  return [0, ...Array.from({ length: SEARCH_ROWS }, (_, index) => [index + 1, -index - 1]).flat()];
}

export function roundPosition({ x, y }: PloqCanvasPosition): PloqCanvasPosition {
  return { x: Math.round(x), y: Math.round(y) };
}

/** Returns the node's position, or else the average one in the rightmost column. */
export function resolveLayoutOrigin(chapter: PloqChapter, nodeId?: string): PloqCanvasPosition {
  const position = nodeId === undefined ? undefined : findStoryNode(chapter, nodeId)?.canvasPosition;
  if (position) return position;
  const placed = chapterNodeRects(chapter);
  if (placed.length === 0) return FALLBACK_ORIGIN;
  const x = placed.reduce((right, rect) => Math.max(right, rect.x), -Infinity);
  const column = placed.filter((rect) => rect.x === x);
  return { x, y: column.reduce((sum, rect) => sum + rect.y, 0) / column.length };
}

/** The first free spot at the point wanted, else in the rows around it, else in the columns to its right. */
export function placeFreeRect(wanted: PloqCanvasPosition, size: NodeSize, taken: readonly Box[]): PloqCanvasPosition {
  const rowStep = size.height + PLACEMENT_MARGIN;
  for (let column = 0; column <= SEARCH_COLS; column++) {
    for (const row of rowSearchOrder()) {
      const spot = { x: wanted.x + column * NODE_GAP_X, y: wanted.y + row * rowStep };
      if (!taken.some((rect) => rectsOverlap({ ...spot, ...size }, rect))) return roundPosition(spot);
    }
  }
  return roundPosition({ x: wanted.x + (SEARCH_COLS + 1) * NODE_GAP_X, y: wanted.y });
}

function placeRightOf(origin: PloqCanvasPosition, taken: readonly Box[], size = sceneNodeSize()): PloqCanvasPosition {
  return placeFreeRect({ x: origin.x + NODE_GAP_X, y: origin.y }, size, taken);
}

/** The handles of a node from top to bottom. */
export function orderedHandles(node: StoryNode): string[] {
  if (!isScene(node)) return [...readExits(node).map(({ handleId }) => handleId), TIMEOUT_HANDLE_ID];
  return node.handles.toSorted((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0)).map(({ id }) => id);
}

/** Returns an exit's index from top to bottom; unknown exits come last. */
function exitOrder(node: StoryNode, handleId: string | undefined): number {
  const handle = handleId && resolveExitHandle(node, handleId);
  const index = handle ? orderedHandles(node).indexOf(handle) : -1;
  return index < 0 ? Infinity : index;
}

const SCENE_RAIL_INSET = 14;

/** Returns the `y` of a new node whose centre is about level with the exit that it continues. */
function exitRowTop(chapter: PloqChapter, mount: NodeRect, handleId: string | undefined, size: NodeSize): number {
  const node = findStoryNode(chapter, mount.id);
  return mount.y + (node ? exitRowCentre(node, mount, handleId) : mount.height / 2) - size.height / 2;
}

/** Estimates how far below the top of its card an exit is drawn. */
export function exitRowCentre(node: StoryNode, { height }: Pick<NodeSize, 'height'>, handleId?: string): number {
  const order = exitOrder(node, handleId);
  if (isScene(node)) {
    const count = Math.max(1, node.handles.length);
    const rail = height - 2 * SCENE_RAIL_INSET;
    return SCENE_RAIL_INSET + (rail * (Math.min(order, count - 1) + 0.5)) / count;
  }
  const top = INTERACTION_HEADER_HEIGHT + (node.videoAssetId ? INTERACTION_MEDIA_SLOT_HEIGHT : 0);
  return top + INTERACTION_EXIT_ROW_HEIGHT * ((order === Infinity ? 0 : order) + 0.5);
}

/** Returns the best place for the node after an exit: beside it, or next to the nodes of neighbouring exits. */
function extendDesiredPosition(
  chapter: PloqChapter,
  placed: readonly NodeRect[],
  mountNodeId: string,
  handleId: string | undefined,
  size: NodeSize,
): PloqCanvasPosition {
  const mount = placed.find(({ id }) => id === mountNodeId);
  const node = findStoryNode(chapter, mountNodeId);
  if (!mount || !node) {
    const origin = resolveLayoutOrigin(chapter, mountNodeId);
    return { x: origin.x + NODE_GAP_X, y: origin.y };
  }
  const order = exitOrder(node, handleId);
  const children = chapter.connections
    .filter(({ source }) => source === mountNodeId)
    .flatMap(({ target, sourceHandle }) => {
      const rect = placed.find(({ id }) => id === target);
      return rect ? [{ rect, order: exitOrder(node, sourceHandle) }] : [];
    })
    .sort((a, b) => (a.order === b.order ? a.rect.y - b.rect.y : a.order - b.order));
  const above = children.findLast((child) => child.order < order)?.rect;
  if (above) return { x: above.x, y: above.y + above.height + PLACEMENT_MARGIN };
  const below = children.find((child) => child.order > order)?.rect;
  if (below) return { x: below.x, y: below.y - size.height - PLACEMENT_MARGIN };
  return { x: mount.x + NODE_GAP_X, y: exitRowTop(chapter, mount, handleId, size) };
}

/** Finds a new node's place: near the wanted point, else after the node that it continues, else right of all nodes. */
export function placeCreatedNode(
  chapter: PloqChapter,
  mountNodeId?: string,
  wanted?: PloqCanvasPosition,
  { handleId, size = sceneNodeSize() }: { handleId?: string; size?: NodeSize } = {},
): PloqCanvasPosition {
  const placed = chapterNodeRects(chapter);
  const goOn = (mountId: string) => extendDesiredPosition(chapter, placed, mountId, handleId, size);
  if (!wanted) {
    return mountNodeId === undefined
      ? placeRightOf(resolveLayoutOrigin(chapter), placed, size)
      : placeFreeRect(goOn(mountNodeId), size, placed);
  }
  const mount = placed.find(({ id }) => id === mountNodeId);
  if (!mount) return placeFreeRect(wanted, size, placed);
  const row = goOn(mount.id).y;
  const isNear = Math.abs(wanted.y - row) <= MAGNET_RADIUS_Y;
  return placeFreeRect(isNear ? { x: Math.max(wanted.x, mount.x + NODE_GAP_X), y: row } : wanted, size, placed);
}

/** Finds places for nodes without a position: as in the automatic layout, but clear of nodes that have one. */
export function placeUnplacedNodes(chapter: PloqChapter): Map<string, PloqCanvasPosition> {
  const unplaced = [...chapter.scenes, ...chapter.interactions].filter(({ canvasPosition }) => !canvasPosition);
  const places = new Map<string, PloqCanvasPosition>();
  if (unplaced.length === 0) return places;
  const laidOut = new Map(formatLayout(chapter).map(({ id, x, y }) => [id, { x, y }]));
  const taken = chapterNodeRects(chapter);
  const isAllNew = taken.length === 0;
  for (const node of unplaced) {
    const wanted = laidOut.get(node.id) ?? FALLBACK_ORIGIN;
    const size = estimateNodeSize(node);
    const place = isAllNew ? wanted : placeFreeRect(wanted, size, taken);
    if (!isAllNew) taken.push({ id: node.id, ...place, ...size });
    places.set(node.id, place);
  }
  return places;
}

/** Returns a layout of the whole chapter along its story. */
export function formatLayout(
  chapter: PloqChapter,
  heights: Readonly<Record<string, number>> = {},
): (PloqCanvasPosition & { id: string })[] {
  const estimated = chapter.interactions.map((node) => [node.id, estimateCanvasInteractionHeight(node)]);
  const positions = layoutBlueprintNodes(
    [...chapter.scenes, ...chapter.interactions].map(({ id }) => id),
    chapter.connections,
    {
      entryIds: chapter.scenes.filter(({ isEntry }) => isEntry).map(({ id }) => id),
      heights: { ...Object.fromEntries(estimated), ...heights },
      childOrder: collectChildOrder(chapter),
    },
  );
  return Object.entries(positions).map(([id, position]) => ({ id, ...position }));
}
