/*
 * Ties the canvas's shortcuts to zooming, selecting, copying, deleting and nudging. Each is
 * enabled only while the canvas is active and whatever it needs is there. The handlers read the
 * selection and the nodes at the moment of the key press, then act through the canvas's editor,
 * its flow instance or the shared view state. Paste and duplicate pass on the ids of their new
 * nodes, so that the view can move to them.
 */
import type { PloqCanvasPosition } from '#schema';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { useShortcut } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { getView, selectNodes, useView } from '#studio/state/view/viewState.ts';
import { FIT_VIEW } from './flowOptions.ts';
import type { LiveCanvas } from './liveCanvas.ts';
import { showNewNodes } from './nodesInView.ts';
import type { CanvasProps } from './props.ts';
import { deselectEdges } from './selectionSync.ts';

/** How far one press moves the selected nodes. */
const NUDGE_STEP = 10;
const NUDGE_STEP_LARGE = 50;
const NUDGE_STEP_FINE = 1;

interface KeyboardShortcutsInput {
  canvas: LiveCanvas;
  props: CanvasProps;
  nodeCount: number;
  onOpenFind: () => void;
}

export function useCanvasKeyboardShortcuts({ canvas, props, nodeCount, onOpenFind }: KeyboardShortcutsInput): void {
  const { isActive } = props;
  const flow = useSignalStore(canvas.flow);
  const hasSelection = useView(({ selectedNodeIds }) => selectedNodeIds.length > 0);
  // With no arguments, `every` runs on an empty list and gives true, so isActive alone decides.
  const whileActive = (...needed: unknown[]) => ({ enabled: isActive && needed.every(Boolean) });

  useShortcut('canvas.zoomIn', () => void flow?.zoomIn({ duration: 120 }), whileActive(flow));
  useShortcut('canvas.zoomOut', () => void flow?.zoomOut({ duration: 120 }), whileActive(flow));
  useShortcut('canvas.fitView', () => void flow?.fitView({ ...FIT_VIEW, duration: 200 }), whileActive(flow));
  useShortcut('canvas.zoomReset', () => void flow?.zoomTo(1, { duration: 120 }), whileActive(flow));
  useShortcut('canvas.findNode', onOpenFind, whileActive());

  // Lines and nodes are deleted by two separate edits. Grouped into one step, a single undo brings
  // both back.
  useShortcut('canvas.deleteSelected', () => editHistory.inOneStep(() => deleteSelected(canvas)), whileActive());

  const show = (copyNodes: () => string[]) => {
    dropFocus();
    // If the edit returns no ids, showNewNodes does nothing and the view stays where it is.
    showNewNodes(canvas, copyNodes());
  };
  // Takes the drawn places, which can be ahead of the stored ones just after a drag.
  const withPositions = () => {
    const { selectedNodeIds: ids } = getView();
    return [ids, positionsOf(canvas, ids)] as const;
  };
  // With no node selected, the browser's own copy stays in force.
  useShortcut('canvas.copy', () => canvas.editor.copyNodes(...withPositions()), whileActive(hasSelection));
  useShortcut('canvas.paste', () => show(canvas.editor.pasteNodes), whileActive());
  useShortcut('canvas.duplicate', () => show(() => canvas.editor.duplicateNodes(...withPositions())), whileActive());
  useShortcut(
    'canvas.selectAll',
    () => {
      dropFocus();
      selectNodes(canvas.nodes.get().map(({ id }) => id));
    },
    whileActive(nodeCount > 0),
  );
  useShortcut('canvas.deselect', () => deselect(canvas), whileActive());

  useNudges('', NUDGE_STEP, canvas, whileActive());
  useNudges('Large', NUDGE_STEP_LARGE, canvas, whileActive());
  useNudges('Fine', NUDGE_STEP_FINE, canvas, whileActive());
}

/** Drops the selected text and the focus, so that the next key acts on the selected nodes. */
function dropFocus(): void {
  getSelection()?.removeAllRanges();
  (document.activeElement as HTMLElement | null)?.blur();
}

/**
 * The suffix ends the shortcut's name, so 'Large' registers canvas.nudgeUpLarge. On the canvas y
 * grows downwards, which is why up takes the negative step.
 */
function useNudges(suffix: string, step: number, canvas: LiveCanvas, options: { enabled: boolean }): void {
  useShortcut(`canvas.nudgeUp${suffix}`, () => nudge(canvas, 0, -step), options);
  useShortcut(`canvas.nudgeDown${suffix}`, () => nudge(canvas, 0, step), options);
  useShortcut(`canvas.nudgeLeft${suffix}`, () => nudge(canvas, -step, 0), options);
  useShortcut(`canvas.nudgeRight${suffix}`, () => nudge(canvas, step, 0), options);
}

/** Moves the selected nodes. Each press starts from their latest stored places, which may not be drawn yet. */
function nudge({ editor }: LiveCanvas, x: number, y: number): void {
  const selected = new Set(getView().selectedNodeIds);
  if (selected.size === 0) return;
  // Nodes without a stored place are skipped, as there is nothing to add the step to. With the
  // large step to the right, a node stored at (40, 20) goes to (90, 20).
  editor.updateNodePositions(({ scenes, interactions }) =>
    [...scenes, ...interactions].flatMap(({ id, canvasPosition: at }) =>
      at && selected.has(id) ? [{ id, x: at.x + x, y: at.y + y }] : [],
    ),
  );
}

/**
 * Ids that are not among the canvas's nodes are simply missing from the map.
 */
function positionsOf({ nodes }: LiveCanvas, ids: readonly string[]): Map<string, PloqCanvasPosition> {
  const shown = nodes.get().filter(({ id }) => ids.includes(id));
  return new Map(shown.map(({ id, position }) => [id, position]));
}

/** Deletes the selected nodes and lines. Lines of selected nodes are left to `deleteNodes`, which deletes both. */
function deleteSelected({ edges, editor }: LiveCanvas): void {
  const { selectedNodeIds: nodeIds } = getView();
  // JSON keeps the parts apart: 'a' to 'bc' and 'ab' to 'c' give different keys. A missing handle
  // turns into null inside the array, so a line and a connection that both lack one still match.
  const keyOf = (source: string, target: string, handle: string | undefined) =>
    JSON.stringify([source, target, handle]);
  const lines = edges
    .get()
    .filter(({ selected, source, target }) => selected && !nodeIds.includes(source) && !nodeIds.includes(target));
  if (lines.length > 0) {
    // Uses rawSourceHandle, the handle as it is stored, because these keys are compared with
    // stored connections below.
    const gone = new Set(lines.map(({ source, target, data }) => keyOf(source, target, data?.rawSourceHandle)));
    // Filters the chapter's list and the global one alike, so a match goes from whichever holds
    // it, along with any duplicates.
    editor.updateChapterConnections(({ connections }, globalConnections) => {
      const [kept, keptGlobal] = [connections, globalConnections].map((list) =>
        list.filter(({ source, target, sourceHandle }) => !gone.has(keyOf(source, target, sourceHandle))),
      );
      return { connections: kept!, globalConnections: keptGlobal! };
    });
  }
  if (nodeIds.length > 0) editor.deleteNodes(nodeIds);
}

/**
 * Selected lines are marked in the canvas's own edge store, selected nodes in the shared view
 * state, so each needs its own call.
 */
function deselect(canvas: LiveCanvas): void {
  canvas.menu.set(null);
  deselectEdges(canvas);
  selectNodes([]);
}
