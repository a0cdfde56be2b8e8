/**
 * Reads the settings that a view declares. The manifest may be unchecked, so unusable parts are left out and the rest
 * is kept.
 */
import { z } from 'zod';
import { CONFIG_TABLE_COLUMN_TYPES, type ConfigField } from '#schema';

export type ExtensionConfigField = ConfigField & { key: string };

/**
 * Trims before it measures, so a text of spaces alone counts as missing.
 */
const requiredText = z.string().trim().min(1);
/**
 * Reads a missing or unfit value as undefined, so one bad optional member doesn't cost the whole
 * field.
 */
const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);
const text = lenient(requiredText);
const number = lenient(z.number());
const flag = lenient(z.boolean());
const map = z.record(z.string(), z.unknown());

/** A list without the entries that don't fit the schema. */
const usable = <Schema extends z.ZodType>(item: Schema) =>
  z.array(z.unknown()).transform((entries) =>
    entries.flatMap((entry): z.output<Schema>[] => {
      // Each entry is parsed on its own; a failure drops that entry and leaves its neighbours in
      // order.
      const reading = item.safeParse(entry);
      return reading.success ? [reading.data] : [];
    }),
  );

/**
 * The value doubles as the label where none is usable: `{ value: 'a' }` is shown as `a`.
 */
const option = z
  .object({ value: requiredText, label: text })
  .transform(({ value, label = value }) => ({ value, label }));

/**
 * Unlike the label, the type has no fallback, so a column of unknown type is dropped.
 */
const column = z
  .object({ key: requiredText, label: text, type: requiredText.pipe(z.enum(CONFIG_TABLE_COLUMN_TYPES)) })
  .transform(({ key, label = key, type }) => ({ key, label, type }));

const typeOf = <Type extends string>(type: Type) => requiredText.pipe(z.literal(type));
const shared = { label: text, description: text };

/**
 * The `type` literals differ, so at most one member fits. A select without usable options, a table
 * without usable columns and a host without an id fit none, and the field is dropped.
 */
const field = z.union([
  z.object({ type: typeOf('number'), ...shared, default: number, min: number, max: number, step: number }),
  z.object({ type: typeOf('string'), ...shared, default: text, placeholder: text }),
  z.object({ type: typeOf('boolean'), ...shared, default: flag }),
  z.object({ type: typeOf('color'), ...shared, default: text }),
  z.object({
    type: typeOf('select'),
    ...shared,
    options: usable(option).refine((options) => options.length > 0),
    default: text,
  }),
  z.object({ type: typeOf('vec2'), ...shared, default: lenient(z.object({ x: z.number(), y: z.number() })) }),
  z.object({
    type: typeOf('table'),
    ...shared,
    columns: usable(column).refine((columns) => columns.length > 0),
    default: lenient(usable(map)),
  }),
  z.object({
    type: typeOf('asset'),
    ...shared,
    default: text,
    accept: lenient(requiredText.pipe(z.enum(['image', 'audio', 'video']))),
  }),
  z.object({
    type: typeOf('host'),
    ...shared,
    host: z.object({ id: requiredText, props: lenient(map), persist: flag }),
  }),
]);

function normalizeField(key: string, raw: unknown): ExtensionConfigField | undefined {
  const reading = field.safeParse(raw);
  if (!reading.success) return undefined;
  // Undefined members have to go before the spread below, or an unusable label would overwrite the
  // key that stands in for it.
  const members = Object.entries(reading.data).filter(([, member]) => member !== undefined);
  return { label: key, ...Object.fromEntries(members), key } as ExtensionConfigField;
}

/** Takes a map from key to declaration, or a list of declarations. */
export function normalizeConfigFields(raw: unknown): ExtensionConfigField[] {
  // A list entry without a usable key is named by its position: the third becomes `field3`,
  // whether or not those before it are usable.
  const declarations: [string, unknown][] = Array.isArray(raw)
    ? raw.map((entry: unknown, index) => [
        z.object({ key: requiredText }).safeParse(entry).data?.key ?? `field${index + 1}`,
        entry,
      ])
    : Object.entries(map.safeParse(raw).data ?? {});
  return declarations.flatMap(([key, declaration]) => normalizeField(key, declaration) ?? []);
}

export function defaultConfigFromSchema(fields: readonly ExtensionConfigField[]): Record<string, unknown> {
  // Fields without a default get no entry, while `false` and 0 are kept. Cloning keeps later
  // changes to a config's points or table rows out of the declaration.
  return Object.fromEntries(
    fields.flatMap((declared) =>
      'default' in declared && declared.default !== undefined
        ? [[declared.key, structuredClone<unknown>(declared.default)]]
        : [],
    ),
  );
}
