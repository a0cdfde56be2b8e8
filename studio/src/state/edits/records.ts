/** Helpers that keep unchanged records the same object, since saved texts and checksums are cached by object. */
import type { PloqSnapshot } from '#schema';

/** Maps a list. Returns the same list object when no element changes. */
export function mapChanged<T>(list: T[], change: (item: T) => T): T[] {
  const changed = list.map(change);
  return changed.every((item, index) => item === list[index]) ? list : changed;
}

/** Filters a list. Returns the same list object when every element stays. */
export function filterChanged<T>(list: T[], isKept: (item: T) => boolean): T[] {
  return list.every(isKept) ? list : list.filter(isKept);
}

/** Changes fields. Returns the same record object when they already have these values. */
export function withFields<T extends object>(record: T, fields: Partial<T>): T {
  const names = Object.keys(fields) as (keyof T)[];
  return names.every((name) => record[name] === fields[name]) ? record : { ...record, ...fields };
}

export function withoutField<T extends object>(record: T, name: keyof T): T {
  if (!(name in record)) return record;
  const { [name]: _, ...rest } = record;
  return rest as T;
}

const isContainer = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** Copies plain records faster than `structuredClone`, which matters in large works. */
export function copyRecord<T>(record: T): T {
  if (Array.isArray(record)) return record.map(copyRecord) as T;
  if (!isContainer(record)) return record;
  const copy: Record<string, unknown> = { ...record };
  for (const key in copy) {
    const value = copy[key];
    if (isContainer(value)) copy[key] = copyRecord(value);
  }
  return copy as T;
}

/** Lets `update` change a copy of the work in place. Only the parts that it reads are copied. */
export function withPatch(work: PloqSnapshot, update: (draft: PloqSnapshot) => void): PloqSnapshot {
  const ends: (() => void)[] = [];
  const copyPart = (part: unknown) =>
    part === work.chapters ? work.chapters.map((chapter) => copyOnRead(chapter, copyRecord, ends)) : copyRecord(part);
  const draft = copyOnRead(work, copyPart, ends);
  update(draft);
  for (const end of ends) end();
  return draft;
}

/** Copies each part of a record when it is first read. The functions in `ends` put the unread parts back. */
function copyOnRead<T extends object>(record: T, copyPart: (part: unknown) => unknown, ends: (() => void)[]): T {
  const copy = { ...record };
  for (const [name, part] of Object.entries(record)) {
    if (!isContainer(part)) continue;
    const field = { enumerable: true, configurable: true };
    const set = (value: unknown) => void Object.defineProperty(copy, name, { ...field, value, writable: true });
    const get = () => {
      const own = copyPart(part);
      set(own);
      return own;
    };
    Object.defineProperty(copy, name, { ...field, get, set });
    ends.push(() => {
      if (isUnread(copy, name)) set(part);
    });
  }
  originals.set(copy, record);
  // The copy stays in the work; this entry would keep the old record in memory.
  ends.push(() => originals.delete(copy));
  return copy;
}

/** The original record of each copy that is being changed. */
const originals = new WeakMap<object, object>();

const isUnread = (copy: object, name: PropertyKey): boolean =>
  'get' in (Object.getOwnPropertyDescriptor(copy, name) ?? {});

/** Reads a part of a record without copying it, even inside `withPatch`. */
export function peek<T extends object, Name extends keyof T>(record: T, name: Name): Readonly<T[Name]> {
  return isUnread(record, name) ? (originals.get(record) as T)[name] : record[name];
}

/** Puts the old object back for each part of `after` that equals its former value. Changes `after` in place. */
export function shareUnchanged<T>(before: unknown, after: T): T {
  if (before === after) return after;
  if (!isContainer(before) || !isContainer(after) || Array.isArray(before) !== Array.isArray(after)) return after;
  const copy: Record<string, unknown> = after;
  const keys = Object.keys(copy);
  let isSame = keys.length === Object.keys(before).length;
  let formerById: Map<unknown, unknown> | undefined;
  for (const key of keys) {
    let former = before[key];
    const value = copy[key];
    // Fast path: most fields are plain values that haven't changed.
    if (value === former && value !== undefined) continue;
    // An element that has moved in its list is compared with itself, not with the one that had its place.
    if (Array.isArray(before) && identityOf(former) !== identityOf(value)) {
      formerById ??= new Map(before.map((element) => [identityOf(element), element]));
      former = formerById.get(identityOf(value));
    }
    copy[key] = shareUnchanged(former, value);
    isSame &&= Object.hasOwn(before, key) && Object.is(copy[key], before[key]);
  }
  return isSame ? (before as T) : after;
}

const identityOf = (element: unknown) => (isContainer(element) ? (element.id ?? element.unitId) : undefined);

/** Applies the change from `before` to `after` to a later state. Where both changed one value, `after` wins. */
export function replay<T>(before: T, after: T, latest: T): T {
  if (before === after) return latest;
  if (before === latest || !isContainer(before) || !isContainer(after) || !isContainer(latest)) return after;
  if (Array.isArray(before)) return replayList(before, after as unknown[], latest as unknown[]) as T;
  const next: Record<string, unknown> = { ...latest };
  for (const key of Object.keys({ ...before, ...after })) {
    if (before[key] === after[key]) continue;
    if (key in after) next[key] = replay(before[key], after[key], latest[key]);
    else delete next[key];
  }
  return next as T;
}

/** Merges lists. Elements are in the latest list's order, unless this change has moved some. */
function replayList(before: unknown[], after: unknown[], latest: unknown[]): unknown[] {
  // Variables are known by their names. Connections have no id or name, so their whole content is the key.
  const keyOf = (element: unknown) =>
    identityOf(element) ?? ((isContainer(element) && element.name) || JSON.stringify(element));
  const byKey = (list: unknown[]) => new Map(list.map((element) => [keyOf(element), element]));
  const [old, own, now] = [byKey(before), byKey(after), byKey(latest)];
  if (own.size < after.length || now.size < latest.length) return after;

  const keptIn = (list: typeof old) => [...list.keys()].filter((key) => old.has(key) && own.has(key));
  const ownOrder = keptIn(own);
  const hasMoved = keptIn(old).some((key, place) => key !== ownOrder[place]);
  const [leading, joining] = hasMoved ? [own, now] : [now, own];
  const keys = [...leading.keys()];
  let place = keys.length;
  for (const key of [...joining.keys()].toReversed()) {
    if (leading.has(key)) place = keys.indexOf(key);
    else if (!old.has(key)) keys.splice(place, 0, key);
  }
  // An exit leads to one node, so a connection made by this change replaces the latest one of its exit.
  const exitOf = (element: unknown) =>
    isContainer(element) && element.source ? JSON.stringify([element.source, element.sourceHandle]) : element;
  const connected = new Set([...own].flatMap(([key, element]) => (old.has(key) ? [] : [exitOf(element)])));
  return keys.flatMap((key) => {
    if (!old.has(key) && own.has(key)) return [own.get(key)];
    if (!old.has(key)) return connected.has(exitOf(now.get(key))) ? [] : [now.get(key)];
    return own.has(key) && now.has(key) ? [replay(old.get(key), own.get(key), now.get(key))] : [];
  });
}
