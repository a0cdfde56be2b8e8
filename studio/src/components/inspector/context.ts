/*
 * Builds the object through which an inspector panel reads and writes one record, and resolves
 * schema settings that may be plain values or functions of that object. A write leaves `data` as
 * it is: it makes a changed copy, remembers the edited top-level field and hands the copy to the
 * owner. Reads keep coming from `data`, so a new value shows once a context is created with the
 * updated record.
 */
import { getValueByPath, setValueByPath } from './paths.ts';
import { RecentWrites } from './recentWrites.ts';
import type { InspectorContext, PropertyControlSchema, SelectOptionItem } from './schema.ts';

export interface InspectorContextInput extends Omit<
  InspectorContext,
  'nodeId' | 'getValue' | 'setValue' | 'updateFields'
> {
  nodeId?: string;
  /** Called with the whole edited record, or with some of its fields. The owner merges them. */
  onUpdateNode: (fields: Record<string, unknown>) => void;
  /** Writes that `data` doesn't show yet. Pass the same object on each render. */
  recentWrites?: RecentWrites;
}

/** Pairs of fields that always have the same value: a scene's length has two names. */
const MIRRORS: Readonly<Record<string, string>> = { totalDuration: 'duration', duration: 'totalDuration' };
/**
 * `Object.hasOwn` keeps a path such as `constructor` from finding an inherited property. The whole
 * path must match, so a nested `look.duration` has no mirror.
 */
const mirrorOf = (path: string) => (Object.hasOwn(MIRRORS, path) ? MIRRORS[path] : undefined);

export function createInspectorContext({
  onUpdateNode,
  nodeId = 'custom',
  recentWrites = new RecentWrites(),
  ...surroundings
}: InspectorContextInput): InspectorContext {
  const { data } = surroundings;
  recentWrites.settle(nodeId, data);
  return {
    ...surroundings,
    nodeId,
    getValue: (path) => readValue(data, path),
    setValue: (path, value) => {
      const field = path.split('.', 1)[0] ?? '';
      const given = data[field];
      // With `size` {w: 60, h: 40}, writing `size.w` 500 and then `size.h` 41 before a redraw
      // gives {w: 500, h: 41}. Starting from `data` alone would bring back the width of 60.
      const next = setValueByPath({ ...data, [field]: recentWrites.latest(nodeId, field, given) }, path, value);
      // Notes the field as `data` shows it, not the remembered value, because `latest` and
      // `settle` compare it with `data` by identity.
      recentWrites.note(nodeId, field, given, next[field]);
      const mirror = mirrorOf(path);
      onUpdateNode(mirror ? { ...next, [mirror]: value } : next);
    },
    updateFields: onUpdateNode,
  };
}

function readValue(data: Record<string, unknown>, path: string): unknown {
  const value = getValueByPath(data, path);
  const mirror = mirrorOf(path);
  // Only undefined falls back to the other name; null and 0 count as values.
  return value === undefined && mirror ? data[mirror] : value;
}

export function resolvePropertyHelp(
  { help }: PropertyControlSchema,
  value: unknown,
  context: InspectorContext,
): string | undefined {
  return typeof help === 'function' ? help(value, context) : help;
}

export function resolveOptions({ options }: PropertyControlSchema, context: InspectorContext): SelectOptionItem[] {
  return (typeof options === 'function' ? options(context) : options) ?? [];
}

export function isDisabled(
  { disabled }: { disabled?: boolean | ((context: InspectorContext) => boolean) },
  context: InspectorContext,
): boolean {
  return typeof disabled === 'function' ? disabled(context) : disabled === true;
}
