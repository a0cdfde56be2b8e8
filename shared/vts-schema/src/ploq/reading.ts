/**
 * The rules for the zod schemas of all stored records:
 *
 * - `.default(value)` and `.prefault({})` apply only if a key is absent. `.prefault` runs its value through the schema,
 *   so a sub-record gets all its own defaults.
 * - Null and values of a wrong type are issues. Loading removes such keys with a warning, and then the default applies.
 *   So don't hide a bad value behind `.catch()`.
 * - `clampedNumber` moves a number into its range; `z.number()` keeps it as stored.
 */
import { z } from 'zod';

export interface ClampedNumberOptions {
  /** Round to a whole number after clamping. */
  int?: boolean;
}

/** The schema of a number that also accepts numeric text and moves a value outside the range to the nearest bound. */
export function clampedNumber(min: number, max = Number.POSITIVE_INFINITY, { int = false }: ClampedNumberOptions = {}) {
  const read = (value: unknown): number | undefined => {
    const number = typeof value === 'string' ? numberFromText(value) : value;
    if (typeof number !== 'number' || !Number.isFinite(number)) return undefined;
    const clamped = Math.min(Math.max(number, min), max);
    return int ? Math.round(clamped) : clamped;
  };
  // The range is metadata for schema readers (tool parameters), not a check: the value is already within it.
  const range = {
    ...(int && { type: 'integer' }),
    ...(Number.isFinite(min) && { minimum: min }),
    ...(Number.isFinite(max) && { maximum: max }),
  };
  return z.preprocess<number | undefined, z.ZodNumber, number | string>(read, z.number().meta(range));
}

/** Converts a text that is a number as a whole, unlike "12px" or an empty text. */
function numberFromText(text: string): number | undefined {
  const literal = text.trim();
  return literal === '' ? undefined : Number(literal);
}

export const VariableValueSchema = z.union([z.string(), z.number(), z.boolean()]);
export type VariableValue = z.infer<typeof VariableValueSchema>;

const PROTO = '__proto__';
const PROTO_STAND_IN = `\u0000${PROTO}`;

/** The schema of a map with free keys. Zod would drop "__proto__", so this key has another name while zod parses. */
export function freeMap<V extends z.ZodType>(values: V) {
  const record = z.record(z.string(), values).overwrite((map) => renameKey(map, PROTO_STAND_IN, PROTO));
  return z.preprocess<unknown, typeof record, Record<string, z.input<V>>>(
    (map) => renameKey(map, PROTO, PROTO_STAND_IN),
    record,
  );
}

function renameKey<T>(map: T, from: string, to: string): T {
  if (typeof map !== 'object' || map === null || !Object.hasOwn(map, from)) return map;
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key === from ? to : key, value])) as T;
}
