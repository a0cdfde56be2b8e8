import { isPlainObject } from '#schema';

type InspectorRecord = Record<string, unknown>;

const isObject = (value: unknown): value is InspectorRecord => typeof value === 'object' && value !== null;

/** Reads the value at a dotted path. Undefined if a part of the path is missing. */
export function getValueByPath(record: unknown, path: string): unknown {
  if (!path) return undefined;
  return path.split('.').reduce((value, segment) => (isObject(value) ? value[segment] : undefined), record);
}

/** Copies the record with the value at a dotted path changed. A value on the way that is no object becomes one. */
export function setValueByPath(record: InspectorRecord | undefined, path: string, value: unknown): InspectorRecord {
  if (!path) return record ?? {};
  const [segment = '', ...rest] = path.split('.');
  if (!rest.length) return { ...record, [segment]: value };
  const inner = record?.[segment];
  const copied = isObject(inner) && !Array.isArray(inner) ? inner : {};
  return { ...record, [segment]: setValueByPath(copied, rest.join('.'), value) };
}

/**
 * Returns the fields that an edit has changed. Store only these: the panel's record may also hold fields that were
 * added for display, and the other fields may have been edited elsewhere since.
 */
export function changedFields(given: InspectorRecord, edited: InspectorRecord): InspectorRecord {
  return Object.fromEntries(Object.entries(edited).filter(([key, value]) => !Object.is(value, given[key])));
}

/**
 * Returns the changed fields, merged with the latest record. Controls hand back whole objects, in which the fields
 * that the author didn't change may be outdated. Lists are replaced whole.
 */
export function changesFor(latest: InspectorRecord, given: InspectorRecord, edited: InspectorRecord): InspectorRecord {
  const changes = Object.entries(changedFields(given, edited));
  return Object.fromEntries(changes.map(([key, value]) => [key, joinLatest(latest[key], given[key], value)]));
}

function joinLatest(latest: unknown, given: unknown, edited: unknown): unknown {
  if (!isPlainObject(latest) || !isPlainObject(given) || !isPlainObject(edited)) return edited;
  const kept = Object.entries(latest).filter(([key]) => key in edited || !(key in given));
  return { ...Object.fromEntries(kept), ...changesFor(latest, given, edited) };
}

export function deepClone<Value>(value: Value): Value {
  try {
    return structuredClone(value);
  } catch {
    // `structuredClone` fails for functions. JSON leaves them out.
  }
  try {
    return JSON.parse(JSON.stringify(value)) as Value;
  } catch {
    return value;
  }
}
