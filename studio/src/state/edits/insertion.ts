/** Places a node that is inserted before others, and moves these to the right if there is no room. */
import { groupBy } from '#core';
import type { PloqCanvasPosition, PloqChapter } from '#schema';
import type { StoryNode } from './connections.ts';
import {
  chapterNodeRects,
  NODE_GAP_X,
  type NodeRect,
  type NodeSize,
  placeCreatedNode,
  placeFreeRect,
  PLACEMENT_MARGIN,
  rectsOverlap,
  roundPosition,
  rowSearchOrder,
  sceneNodeSize,
} from './placement.ts';
import { mapChanged, withFields } from './records.ts';

const MAX_PUSH_NODES = 8;
const MAX_PUSH_STEPS = 12;

export interface PlacementRequest {
  mountNodeId?: string;
  mountHandleId?: string;
  /** The nodes before which the new one is inserted. Without any, the new node continues the story. */
  insertBeforeNodeIds?: readonly string[];
  preferred?: PloqCanvasPosition;
  size?: NodeSize;
  /** Nodes that are never pushed, even where the story leads back to them. */
  fixedNodeIds?: readonly string[];
}

export interface PlacementMove {
  nodeId: string;
  from: PloqCanvasPosition;
  to: PloqCanvasPosition;
}

export interface PlacementPlan {
  position: PloqCanvasPosition;
  moves: PlacementMove[];
  /** True when no free place was near, so the whole chapter should be laid out again. */
  needsFormat: boolean;
  /** Explains the placement to the AI agent. */
  reason: string;
}

const unmoved = (position: PloqCanvasPosition, reason: string): PlacementPlan => ({
  position: roundPosition(position),
  moves: [],
  needsFormat: false,
  reason,
});

export function planNodePlacement(chapter: PloqChapter, request: PlacementRequest): PlacementPlan {
  const { mountNodeId, mountHandleId: handleId, insertBeforeNodeIds: targetIds = [], preferred } = request;
  const size = request.size ?? sceneNodeSize();
  if (targetIds.length === 0) {
    const reason = preferred
      ? '落点优先：尊重松手位置，仅做避让与磁吸对齐'
      : '续写落位：挂载出口行右侧空位，兄弟按出口顺序竖叠';
    return unmoved(placeCreatedNode(chapter, mountNodeId, preferred, { handleId, size }), reason);
  }

  const placed = chapterNodeRects(chapter);
  const rectOf = (nodeId: string | undefined) => placed.find(({ id }) => id === nodeId);
  const anchor = targetIds.map(rectOf).find(Boolean);
  if (!anchor) {
    return unmoved(placeCreatedNode(chapter, mountNodeId, undefined, { handleId, size }), '插入目标无坐标，按续写落位');
  }
  const mount = rectOf(mountNodeId);
  const slot = { id: '', x: mount ? mount.x + NODE_GAP_X : anchor.x - NODE_GAP_X, y: anchor.y, ...size };
  return makeRoom(slot, placed, downstreamNodeIds(chapter, targetIds, request.fixedNodeIds));
}

function makeRoom(slot: NodeRect, placed: readonly NodeRect[], downstream: ReadonlySet<string>): PlacementPlan {
  if (isClear(slot, placed)) return unmoved(slot, '插入空档：挂载点与目标之间同排落位，零移动');

  const isTooMany = downstream.size > MAX_PUSH_NODES;
  const pushed = placed.filter(({ id }) => downstream.has(id));
  const staying = placed.filter(({ id }) => !downstream.has(id));
  const distance = !isTooMany && isClear(slot, staying) ? findPushDistance(slot, pushed, staying) : null;
  if (distance !== null) {
    return {
      ...unmoved(slot, `下游 ${pushed.length} 个节点整体右移 ${distance}px 让位（相对排版保持不变）`),
      moves: pushed.map(({ id, x, y }) => ({ nodeId: id, from: { x, y }, to: { x: x + distance, y } })),
    };
  }

  const nearby = rowSearchOrder()
    .map((row) => ({ ...slot, y: slot.y + row * (slot.height + PLACEMENT_MARGIN) }))
    .find((spot) => isClear(spot, placed));
  if (nearby) return unmoved(nearby, '插入位同列邻近空行落位，零移动');

  const problem = isTooMany
    ? `让位需移动 ${downstream.size} 个下游节点（上限 ${MAX_PUSH_NODES}）`
    : '插入空间不足（让位平移搜索超界）';
  const reason = `${problem}，已就近落位；建议用户确认后执行格式化`;
  return { ...unmoved(placeFreeRect(slot, slot, placed), reason), needsFormat: true };
}

const isClear = (rect: NodeRect, others: readonly NodeRect[]) => !others.some((other) => rectsOverlap(rect, other));

/** Returns how far the following nodes must move right: a multiple of the column width. Null if too far. */
function findPushDistance(slot: NodeRect, pushed: readonly NodeRect[], staying: readonly NodeRect[]): number | null {
  const inTheWay = pushed.filter((rect) => rectsOverlap(rect, slot));
  const needed = Math.max(...inTheWay.map(({ x, width }) => x + width + PLACEMENT_MARGIN - slot.x));
  const firstColumn = Math.max(1, Math.ceil(needed / NODE_GAP_X));
  const obstacles = [slot, ...staying];
  for (let step = 0; step < MAX_PUSH_STEPS; step++) {
    const distance = (firstColumn + step) * NODE_GAP_X;
    if (pushed.every((rect) => isClear({ ...rect, x: rect.x + distance }, obstacles))) return distance;
  }
  return null;
}

/** The given nodes and those that follow them in the story, up to any fixed node. */
function downstreamNodeIds(chapter: PloqChapter, rootIds: readonly string[], fixedIds: readonly string[] = []) {
  const leaving = groupBy(chapter.connections, ({ source }) => source);
  const reached = new Set(rootIds.filter((id) => !fixedIds.includes(id)));
  for (const id of reached) {
    for (const { target } of leaving.get(id) ?? []) if (!fixedIds.includes(target)) reached.add(target);
  }
  return reached;
}

export function applyPlacementMoves(chapter: PloqChapter, moves: readonly PlacementMove[]): PloqChapter {
  const move = <Node extends StoryNode>(node: Node): Node => {
    const canvasPosition = moves.find(({ nodeId }) => nodeId === node.id)?.to;
    return canvasPosition ? { ...node, canvasPosition } : node;
  };
  return withFields(chapter, {
    scenes: mapChanged(chapter.scenes, move),
    interactions: mapChanged(chapter.interactions, move),
  });
}
