import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { firstNames, translate } from '#studio/i18n/language.tsx';
import { getCanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { changedNames } from '#studio/state/history/changedNames.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { useShortcut } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { followChange } from '#studio/state/view/navigation.ts';

/** Undo does nothing this soon after the notice about files, since the author hasn't read it yet. */
const READING_MS = 1500;
let toldOfFilesAt = -Infinity;

function undo(): void {
  if (performance.now() - toldOfFilesAt < READING_MS) return;
  if (!editHistory.takeFileChange()) return step('undo');
  toldOfFilesAt = performance.now();
  notify('info', translate('undo.files', '文件的改动不能用撤销键恢复。再按一次会撤销之前的编辑'), { id: 'undo' });
}

/** Undoes or redoes, goes to the change and names it in a notice, since the canvas shows few details of a node. */
function step(direction: 'undo' | 'redo'): void {
  const before = openDocument.current;
  followChange(() => editHistory[direction]());
  const after = openDocument.current;
  if (!before || !after || before === after) return;
  const known = new Set(nodeIdsOf(before));
  getCanvasCommandHandlers().onShowNodes?.(nodeIdsOf(after).filter((id) => !known.has(id)));
  const names = firstNames(changedNames(before, after)) || translate('undo.settings', '作品设置');
  const text =
    direction === 'undo'
      ? translate('undo.undone', '已撤销：{names}', { names })
      : translate('undo.redone', '已重做：{names}', { names });
  notify('info', text, { id: 'undo' });
}

const nodeIdsOf = ({ chapters }: PloqSnapshot) =>
  chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions].map(({ id }) => id));

const redo = () => step('redo');

/**
 * Handles the keys for undo and redo, even when there is nothing to undo: the browser would undo typing in the last
 * text field, and jump there. Call it once in each window.
 */
export function useDocumentEditShortcuts(): void {
  useShortcut('canvas.undo', undo);
  useShortcut('canvas.redo', redo);
}
