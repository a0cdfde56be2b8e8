/** Shortens stored records to what differs from a new one. */
import { z } from 'zod';
import { isPlainObject } from '#schema';

const defaults = new WeakMap<z.core.$ZodType, string>();

/** Gives a field's default as JSON; undefined when it has none. */
function defaultOf(schema: z.core.$ZodType): string | undefined {
  if (!(schema instanceof z.ZodDefault || schema instanceof z.ZodPrefault)) return undefined;
  const known = defaults.get(schema) ?? JSON.stringify(schema.parse(undefined));
  defaults.set(schema, known);
  return known;
}

function bare(schema: z.core.$ZodType): z.core.$ZodType {
  const isWrapped =
    schema instanceof z.ZodDefault || schema instanceof z.ZodPrefault || schema instanceof z.ZodOptional;
  return isWrapped ? bare(schema.unwrap()) : schema;
}

/** Leaves out fields that have their default. Optional records stay whole. */
export function withoutDefaults<Value>(schema: z.core.$ZodType, value: Value): Value {
  const inner = bare(schema);
  if (inner instanceof z.ZodArray && Array.isArray(value)) {
    return value.map((item) => withoutDefaults(inner.element, item)) as Value;
  }
  if (!(inner instanceof z.ZodObject) || !isPlainObject(value)) return value;
  const shape: Record<string, z.core.$ZodType | undefined> = inner.shape;
  const kept = Object.entries(value).flatMap(([name, member]) => {
    const field = shape[name];
    if (!field || field instanceof z.ZodOptional) return [[name, member]];
    return JSON.stringify(member) === defaultOf(field) ? [] : [[name, withoutDefaults(field, member)]];
  });
  return Object.fromEntries(kept) as Value;
}
