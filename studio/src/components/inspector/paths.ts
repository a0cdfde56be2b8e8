import { isPlainObject } from '#schema';

type InspectorRecord = Record<string, unknown>;

const isObject = (value: unknown): value is InspectorRecord => typeof value === 'object' && value !== null;

/** Reads a dotted path; nothing when the way there ends early. */
export function getValueByPath(record: unknown, path: string): unknown {
  if (!path) return undefined;
  return path.split('.').reduce((value, segment) => (isObject(value) ? value[segment] : undefined), record);
}

/** The record with one value changed. Objects on the way are copied or made; lists are values and never entered. */
export function setValueByPath(record: InspectorRecord | undefined, path: string, value: unknown): InspectorRecord {
  if (!path) return record ?? {};
  const [segment = '', ...rest] = path.split('.');
  if (!rest.length) return { ...record, [segment]: value };
  const inner = record?.[segment];
  const copied = isObject(inner) && !Array.isArray(inner) ? inner : {};
  return { ...record, [segment]: setValueByPath(copied, rest.join('.'), value) };
}

/**
 * What an edit changed of the record that its panel was given. The panel's record also holds what its owner added for
 * display, and others may have edited the work since: owners store these fields and leave the rest alone.
 */
export function changedFields(given: InspectorRecord, edited: InspectorRecord): InspectorRecord {
  return Object.fromEntries(Object.entries(edited).filter(([key, value]) => !Object.is(value, given[key])));
}

/**
 * The same changes as they are to be stored: joined with what the latest record holds beside them. Controls hand back whole
 * records as they were drawn, and others may have edited their other fields since. Lists are values and never joined.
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
    // Functions and screen elements can't be cloned, only left out.
  }
  try {
    return JSON.parse(JSON.stringify(value)) as Value;
  } catch {
    return value;
  }
}
