/** Shared code for variables and props: both are lists of entries with a fixed key and a name that may change. */
import {
  type PloqChangeToast,
  PloqChangeToastSchema,
  type PloqProp,
  type PloqSnapshot,
  type PloqVariable,
  type PloqVariablesFile,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { mapChanged, withFields } from './records.ts';

export type InventoryKind = 'variables' | 'items';

export interface Inventory<Entry extends object> {
  kind: InventoryKind;
  listOf: (file: PloqVariablesFile) => Entry[];
  withList: (file: PloqVariablesFile, entries: Entry[]) => PloqVariablesFile;
  /** The key by which conditions and effects refer to the entry. */
  keyOf: (entry: Entry) => string;
  nameOf: (entry: Entry) => string;
  create: () => Entry;
}

export const VARIABLES: Inventory<PloqVariable> = {
  kind: 'variables',
  listOf: ({ importantInfo }) => importantInfo,
  withList: (file, importantInfo) => withFields(file, { importantInfo }),
  keyOf: ({ name }) => name,
  nameOf: ({ displayName }) => displayName,
  create: makeNewVar,
};

export const ITEMS: Inventory<PloqProp> = {
  kind: 'items',
  listOf: ({ props }) => props,
  withList: (file, props) => withFields(file, { props }),
  keyOf: ({ id }) => id,
  nameOf: ({ name }) => name,
  create: makeNewProp,
};

const randomPart = () => Math.random().toString(36).slice(2, 8);

export function makeNewVar(): PloqVariable {
  const name = `var_${Date.now()}_${randomPart()}`;
  return {
    name,
    displayName: translate('left_sidebar.variables.new_name', '新变量'),
    initialValue: 0,
    description: '',
    iconAssetId: '',
  };
}

export function makeNewProp(): PloqProp {
  return {
    id: `prop-${Date.now()}-${randomPart()}`,
    name: translate('left_sidebar.items.new_name', '新道具'),
    description: '',
    defaultValue: false,
    iconAssetId: '',
    detailAssetId: '',
    category: 'item',
    relatedCharacters: [],
    isPersistent: true,
  };
}

/** Returns the work's entries; undefined while no work is open. */
export const entriesOf = <Entry extends object>(
  { listOf }: Inventory<Entry>,
  snapshot: PloqSnapshot | null,
): Entry[] | undefined => (snapshot?.variables ? listOf(snapshot.variables) : undefined);

/** An entry's name, or its number when it has none. */
export const labelAt = (name: string, index: number): string => name || `#${index + 1}`;

/** Fields to change; those given as undefined are removed. */
export type Changes<Entry> = { [Field in keyof Entry]?: Entry[Field] | undefined };

/** Pass a function if the change depends on the entry's present fields, since the drawn entry may be outdated. */
export type EntryChange<Entry> = Changes<Entry> | ((latest: Entry) => Changes<Entry>);

/** Changes an entry, unless it has been deleted meanwhile. */
export function changeEntry<Entry extends object>(
  { listOf, withList, keyOf }: Inventory<Entry>,
  file: PloqVariablesFile,
  shown: Entry,
  change: EntryChange<Entry>,
): PloqVariablesFile {
  const entries = listOf(file);
  // The entry may have been edited since it was drawn; the latest one has the same key.
  const target = entries.includes(shown) ? shown : entries.find((entry) => keyOf(entry) === keyOf(shown));
  const changed = (entry: Entry) => {
    const changes = typeof change === 'function' ? change(entry) : change;
    const next = { ...entry, ...changes };
    for (const field of Object.keys(changes) as (keyof Entry)[]) if (changes[field] === undefined) delete next[field];
    return next;
  };
  return withList(
    file,
    mapChanged(entries, (entry) => (entry === target ? changed(entry) : entry)),
  );
}

export interface Selection {
  key: string;
  index: number;
}

/** Returns the index of the selected entry. If it was deleted, the next entry is selected, or else the last. */
export function shownIndex({ key, index }: Selection, keys: readonly string[]): number {
  if (keys[index] === key) return index;
  const found = keys.indexOf(key);
  return found >= 0 ? found : Math.min(index, keys.length - 1);
}

// What the input fields show and read

/** Reads a variable as a number. Works from other tools may also store switches and texts. */
export const shownNumber = (value: unknown): number => Number(value) || 0;

export const changeToastOf = (stored: PloqChangeToast | undefined): PloqChangeToast => ({
  ...PloqChangeToastSchema.parse({}),
  ...stored,
});

export const toastChange =
  <Entry extends { changeToast?: PloqChangeToast }>(fields: Partial<PloqChangeToast>) =>
  ({ changeToast }: Entry) =>
    ({ changeToast: { ...changeToastOf(changeToast), ...fields } }) as Changes<Entry>;

export const shownSeconds = (durationMs: number): number => Math.round(durationMs / 100) / 10;

export const toDurationMs = (seconds: number): number => Math.round(Math.min(8, Math.max(0.5, seconds)) * 1000);

export const readNames = (text: string): string[] =>
  text
    .split(/[,，]/)
    .map((name) => name.trim())
    .filter(Boolean);
