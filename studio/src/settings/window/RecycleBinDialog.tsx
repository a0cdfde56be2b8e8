/*
 * Lists the deletions recorded for one chapter and lets the user restore them or delete them for
 * good. RecycleBinDialog picks the frame, a window or a card, and RecycleBinList reads the
 * entries, compares them with the open work and acts on them. Restoring itself is up to the
 * caller's onRestore; this code then removes the entry from the bin and reads the bin again.
 */
import { RotateCcw, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { firstNames, useLanguage } from '#studio/i18n/language.tsx';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { lacksNodes } from '#studio/state/edits/deletedNodes.ts';
import {
  formatEntryTimestamp,
  readRecycleBin,
  type RecycleBinEntry,
  removeRecycleBinEntry,
  removeRestoredEntry,
} from '#studio/state/edits/recycleBin.ts';
import { onFirstClick } from '#studio/components/doubleClick.ts';

interface RecycleBinProps {
  projectRoot?: string | null;
  /** The chapter whose deleted nodes are shown. */
  chapterUnitId?: string | null;
  /** Returns whether the nodes came back. */
  onRestore: (entry: RecycleBinEntry) => boolean;
}

export interface RecycleBinDialogProps extends RecycleBinProps {
  chapterLabel?: string | null;
  open?: boolean;
  onCancel?: () => void;
  /** Shows a card of the settings window instead of a dialog. */
  embedded?: boolean;
}

export function RecycleBinDialog({
  chapterLabel,
  open = false,
  onCancel = () => undefined,
  embedded = false,
  ...bin
}: RecycleBinDialogProps) {
  const { t } = useLanguage();
  const name = t('recycle_bin.title', '回收池');
  const title = chapterLabel ? `${name} · ${chapterLabel}` : name;
  // The key remounts the list when the project or chapter changes, so entries or a failure of the
  // previous one are never shown under the new title. JSON keeps the two parts apart.
  const list = <RecycleBinList key={JSON.stringify([bin.projectRoot, bin.chapterUnitId])} {...bin} />;
  if (embedded) return <SettingsGroup title={title}>{list}</SettingsGroup>;
  // A closed dialog does not mount the list, so each opening reads the bin afresh.
  if (!open) return null;
  return (
    <DialogWindow title={title} width={560} height="min(440px, 84vh)" bodyScroll={false} onClose={onCancel}>
      <div className="min-h-0 flex-1 divide-y divide-line overflow-y-auto">{list}</div>
    </DialogWindow>
  );
}

function RecycleBinList({ projectRoot, chapterUnitId, onRestore }: RecycleBinProps) {
  const { t } = useLanguage();
  const isOpen = Boolean(projectRoot && chapterUnitId);
  // Null means that reading is still under way. Without a project or chapter nothing will be read,
  // so the list starts out empty instead of loading forever.
  const [entries, setEntries] = useState<readonly RecycleBinEntry[] | null>(isOpen ? null : []);
  const [failure, setFailure] = useState<string | null>(null);
  const chapter = useWork(({ chapters }) => chapters.find(({ unitId }) => unitId === chapterUnitId));

  useEffect(() => {
    if (!projectRoot || !chapterUnitId) return;
    readRecycleBin(projectRoot, chapterUnitId).then(setEntries, (error: Error) => setFailure(errorText(error)));
  }, [projectRoot, chapterUnitId]);

  // Removes an entry with the given function and shows what the bin then holds. If either step
  // fails, the user is notified and the rows stay as they were.
  async function remove({ id }: RecycleBinEntry, removeEntry = removeRecycleBinEntry): Promise<void> {
    if (!projectRoot || !chapterUnitId) return;
    try {
      await removeEntry(projectRoot, id);
      setEntries(await readRecycleBin(projectRoot, chapterUnitId));
    } catch (error) {
      notify('error', error as Error);
    }
  }

  if (failure !== null) return <SettingsRow desc={<span role="alert">{failure}</span>} />;
  if (!entries) return <SettingsRow desc={t('recycle_bin.loading', '读取中…')} />;
  // An entry whose nodes are all in the chapter has nothing to bring back and is hidden, as after
  // a crash between recording and deleting. One missing node is enough to list it. If the chapter
  // is not in the work, there is nothing to compare with and all entries are shown.
  const deletions = entries.filter((entry) => !chapter || lacksNodes(chapter, entry));
  if (deletions.length === 0) return <SettingsRow desc={t('recycle_bin.empty', '最近没有删除记录。')} />;
  // The entry leaves the bin only after onRestore has returned true, so a failed restore can be
  // tried again.
  return deletions.map((entry) => (
    <SettingsRow
      key={entry.id}
      title={t('recycle_bin.entry_summary', '删除了 {count} 个节点', {
        count: entry.scenes.length + entry.interactions.length,
      })}
      desc={`${firstNames([...entry.scenes, ...entry.interactions].map(({ label }) => label))} · ${formatEntryTimestamp(entry.deletedAt)}`}
      control={
        <>
          <StudioButton
            size="compact"
            onClick={onFirstClick(() => onRestore(entry) && remove(entry, removeRestoredEntry))}
          >
            <RotateCcw />
            {t('recycle_bin.restore', '恢复')}
          </StudioButton>
          <StudioButton size="compact" variant="danger" onClick={onFirstClick(() => remove(entry))}>
            <Trash2 />
            {t('recycle_bin.purge', '彻底删除')}
          </StudioButton>
        </>
      }
    />
  ));
}
