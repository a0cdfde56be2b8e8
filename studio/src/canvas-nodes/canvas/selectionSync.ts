import { startTransition, useEffect, useState } from 'react';
import { getView, isSameSelection, selectNodes, subscribeView } from '#studio/state/view/viewState.ts';
import { mapChanged, withFields } from '#studio/state/edits/records.ts';
import type { LiveCanvas } from './liveCanvas.ts';

/** Shows on the canvas what is selected elsewhere, and tells the studio what is selected on the canvas. */
export function useCanvasSelectionSync(canvas: LiveCanvas) {
  const [report] = useState(() => createSelectionReport(canvas));
  useEffect(() => {
    let shownIds: readonly string[] | undefined;
    const show = () => {
      const { selectedNodeIds } = getView();
      if (selectedNodeIds === shownIds) return;
      shownIds = selectedNodeIds;
      const ids = new Set(selectedNodeIds);
      const shown = canvas.nodes.get();
      canvas.nodes.set(mapChanged(shown, (node) => withFields(node, { selected: ids.has(node.id) })));
      // Deselects the lines, since Delete would also remove one that was selected before the nodes.
      if (canvas.nodes.get() !== shown) deselectEdges(canvas);
    };
    show();
    return subscribeView(show);
  }, [canvas]);
  useEffect(() => report.dropMarquee, [report]);
  return report;
}

export function deselectEdges({ edges }: Pick<LiveCanvas, 'edges'>): void {
  edges.set((list) => mapChanged(list, (edge) => (edge.selected ? { ...edge, selected: false } : edge)));
}

const GESTURE_ENDS = ['pointerup', 'pointercancel', 'blur'] as const;

/** While the author draws a marquee, only the canvas follows it; the studio hears of the selection once, at its end. */
function createSelectionReport({ nodes }: Pick<LiveCanvas, 'nodes'>) {
  let marquee: AbortController | undefined;
  let isWaiting = false;

  function reportNow(): void {
    isWaiting = false;
    if (marquee) return;
    const ids = nodes.get().flatMap(({ id, selected }) => (selected ? [id] : []));
    // Repaints the canvas before the inspectors.
    if (!isSameSelection(ids, getView().selectedNodeIds)) startTransition(() => selectNodes(ids));
  }

  /** Reports once for all changes of an event: a click on another node selects one node and deselects another. */
  function reportSelection(): void {
    if (isWaiting) return;
    isWaiting = true;
    queueMicrotask(reportNow);
  }

  /** Ends a marquee without reporting its selection. */
  function dropMarquee(): void {
    marquee?.abort();
    marquee = undefined;
  }

  function handleSelectionEnd(): void {
    if (!marquee) return;
    dropMarquee();
    reportSelection();
  }

  function handleSelectionStart(): void {
    dropMarquee();
    marquee = new AbortController();
    const { signal } = marquee;
    for (const end of GESTURE_ENDS) window.addEventListener(end, handleSelectionEnd, { capture: true, signal });
  }

  const isSelecting = () => marquee !== undefined;
  return { reportSelection, isSelecting, dropMarquee, handleSelectionStart, handleSelectionEnd };
}

export type SelectionReport = ReturnType<typeof createSelectionReport>;
