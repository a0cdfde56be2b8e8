import { useMemo, useSyncExternalStore } from 'react';
import { editHistory } from '#studio/state/history/index.ts';
import { useShortcut } from '#studio/state/shortcuts/ShortcutProvider.tsx';

const undo = () => editHistory.undo();
const redo = () => editHistory.redo();
const push: typeof editHistory.push = (command) => editHistory.push(command);
const clear = () => editHistory.clear();

function useEditHistory() {
  const state = useSyncExternalStore(editHistory.subscribe, editHistory.getState);
  return useMemo(() => ({ ...state, undo, redo, push, clear }), [state]);
}

/** Mounted once in each window. */
export function useDocumentEditShortcuts(): void {
  const { canUndo, canRedo } = useEditHistory();
  useShortcut('canvas.undo', undo, { enabled: canUndo });
  useShortcut('canvas.redo', redo, { enabled: canRedo });
}
