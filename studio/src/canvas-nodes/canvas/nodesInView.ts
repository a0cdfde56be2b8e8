import type { CanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { interactionNodeSize, sceneNodeSize } from '#studio/state/edits/placement.ts';
import { getView } from '#studio/state/view/viewState.ts';
import type { StoryCanvasNode } from '../graph/model.ts';
import type { LiveCanvas } from './liveCanvas.ts';
import type { PositionsById } from './mergeGraph.ts';

/** Gap at the view's edge, for titles and exit labels. */
const MARGIN = 48;
/** Height at the top of the canvas that the toolbar and a card's name take, in pixels. */
const HEADROOM = 72;
const SLIDE_MS = 200;

export const addNodeInView =
  (canvas: LiveCanvas): CanvasCommandHandlers['onAddNode'] =>
  (kind, connectFrom, position) => {
    const id = canvas.editor.addNode({ kind, connectFrom, position });
    if (id) showNewNodes(canvas, [id]);
  };

/**
 * Holds the function that stops a canvas's wait for new nodes to be drawn. Each new wait stops the one before, which
 * would never end if its nodes were deleted before they were drawn.
 */
const waits = new WeakMap<LiveCanvas, () => void>();

/** Moves the view to new nodes once they are drawn. With several nodes it is enough that one can be seen. */
export function showNewNodes(canvas: LiveCanvas, ids: readonly string[]): void {
  if (ids.length === 0) return;
  waits.get(canvas)?.();
  const stopWaiting = canvas.nodes.subscribe(() => {
    const drawn = canvas.nodes.get().filter(({ id }) => ids.includes(id));
    if (drawn.length === 0) return;
    stopWaiting();
    const view = viewOf(canvas);
    if (!view || (drawn.length > 1 && drawn.some((node) => isSeen(view, view.placeOf(node))))) return;
    const place = view.placeOf(drawn[0]!);
    view.slide(
      shiftInto(view.width, place.x, place.width),
      shiftInto(view.height - HEADROOM, place.y - HEADROOM, place.height),
    );
  });
  waits.set(canvas, stopWaiting);
}

/** If an undo or new layout leaves no node in view, moves the view along with the node that was nearest its centre. */
export function followMovedNodes(canvas: LiveCanvas, before: PositionsById): void {
  const nodes = canvas.nodes.get();
  const moved = nodes.filter(({ id, position }) => (before.get(id) ?? position) !== position);
  const view = moved.length > 0 && viewOf(canvas);
  if (!view || nodes.some((node) => isSeen(view, view.placeOf(node)))) return;
  const fromMiddle = ({ x, y, width, height }: Place) =>
    Math.hypot(x + (width - view.width) / 2, y + (height - view.height) / 2);
  const [middle] = moved
    .map((node) => ({ from: view.placeOf({ ...node, position: before.get(node.id)! }), to: view.placeOf(node) }))
    .filter(({ from }) => isSeen(view, from))
    .toSorted((a, b) => fromMiddle(a.from) - fromMiddle(b.from));
  if (middle) view.slide(middle.from.x - middle.to.x, middle.from.y - middle.to.y);
}

/** Keeps the selected card in view when a panel makes the canvas narrower, as the inspector of a clicked card does. */
export function keepSelectedInView(canvas: LiveCanvas): () => void {
  const pane = document.querySelector('.canvas-wrap');
  let width = pane?.clientWidth ?? 0;
  const watching = new ResizeObserver(() => {
    const before = width;
    width = pane?.clientWidth ?? 0;
    const { selectedNodeIds } = getView();
    const node = selectedNodeIds.length === 1 && canvas.nodes.get().find(({ id }) => id === selectedNodeIds[0]);
    const view = width > 0 && width < before && node && viewOf(canvas);
    if (!view) return;
    const place = view.placeOf(node);
    if (isSeen({ ...view, width: before }, place)) view.slide(shiftInto(view.width, place.x, place.width), 0);
  });
  if (pane) watching.observe(pane);
  return () => watching.disconnect();
}

type Place = Pick<DOMRect, 'x' | 'y' | 'width' | 'height'>;

/** The visible part of the canvas: its size, the places of nodes in it, in pixels, and a way to move it. */
function viewOf({ flow }: LiveCanvas) {
  const instance = flow.get();
  const pane = document.querySelector('.canvas-wrap');
  // While another tab hides the canvas, its pane has no size, so the area of the tabs is measured instead.
  const isShown = Boolean(pane?.clientWidth);
  const frame = isShown ? pane : pane?.closest('.viewport-body');
  if (!instance || !frame) return null;
  const { width, height } = frame.getBoundingClientRect();
  const { x, y, zoom } = instance.getViewport();
  return {
    width,
    height,
    placeOf: ({ position, data }: StoryCanvasNode): Place => {
      const size = data.kind === 'scene' ? sceneNodeSize() : interactionNodeSize(1, false);
      const place = { x: x + position.x * zoom, y: y + position.y * zoom };
      return { ...place, width: size.width * zoom, height: size.height * zoom };
    },
    slide: (across: number, down: number) => {
      const duration = isShown ? SLIDE_MS : 0;
      if (across || down) void instance.setViewport({ x: x + across, y: y + down, zoom }, { duration });
    },
  };
}

const isSeen = (pane: Pick<Place, 'width' | 'height'>, { x, y, width, height }: Place): boolean =>
  x < pane.width && x + width > 0 && y < pane.height && y + height > 0;

/** How far a node must move to be in view; 0 if it already is. Of a node that is too long, the start is shown. */
function shiftInto(room: number, start: number, length: number): number {
  if (start >= 0 && start + length <= room) return 0;
  return Math.max(MARGIN - start, Math.min(0, room - MARGIN - start - length));
}
