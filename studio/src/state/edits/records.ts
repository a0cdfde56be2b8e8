/** What an edit leaves alone stays the same object: texts and checksums of stored files are kept by it. */

/** The same list when no element changes. */
export function mapChanged<T>(list: T[], change: (item: T) => T): T[] {
  const changed = list.map(change);
  return changed.every((item, index) => item === list[index]) ? list : changed;
}

/** The same list when every element stays. */
export function filterChanged<T>(list: T[], isKept: (item: T) => boolean): T[] {
  return list.every(isKept) ? list : list.filter(isKept);
}

/** The same record when the fields have these very values. */
export function withFields<T extends object>(record: T, fields: Partial<T>): T {
  const names = Object.keys(fields) as (keyof T)[];
  return names.every((name) => record[name] === fields[name]) ? record : { ...record, ...fields };
}

export function withoutField<T extends object>(record: T, name: keyof T): T {
  if (!(name in record)) return record;
  const { [name]: _, ...rest } = record;
  return rest as T;
}
