import { interactionNodeSize, sceneNodeSize } from '#studio/state/edits/placement.ts';
import type { CanvasCommandHandlers } from '#studio/registries/handlers.ts';
import type { StoryCanvasNode } from '../graph/index.ts';
import type { FlowInstance, LiveCanvas } from './liveCanvas.ts';

/** Room for a card's title and the labels of its exits. */
const MARGIN = 48;
const SLIDE_MS = 200;

export const addNodeInView =
  (canvas: LiveCanvas): CanvasCommandHandlers['onAddNode'] =>
  (kind, connectFrom, position) => {
    const id = canvas.props().onAddNode?.(kind, connectFrom, position);
    if (id) showNewNodes(canvas, [id]);
  };

/** Ended by the next new nodes too: those that are gone before they are drawn would be waited for without end. */
let stopWaiting = (): void => undefined;

/**
 * Once they are drawn, slides the canvas just far enough to show the whole of a new node: a menu near the edge makes its node
 * beyond it. Of several, it is enough that some can be seen.
 */
export function showNewNodes({ nodes, flow }: LiveCanvas, ids: readonly string[]): void {
  stopWaiting();
  stopWaiting = nodes.subscribe(() => {
    const drawn = nodes.get().filter(({ id }) => ids.includes(id));
    const [first] = drawn;
    if (!first) return;
    stopWaiting();
    const instance = flow.get();
    const pane = document.querySelector('.canvas-wrap')?.getBoundingClientRect();
    if (!instance || !pane) return;
    if (ids.length > 1 && drawn.some((node) => isSeen(placeInPane(instance, node), pane))) return;
    const place = placeInPane(instance, first);
    const across = shiftInto(pane.width, place.x, place.width);
    const down = shiftInto(pane.height, place.y, place.height);
    const { x, y, zoom } = instance.getViewport();
    if (across || down) void instance.setViewport({ x: x + across, y: y + down, zoom }, { duration: SLIDE_MS });
  });
}

type Place = Pick<DOMRect, 'x' | 'y' | 'width' | 'height'>;

function placeInPane(flow: FlowInstance, { position, data }: StoryCanvasNode): Place {
  const { x, y, zoom } = flow.getViewport();
  const { width, height } = data.kind === 'scene' ? sceneNodeSize() : interactionNodeSize(1, false);
  return { x: x + position.x * zoom, y: y + position.y * zoom, width: width * zoom, height: height * zoom };
}

const isSeen = ({ x, y, width, height }: Place, pane: Place): boolean =>
  x < pane.width && x + width > 0 && y < pane.height && y + height > 0;

/** Nothing for what is whole in the room; of what is too long, its start shows. */
function shiftInto(room: number, start: number, length: number): number {
  if (start >= 0 && start + length <= room) return 0;
  return Math.max(MARGIN - start, Math.min(0, room - MARGIN - start - length));
}
