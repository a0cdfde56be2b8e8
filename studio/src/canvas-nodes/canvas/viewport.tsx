import { useNodesInitialized, useNodesStore, useReactFlow, useViewportStore } from '@xyflow/react';
import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { refreshCulling } from '../culling/softCulling.tsx';
import { NODE_H, NODE_W, type StoryCanvasEdge, type StoryCanvasNode } from '../graph/model.ts';
import { FIT_VIEW } from './flowOptions.ts';

const FOCUS_ZOOM = 1.05;
const FOCUS_DURATION_MS = 320;

interface CanvasViewportProps {
  isActive: boolean;
  expectedNodeCount: number;
  /** The scene to show when the canvas opens. */
  findFirstScene: () => string | undefined;
  focusNodeId: string | null;
  focusNodeSeq: number;
  /** Called when the canvas can be shown. */
  onReady: () => void;
  onFocusNodeConsumed: () => void;
}

/** Shows the start of the chapter once its nodes have sizes, and later each node that `focusNodeId` names. */
export function CanvasViewport({
  isActive,
  expectedNodeCount,
  findFirstScene,
  focusNodeId,
  focusNodeSeq,
  onReady,
  onFocusNodeConsumed,
}: CanvasViewportProps) {
  const { t } = useLanguage();
  const flow = useReactFlow<StoryCanvasNode, StoryCanvasEdge>();
  const hasSize = useViewportStore(({ width, height }) => width > 0 && height > 0);
  const nodeCount = useNodesStore(({ nodes }) => nodes.length);
  const isMeasured = useNodesInitialized() || expectedNodeCount === 0;
  const isReady = isActive && flow.viewportInitialized && hasSize && isMeasured && nodeCount === expectedNodeCount;

  const isPlaced = useRef(false);
  const servedSeq = useRef<number>(undefined);
  const [error, setError] = useState<Error | null>(null);

  const moveTo = async (nodeId: string | undefined, zoom: number): Promise<boolean> => {
    const node = nodeId ? flow.getInternalNode(nodeId) : undefined;
    if (!node) return nodeCount === 0 || flow.fitView(FIT_VIEW);
    const { x, y } = node.internals.positionAbsolute;
    const center = [x + (node.measured.width ?? NODE_W) / 2, y + (node.measured.height ?? NODE_H) / 2] as const;
    const duration = isPlaced.current ? FOCUS_DURATION_MS : 0;
    return center.every(Number.isFinite)
      ? flow.setCenter(...center, { zoom, duration })
      : flow.fitView({ ...FIT_VIEW, duration: Math.min(200, duration) });
  };

  /** Moves the view to the requested node or the first scene. Returns an error if that failed. */
  const position = useEffectEvent(async (): Promise<Error | null> => {
    const isAsked = focusNodeSeq !== servedSeq.current && focusNodeId && flow.getInternalNode(focusNodeId);
    const isFirst = !isPlaced.current;
    if (!isFirst && !isAsked) return error;
    const moved = isAsked ? moveTo(focusNodeId, FOCUS_ZOOM) : moveTo(findFirstScene(), 1);
    isPlaced.current = true;
    if (isAsked) servedSeq.current = focusNodeSeq;
    // Only the first move counts as failed, since the author may interrupt later ones.
    const isMoved = (await moved) || !isFirst;
    // The canvas is shown even if the move failed, since it would stay invisible otherwise.
    onReady();
    refreshCulling();
    if (isAsked) onFocusNodeConsumed();
    return isMoved ? null : new Error('Blueprint viewport positioning failed');
  });
  useLayoutEffect(() => {
    if (isReady) void position().then(setError);
  }, [isReady, nodeCount, focusNodeId, focusNodeSeq]);

  return (
    error && (
      <div className="canvas-viewport-error" role="alert">
        {t('canvas.viewport_failed', '蓝图定位失败')}: {error.message}
      </div>
    )
  );
}
