/*
 * Runs the tabs and the property sheet for one kind of entry, with all that differs between kinds
 * coming from the inventory object and the callbacks. The entries are read from the snapshot on
 * each render, and only the selection is kept here. Edits leave as functions that are applied to
 * the variables file, and come back as a new snapshot. Adding an entry also selects it and marks
 * its key, so that the name field gets the focus once its sheet is drawn.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { PloqChangeToast, PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import type { DocumentEditMeta } from '#studio/state/document/commitDocumentEdit.ts';
import type { VariablesUpdate } from '#studio/state/document/metaEdits.ts';
import {
  type Changes,
  changeEntry,
  entriesOf,
  type EntryChange,
  type Inventory,
  type InventoryKind,
  labelAt,
  type Selection,
  shownIndex,
  toastChange,
} from '#studio/state/edits/inventory.ts';
import { InventoryEmptyState } from './InventoryEmptyState.tsx';
import { InventoryTabs } from './InventoryTabs.tsx';

/**
 * Texts passed to t along with keys built from the kind; {name} takes the label of the entry to
 * delete.
 */
const TEXTS: Record<InventoryKind, Record<'add' | 'deleteTitle' | 'deleteMessage' | 'deleteDetail', string>> = {
  variables: {
    add: '新增变量',
    deleteTitle: '删除变量',
    deleteMessage: '确认删除变量「{name}」吗？',
    deleteDetail: '所有交互节点内引用该变量的条件 / 效果、显示进度条、绑定文案等将一并清除。',
  },
  items: {
    add: '新增道具',
    deleteTitle: '删除道具',
    deleteMessage: '确认删除道具「{name}」吗？',
    deleteDetail: '所有交互节点内引用该道具的条件 / 效果将一并删除。',
  },
};

export interface InventoryHost {
  snapshot: PloqSnapshot | null;
  /**
   * Takes a function from the old variables to the new ones, so the host can apply it to its
   * current state and not to what was last drawn.
   */
  onUpdateVariables: (change: VariablesUpdate, meta?: DocumentEditMeta) => void;
}

/** Callbacks for an entry's property fields. */
export interface EntryEdits<Entry> {
  onChange: (changes: Changes<Entry>) => void;
  onChangeToast: (fields: Partial<PloqChangeToast>) => void;
}

interface InventoryEditorProps<Entry extends object> extends InventoryHost {
  inventory: Inventory<Entry>;
  /**
   * Decides which tabs carry the held mark; without it no tab does.
   */
  isHeld?: (entry: Entry) => boolean;
  /** Deletes the entry, and the exits' conditions and effects that use it. */
  onDelete: (key: string) => void;
  /** The properties of the selected entry. */
  children: (entry: Entry, edits: EntryEdits<Entry>) => ReactNode;
}

/** A tab for each variable or prop of the work, and the properties of the selected one. */
export function InventoryEditor<Entry extends { changeToast?: PloqChangeToast }>(props: InventoryEditorProps<Entry>) {
  const { inventory, snapshot, onUpdateVariables, onDelete, isHeld, children } = props;
  const { kind, keyOf, nameOf } = inventory;
  const { t } = useLanguage();
  // Keeps key and position together: the key follows an entry whose position changes, and the
  // position is what is left to go by when the key is no longer in the list.
  const [selection, setSelection] = useState<Selection>({ key: '', index: 0 });
  const entries = entriesOf(inventory, snapshot);
  const keys = entries?.map(keyOf) ?? [];
  const index = shownIndex(selection, keys);
  const shown = entries?.[index];
  const shownKey = keys[index];
  // Has to be called before the early return below, since React needs the same hooks in the same
  // order on each render.
  const { sheetRef, nameNext } = useNamingOfNew(shownKey);
  if (!entries) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;

  const add = () => {
    const entry = inventory.create();
    onUpdateVariables((file) => inventory.withList(file, [...inventory.listOf(file), entry]));
    // The list read here does not hold the new entry yet, so its length is the new position: with
    // 2 entries, the added one gets index 2.
    setSelection({ key: keyOf(entry), index: entries.length });
    nameNext(keyOf(entry));
  };
  const remove = (position: number) => {
    const entry = entries[position];
    if (!entry) return;
    const name = labelAt(nameOf(entry), position);
    dialogRegistry.open('builtin.dialog.confirm', {
      title: t(`left_sidebar.${kind}.delete_confirm_title`, TEXTS[kind].deleteTitle),
      message: t(`left_sidebar.${kind}.delete_confirm_msg`, TEXTS[kind].deleteMessage, { name }),
      detail: t(`left_sidebar.${kind}.delete_confirm_detail`, TEXTS[kind].deleteDetail),
      confirmLabel: t('common.delete', '删除'),
      cancelLabel: t('common.cancel', '取消'),
      danger: true,
      onConfirm: () => {
        // Pins the entry shown when the question was opened, before the list shrinks. With A, B, C
        // and B shown, deleting A keeps B by its key although B moves from index 1 to 0. If B
        // itself goes, index 1 remains to choose a neighbour.
        if (shownKey !== undefined) setSelection({ key: shownKey, index });
        onDelete(keyOf(entry));
      },
    });
  };
  const editsOf = (entry: Entry): EntryEdits<Entry> => {
    const edit = (change: EntryChange<Entry>, fields: object) =>
      onUpdateVariables((file) => changeEntry(inventory, file, entry, change), {
        coalesceKey: `${keyOf(entry)}:${Object.keys(fields).join()}`,
      });
    return {
      onChange: (changes) => edit(changes, changes),
      // The raw fields are passed as well, because the coalesce key needs their names and
      // toastChange has already wrapped them.
      onChangeToast: (fields) => edit(toastChange(fields), fields),
    };
  };
  return (
    <>
      <InventoryTabs
        tabs={entries.map((entry, position) => ({
          key: keyOf(entry),
          label: labelAt(nameOf(entry), position),
          isHeld: isHeld?.(entry) ?? false,
        }))}
        activeIndex={index}
        addLabel={t(`left_sidebar.${kind}.add`, TEXTS[kind].add)}
        onSelect={(position) => setSelection({ key: keys[position] ?? '', index: position })}
        onRemove={remove}
        onAdd={add}
      />
      {shown ? (
        // Each entry gets fields of its own, so text typed for one never ends up in another.
        <div key={shownKey} ref={sheetRef} role="tabpanel" className="inventory-sheet">
          {children(shown, editsOf(shown))}
        </div>
      ) : (
        <InventoryEmptyState kind={kind} />
      )}
    </>
  );
}

/** Puts the focus into the name field of a new entry. */
function useNamingOfNew(shownKey: string | undefined) {
  const sheetRef = useRef<HTMLDivElement>(null);
  // A ref and not state, as noting the key must not cause a render of its own.
  const newKey = useRef<string>(null);
  useEffect(() => {
    if (shownKey === undefined || shownKey !== newKey.current) return;
    // Forgets the key once used, so returning to this tab later does not pull the focus into the
    // name field again.
    newKey.current = null;
    // Takes the first input in the sheet, so each sheet must keep its name field first.
    const nameField = sheetRef.current?.querySelector('input');
    nameField?.focus();
    // With the generated name selected, typing replaces it.
    nameField?.select();
  }, [shownKey]);
  return { sheetRef, nameNext: (key: string) => void (newKey.current = key) };
}
