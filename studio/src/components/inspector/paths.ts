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
