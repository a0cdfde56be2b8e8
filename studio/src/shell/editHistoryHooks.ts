import { editHistory } from '#studio/state/history/editHistory.ts';
import { useShortcut } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { followChange } from '#studio/state/view/navigation.ts';

const undo = () => followChange(() => editHistory.undo());
const redo = () => followChange(() => editHistory.redo());

/**
 * Mounted once in each window. The keys are the studio's also when there is nothing to undo: the browser would change the text of
 * the last field, and move there.
 */
export function useDocumentEditShortcuts(): void {
  useShortcut('canvas.undo', undo);
  useShortcut('canvas.redo', redo);
}
