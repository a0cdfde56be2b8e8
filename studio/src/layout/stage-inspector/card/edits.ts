/** An inspector's edit names only what it changes, and is merged into the latest sticker: the drawn one may be old. */
import type { StageEntity } from '#schema';
import { toHalfWidth } from '#studio/components/keyboard.ts';
import type { StickerChange } from '#studio/state/stages/stickers.ts';

export type UpdateSticker = (change: StickerChange) => void;

export interface StickerSectionProps {
  entity: StageEntity;
  update: UpdateSticker;
}

export type Change<Record> = Partial<Record> | ((latest: Record) => Partial<Record>);
export type Edit<Record> = (change: Change<Record>) => void;

/** Merges a change into a record. A field whose new value is undefined is removed. */
export function applyChange<Record extends object>(record: Record, change: Change<Record>): Record {
  const changed = { ...record, ...(typeof change === 'function' ? change(record) : change) };
  return Object.fromEntries(Object.entries(changed).filter(([, value]) => value !== undefined)) as Record;
}

type EditOwner<Owner> = (change: (latest: Owner) => Partial<Owner>) => void;

/** Makes the edits of a record inside another. `read` returns the record, or a default while there is none. */
export function editField<Owner, Name extends keyof Owner>(
  editOwner: EditOwner<Owner>,
  name: Name,
  read: (owner: Owner) => Owner[Name] & object,
): Edit<Owner[Name] & object> {
  return (change) => editOwner((owner) => ({ [name]: applyChange(read(owner), change) }) as Partial<Owner>);
}

export interface ListEdits<Item> {
  add: (create: (latest: readonly Item[]) => Item) => void;
  at: (index: number) => Edit<Item>;
  remove: (index: number) => void;
}

export function editList<Item extends object>(write: (change: (latest: Item[]) => Item[]) => void): ListEdits<Item> {
  return {
    add: (create) => write((items) => [...items, create(items)]),
    at: (index) => (change) =>
      write((items) => items.map((item, at) => (at === index ? applyChange(item, change) : item))),
    remove: (index) => write((items) => items.toSpliced(index, 1)),
  };
}

/** Reads a typed number. Undefined for a blank text, and for "1e999", which a file would store as null. */
export function readNumber(text: string): number | undefined {
  const number = Number(toHalfWidth(text));
  return text.trim() !== '' && Number.isFinite(number) ? number : undefined;
}

/** The longest delay or time mark that the format keeps. */
export const MAX_SECONDS = 7200;
