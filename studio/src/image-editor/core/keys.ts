import { isEscapeOfDrag } from '#studio/layout/stage/followPointer.ts';
import { isAwayFromSelected, isKeyOfField, isKeyOfOthers } from '#studio/state/shortcuts/dispatch.ts';
import type { LayerMove } from '../layers/order.ts';
import { stepHistory } from './commands.ts';
import { deleteSelection, moveLayer, selectedLayerKeys } from './layerEdits.ts';
import { type EditorSession, safeClose } from './session.ts';
import { isLocked, showsSelection } from './state.ts';

/** How each key moves a layer in the order, without and with Ctrl. */
const MOVES: Readonly<Record<string, [LayerMove, LayerMove]>> = {
  ']': ['up', 'top'],
  '}': ['up', 'top'],
  '[': ['down', 'bottom'],
  '{': ['down', 'bottom'],
};

/** Handles a key before the studio's shortcuts do. Otherwise undo and redo would change the story behind the editor. */
export function handleEditorKey(session: EditorSession, event: KeyboardEvent): void {
  if (isKeyOfOthers(event) || isKeyOfField(event) || document.querySelector('.popover-panel')) return;
  const act = actionOf(session, event);
  const { editor } = session;
  if (!act || isEscapeOfDrag(event)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if ((!isLocked(editor.state) && !editor.isDragging) || event.key === 'Escape') act();
}

function actionOf(session: EditorSession, event: KeyboardEvent) {
  const { editor } = session;
  const { key, ctrlKey, metaKey, shiftKey, target } = event;
  const withCtrl = ctrlKey || metaKey;
  if (withCtrl && /^[yz]$/i.test(key)) return () => stepHistory(editor, shiftKey || /y/i.test(key) ? 'redo' : 'undo');
  // In other panels these keys apply to the files and rows there.
  if (!(target instanceof Element) || !target.matches('body, .viewport *, .media-edit-root *, :has(.media-edit-root)'))
    return undefined;
  if (key === 'Escape') return () => void safeClose(session);
  const [layer] = showsSelection(editor.state) ? selectedLayerKeys(editor.state) : [];
  const move = MOVES[key]?.[Number(withCtrl)];
  if (layer && move) return () => moveLayer(editor, layer, move);
  const isDelete = (key === 'Delete' || key === 'Backspace') && !isAwayFromSelected(event, true);
  return layer && isDelete ? () => deleteSelection(editor) : undefined;
}
