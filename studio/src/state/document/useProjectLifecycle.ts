/*
 * Keeps the selection in two places: as React state that `useWorkState` ties to the project key,
 * and in the canvas selection store. `setSelectedNodeIds` and `handleSelectNode` write to both. A
 * new key brings the state back to its defaults during the render, and an effect then resets the
 * store and clears the undo history.
 */
import { useCallback, useEffect } from 'react';
import { editHistory } from '#studio/agent/history/index.ts';
import {
  isSameSelection,
  resetCanvasSelection,
  type SelectedNode,
  setCanvasSelection,
} from '#studio/canvas-nodes/selection.ts';
import { useWorkState } from './useWorkState.ts';

const createSelection = () => ({
  selectedChapterIndex: 0,
  /** The node whose inspector is open. */
  selectedNode: null as SelectedNode | null,
  selectedNodeIds: [] as readonly string[],
});

/** What is selected in the open work. Another work begins with nothing selected and nothing to undo. */
export function useProjectLifecycle(projectKey: string | null, focusMode: boolean, exitFocus: () => void) {
  const [selection, set] = useWorkState(projectKey, createSelection);

  useEffect(() => {
    resetCanvasSelection();
    editHistory.clear();
  }, [projectKey]);

  const setSelectedNodeIds = useCallback(
    (ids: readonly string[]) => {
      // Returns the current array for an equal selection, which `useWorkState` takes as no change.
      set.selectedNodeIds((current) => (isSameSelection(current, ids) ? current : ids));
      setCanvasSelection({ ids });
    },
    [set],
  );

  const handleSelectNode = useCallback(
    (node: SelectedNode | null) => {
      set.selectedNode(node);
      setCanvasSelection({ node });
      // Deselecting the node leaves the selected ids and focus mode as they are.
      if (!node) return;
      setSelectedNodeIds([node.id]);
      if (focusMode) exitFocus();
    },
    [set, setSelectedNodeIds, focusMode, exitFocus],
  );

  return {
    ...selection,
    setSelectedChapterIndex: set.selectedChapterIndex,
    setSelectedNode: set.selectedNode,
    setSelectedNodeIds,
    handleSelectNode,
  };
}
