import { interactionNodeSize, sceneNodeSize } from '#studio/state/edits/placement.ts';
import type { CanvasCommandHandlers } from '#studio/registries/handlers.ts';
import type { LiveCanvas } from './liveCanvas.ts';

/** Room for a card's title and the labels of its exits. */
const MARGIN = 48;
const SLIDE_MS = 200;

/** Adds a node and slides the canvas just far enough to show all of it: a menu near the edge makes its node beyond it. */
export const addNodeInView =
  ({ nodes, flow, props }: LiveCanvas): CanvasCommandHandlers['onAddNode'] =>
  (kind, connectFrom, position) => {
    const id = props().onAddNode?.(kind, connectFrom, position);
    if (!id) return;
    const stop = nodes.subscribe(() => {
      const node = nodes.get().find((candidate) => candidate.id === id);
      if (!node) return;
      stop();
      const instance = flow.get();
      const pane = document.querySelector('.canvas-wrap')?.getBoundingClientRect();
      if (!instance || !pane) return;
      const { x, y, zoom } = instance.getViewport();
      const { width, height } = kind === 'scene' ? sceneNodeSize() : interactionNodeSize(1, false);
      const across = shiftInto(pane.width, x + node.position.x * zoom, width * zoom);
      const down = shiftInto(pane.height, y + node.position.y * zoom, height * zoom);
      if (across || down) void instance.setViewport({ x: x + across, y: y + down, zoom }, { duration: SLIDE_MS });
    });
  };

/** Nothing for what is whole in the room; of what is too long, its start shows. */
function shiftInto(room: number, start: number, length: number): number {
  if (start >= 0 && start + length <= room) return 0;
  return Math.max(MARGIN - start, Math.min(0, room - MARGIN - start - length));
}
