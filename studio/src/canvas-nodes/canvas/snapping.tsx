/** Lets a connection from a source handle be dropped anywhere on a node. Its line already shows where it would end. */
import {
  type ConnectionLineComponentProps,
  getBezierPath,
  Position,
  useReactFlow,
  type XYPosition,
} from '@xyflow/react';
import type { StoryCanvasNode } from '../graph/model.ts';

type NodeBox = Pick<StoryCanvasNode, 'id' | 'position' | 'measured' | 'width' | 'height' | 'hidden'>;

function sizeOf({ measured, width, height }: Pick<NodeBox, 'measured' | 'width' | 'height'>) {
  return { width: measured?.width ?? width ?? 0, height: measured?.height ?? height ?? 0 };
}

/** Finds the node under the end of a dragged connection. If nodes overlap, the topmost one is taken. */
export function pickConnectionDropTarget<T extends NodeBox>(
  nodes: readonly T[],
  point: XYPosition,
  excludeNodeId?: string | null,
): T | undefined {
  return nodes.findLast((node) => {
    if (node.hidden || node.id === excludeNodeId) return false;
    const { width, height } = sizeOf(node);
    const [right, down] = [point.x - node.position.x, point.y - node.position.y];
    return width > 0 && height > 0 && right >= 0 && right <= width && down >= 0 && down <= height;
  });
}

/** The point at which a connection would enter the node under the pointer. */
function resolveConnectionSnapPoint(
  nodes: readonly NodeBox[],
  point: XYPosition,
  fromNodeId: string,
): { nodeId: string; x: number; y: number } | undefined {
  const target = pickConnectionDropTarget(nodes, point, fromNodeId);
  if (!target) return undefined;
  const { x, y } = target.position;
  return { nodeId: target.id, x, y: y + sizeOf(target).height / 2 };
}

export function SnappingConnectionLine(line: ConnectionLineComponentProps<StoryCanvasNode>) {
  const { getNodes } = useReactFlow<StoryCanvasNode>();
  const { fromX, fromY, fromPosition, toX, toY, toPosition, fromNode, fromHandle } = line;
  const snap =
    fromHandle.type === 'source' ? resolveConnectionSnapPoint(getNodes(), { x: toX, y: toY }, fromNode.id) : undefined;
  const [path] = getBezierPath({
    sourceX: fromX,
    sourceY: fromY,
    sourcePosition: fromPosition,
    targetX: snap?.x ?? toX,
    targetY: snap?.y ?? toY,
    targetPosition: snap ? Position.Left : toPosition,
  });
  return <path d={path} fill="none" className="react-flow__connection-path" style={line.connectionLineStyle} />;
}
