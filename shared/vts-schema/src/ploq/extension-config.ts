/** What a runtime extension declares beside its code: settings of its views, and results for branch conditions. */
import { z } from 'zod';
import { inChinese, isPlainObject } from '../normalizers/schemaSalvage.ts';
import { normalizeInteractionExits } from '../stage-branches.ts';
import {
  CONFIG_FIELD_TYPES,
  CONFIG_TABLE_COLUMN_TYPES,
  CONFIG_VALUE_INVALID,
  type ConfigField,
  type ConfigFieldType,
  type ConfigOptionChoice,
  type ConfigSchema,
  type ConfigSelectOption,
  type ConfigTableColumn,
  isVec2,
  validateConfigValue,
} from './extension-config-values.ts';
import { VariableValueSchema } from './reading.ts';
import type { StageLocalVariable } from './stage-behaviour.ts';

/**
 * A declaration before its members are checked; every member has to be tested before use.
 */
type RawField = Record<string, unknown>;

/**
 * Ends the reading at the first mistake. The prefix differs from that of value errors, so the two
 * can be told apart by message.
 */
function refuse(problem: string): never {
  throw new Error(`CONFIG_SCHEMA_INVALID: ${problem}`);
}

/** Checks a schema and copies its declarations. Members that this version doesn't know are left out. */
export function validateConfigSchema(value: unknown): ConfigSchema {
  if (!isPlainObject(value)) refuse('configSchema 必须是对象映射（字段名 → 字段声明）');
  return mapEntries(value, (name, declaration) => {
    // Trimming serves only this test. A name that passes is kept as written, with any spaces
    // around it.
    if (!name.trim()) refuse('configSchema 的字段名不能为空');
    return validateConfigFieldSchema(name, declaration);
  });
}

/** Schemas by view id. If an extension has this map, views missing from it have no configuration. */
export type ViewConfigSchemas = Record<string, ConfigSchema>;

/**
 * Errors inside a view's schema start at configSchema["field"] and don't name the view.
 */
export function validateViewConfigSchemas(value: unknown): ViewConfigSchemas {
  if (!isPlainObject(value)) refuse('viewConfigSchemas 必须是对象映射（视图 id → ConfigSchema）');
  return mapEntries(value, (viewId, schema) => {
    if (!viewId.trim()) refuse('viewConfigSchemas 的视图 id 不能为空');
    return validateConfigSchema(schema);
  });
}

/**
 * An error from `read` passes straight through, so the first bad entry ends the whole map. The
 * result is a new object, and Object.fromEntries defines even a key such as "__proto__" as an
 * ordinary member.
 */
function mapEntries<T>(map: Record<string, unknown>, read: (key: string, value: unknown) => T): Record<string, T> {
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key, read(key, value)]));
}

function validateConfigFieldSchema(name: string, value: unknown): ConfigField {
  const path = `configSchema[${JSON.stringify(name)}]`;
  if (!isPlainObject(value)) refuse(`${path} 必须是字段声明对象`);
  const field = readField(value, path);
  // buildField removes undefined members, so `default` is present only if the declaration gave
  // one. The check runs on the finished field because it needs the limits, options or columns that
  // readField has verified.
  if ('default' in field) validateDefault(field, path);
  return field;
}

/**
 * Each case reads the members of its kind, and buildField then adds the label and description.
 * Only members named here are copied, which is how unknown ones disappear.
 */
function readField(raw: RawField, path: string): ConfigField {
  // The cast only helps the compiler narrow the switch. At run time the type can be anything, and
  // the default case refuses what isn't known.
  const type = raw.type as ConfigFieldType;
  switch (type) {
    case 'number': {
      const min = readOptionalNumber(raw, 'min', path);
      const max = readOptionalNumber(raw, 'max', path);
      // Equal limits are allowed and leave a single valid value.
      if (min !== undefined && max !== undefined && min > max) refuse(`${path} min ${min} 大于 max ${max}`);
      const step = readOptionalNumber(raw, 'step', path);
      // Here the default only has to be a finite number. Whether it lies within the limits is
      // tested afterwards by validateDefault, so max 10 with default 12 fails there.
      return buildField(raw, path, { type, min, max, step, default: readOptionalNumber(raw, 'default', path) });
    }
    case 'string': {
      const placeholder = readOptionalString(raw, 'placeholder', path);
      return buildField(raw, path, { type, placeholder, default: readOptionalString(raw, 'default', path) });
    }
    case 'boolean':
      return buildField(raw, path, { type, default: readOptionalFlag(raw.default, `${path}.default`) });
    case 'color':
      return buildField(raw, path, { type, default: readOptionalString(raw, 'default', path) });
    case 'select': {
      const options = validateSelectOptions(raw.options, `${path}.options`);
      return buildField(raw, path, { type, options, default: readOptionalString(raw, 'default', path) });
    }
    case 'vec2': {
      const point = raw.default;
      if (point !== undefined && !isVec2(point)) refuse(`${path}.default 必须是 {x: 数字, y: 数字}`);
      // Copying the two coordinates turns { x: 1, y: 2, z: 3 } into { x: 1, y: 2 }. An absent
      // default stays undefined and is dropped by buildField.
      return buildField(raw, path, { type, default: point && { x: point.x, y: point.y } });
    }
    case 'table': {
      const columns = validateTableColumns(raw.columns, `${path}.columns`);
      // Only the array itself is tested here; validateDefault checks its rows and cells against
      // the columns. The array is passed on, not copied.
      if (raw.default !== undefined && !Array.isArray(raw.default)) refuse(`${path}.default 必须是行数组`);
      return buildField(raw, path, { type, columns, default: raw.default });
    }
    case 'asset': {
      const accept = readOptionalString(raw, 'accept', path);
      // The comparisons are spelled out so that TypeScript narrows the string to the three
      // literals.
      if (accept !== undefined && accept !== 'image' && accept !== 'audio' && accept !== 'video') {
        refuse(`${path}.accept 只能是 image/audio/video`);
      }
      return buildField(raw, path, { type, accept, default: readOptionalString(raw, 'default', path) });
    }
    case 'host':
      return buildField(raw, path, { type, host: readHost(raw.host, `${path}.host`) });
    default:
      return refuse(`${path} 未知类型 ${JSON.stringify(raw.type)}；支持 ${CONFIG_FIELD_TYPES.join('/')}`);
  }
}

/**
 * The conditional type applies Omit to each member of the union separately. Omit on the union as a
 * whole would keep only the members that all kinds share.
 */
type Own<Field> = Field extends ConfigField ? Omit<Field, 'label' | 'description'> : never;

function buildField(raw: RawField, path: string, { type, ...members }: Own<ConfigField>): ConfigField {
  const label = readLabel(raw, path);
  const description = readOptionalString(raw, 'description', path);
  const declaration = { type, label, description, ...members };
  // Only undefined is filtered out, so a default of 0, false or '' survives. The `'default' in
  // field` test in validateConfigFieldSchema depends on this.
  return Object.fromEntries(Object.entries(declaration).filter(([, member]) => member !== undefined)) as ConfigField;
}

function readHost(value: unknown, path: string): Extract<ConfigField, { type: 'host' }>['host'] {
  if (!isPlainObject(value)) refuse(`${path} 必须是对象（{ id, props?, persist? }）`);
  const { id, props } = value;
  if (typeof id !== 'string' || !id.trim()) refuse(`${path}.id 必须是非空字符串（宿主组件白名单 id）`);
  if (props !== undefined && !isPlainObject(props)) refuse(`${path}.props 必须是 JSON 对象`);
  const persist = readOptionalFlag(value.persist, `${path}.persist`);
  // `persist` is compared with undefined because false is the value that matters: a plain truth
  // test would lose it, and persistedConfigSchema would then keep the field.
  return { id, ...(props && { props }), ...(persist !== undefined && { persist }) };
}

function validateSelectOptions(value: unknown, path: string): ConfigSelectOption[] {
  if (!Array.isArray(value) || value.length === 0) refuse(`${path} 必须是非空数组（select 至少一个选项）`);
  const seen = new Set<string>();
  return value.map((option: unknown, index) => {
    const at = `${path}[${index}]`;
    if (!isPlainObject(option)) refuse(`${at} 必须是对象`);
    if (typeof option.value !== 'string' || option.value === '') refuse(`${at}.value 必须是非空字符串`);
    // Duplicates are compared exactly, so "a" and "A" are two options. The message names the list
    // and the repeated value, not the index.
    if (seen.has(option.value)) refuse(`${path} 值重复：${option.value}`);
    seen.add(option.value);
    return { value: option.value, label: readLabel(option, at) };
  });
}

function validateTableColumns(value: unknown, path: string): ConfigTableColumn[] {
  if (!Array.isArray(value) || value.length === 0) refuse(`${path} 必须是非空数组（table 至少一列）`);
  const seen = new Set<string>();
  return value.map((column: unknown, index) => {
    const at = `${path}[${index}]`;
    if (!isPlainObject(column)) refuse(`${at} 必须是对象`);
    const { key } = column;
    if (typeof key !== 'string' || !key.trim()) refuse(`${at} 缺少 key（列字段名）`);
    // Keys must be unique because validateRows takes the first column with a matching key; a
    // second one would never be used.
    if (seen.has(key)) refuse(`${path} 列 key 重复：${key}`);
    seen.add(key);
    // Searching the list, rather than testing membership, yields a value with the literal type. A
    // type that isn't a string matches nothing.
    const type = CONFIG_TABLE_COLUMN_TYPES.find((known) => known === column.type);
    if (!type) {
      refuse(`${at}.type 未知列类型 ${JSON.stringify(column.type)}；支持 ${CONFIG_TABLE_COLUMN_TYPES.join('/')}`);
    }
    return { key, label: readLabel(column, at), type };
  });
}

function validateDefault(field: Extract<ConfigField, { default?: unknown }>, path: string): void {
  try {
    // No exits are passed, so an "option" cell in a default table only has to be a non-empty
    // string.
    validateConfigValue(field, field.default, `${path}.default`);
  } catch (error) {
    // Replaces the prefix of the value error by that of a schema error. "CONFIG_VALUE_INVALID:
    // P.default 大于上限 10" becomes "CONFIG_SCHEMA_INVALID: P.default 不合法：P.default 大于上限 10", where P
    // is the field's path. The cut relies on validateConfigValue starting its messages with that
    // prefix.
    refuse(`${path}.default 不合法：${(error as Error).message.slice(CONFIG_VALUE_INVALID.length)}`);
  }
}

function readLabel(raw: RawField, path: string): string {
  if (typeof raw.label !== 'string' || !raw.label.trim()) refuse(`${path} 缺少 label（字段显示名，必填非空字符串）`);
  return raw.label;
}

function readOptionalString(raw: RawField, member: string, path: string): string | undefined {
  const value = raw[member];
  // A missing member and an undefined one are the same, but null is refused. An empty string is
  // kept.
  if (value !== undefined && typeof value !== 'string') refuse(`${path}.${member} 必须是字符串`);
  return value;
}

function readOptionalNumber(raw: RawField, member: string, path: string): number | undefined {
  const value = raw[member];
  if (value !== undefined && !Number.isFinite(value)) refuse(`${path}.${member} 必须是有限数字`);
  // Number.isFinite doesn't narrow an unknown value, hence the cast.
  return value as number | undefined;
}

function readOptionalFlag(value: unknown, path: string): boolean | undefined {
  if (value !== undefined && typeof value !== 'boolean') refuse(`${path} 必须是布尔值`);
  return value;
}

/** Returns the schema without the fields that exist only in the inspector. */
export function persistedConfigSchema(schema: ConfigSchema): ConfigSchema {
  // A host field that says nothing about `persist` stays, since only an explicit false removes it.
  // The remaining declarations are shared with the input schema.
  return Object.fromEntries(
    Object.entries(schema).filter(([, field]) => field.type !== 'host' || field.host.persist !== false),
  );
}

export function configOptionChoices(
  interaction: Parameters<typeof normalizeInteractionExits>[0],
): ConfigOptionChoice[] {
  // The exit's id becomes the value that "option" cells must store, and its name only explains
  // that id in error messages.
  return normalizeInteractionExits(interaction).map(({ id, name }) => ({ value: id, label: name }));
}

const INTERACTION_RESULT_VARIABLE_TYPES = ['number', 'boolean', 'string'] as const;

const InteractionResultValueSchema = VariableValueSchema;

/** A value that an interaction view reports when it finishes. */
const InteractionResultVariableSchema = z
  .object({
    name: z.string().min(1),
    label: z.string().min(1),
    type: z.enum(INTERACTION_RESULT_VARIABLE_TYPES).default('number'),
    defaultValue: InteractionResultValueSchema,
    description: z.string().default(''),
  })
  .superRefine(({ name, type, defaultValue }, context) => {
    const report = (message: string) => context.addIssue({ code: 'custom', path: ['defaultValue'], message });
    // Defaults are already applied at this point, so a variable without a type is compared as a
    // number. The two checks are independent, and '0' under type number triggers both.
    if (typeof defaultValue !== type) {
      report(`RESULT_VARIABLE_DEFAULT_MISMATCH: ${name} 声明为 ${type}，defaultValue 必须是 ${type}`);
    }
    if (type === 'number' && !Number.isFinite(defaultValue)) {
      report(`RESULT_VARIABLE_DEFAULT_INVALID: ${name} 的 defaultValue 必须是有限数字`);
    }
  });
/**
 * This is the type after parsing, so `type` and `description` are always present even where the
 * declaration omits them.
 */
export type InteractionResultVariable = z.infer<typeof InteractionResultVariableSchema>;

/** The variables that interaction views report, by view id. */
export type ViewResultVariables = Record<string, InteractionResultVariable[]>;

export function validateViewResultVariables(value: unknown): ViewResultVariables {
  // TypeScript narrows after a bare call only if the called name has an explicit type annotation.
  // This constant has none, so its calls are written as `return refuseResult(...)`.
  const refuseResult = (problem: string): never => {
    throw new Error(`RESULT_VARIABLES_INVALID: ${problem}`);
  };
  if (!isPlainObject(value)) return refuseResult('viewResultVariables 必须是对象映射（视图 id → 结果变量数组）');
  return mapEntries(value, (viewId, entries) => {
    const path = `viewResultVariables[${JSON.stringify(viewId)}]`;
    if (!viewId.trim()) return refuseResult('视图 id 不能为空');
    if (!Array.isArray(entries)) return refuseResult(`${path} 必须是数组`);
    // The set is made anew for each view, so two views may report results of the same name.
    const names = new Set<string>();
    return entries.map((entry, index) => {
      const reading = InteractionResultVariableSchema.safeParse(entry, inChinese);
      if (!reading.success) {
        // All issues of one entry are joined into a single message, but the first bad entry still
        // ends the reading. An issue without a path concerns the entry as a whole and is given
        // without a prefix.
        const issues = reading.error.issues.map((issue) =>
          issue.path.length > 0 ? `${issue.path.join('.')}: ${issue.message}` : issue.message,
        );
        return refuseResult(`${path}[${index}] ${issues.join('；')}`);
      }
      const { name } = reading.data;
      if (names.has(name)) return refuseResult(`视图 ${viewId} 的结果变量名重复：${name}`);
      names.add(name);
      return reading.data;
    });
  });
}

/** Makes the stage's local variable for a result, so that conditions can test the result. */
export function toStageResultVariable({
  name,
  label,
  type,
  defaultValue,
  description,
  extensionId,
  viewId,
}: InteractionResultVariable & { extensionId: string; viewId: string }): StageLocalVariable {
  return { name, label, type, defaultValue, description, source: 'extension', extensionId, viewId };
}

/**
 * prefault supplies {} as input, so a missing schema passes through the validator and ends up
 * empty. readWith can be called above its definition because function declarations are hoisted.
 */
export const ConfigSchemaZ = readWith(validateConfigSchema).prefault({});
/**
 * A missing map stays undefined instead of becoming {}, which keeps "no map" distinct from a map
 * that lists no views.
 */
export const ViewConfigSchemasZ = readWith(validateViewConfigSchemas).optional();
export const ViewResultVariablesZ = readWith(validateViewResultVariables).optional();

/** Makes a schema from a function that parses a value. An error that the function throws becomes a schema issue. */
function readWith<T>(read: (value: unknown) => Record<string, T>) {
  return z.unknown().transform((value, context): Record<string, T> => {
    try {
      return read(value);
    } catch (error) {
      // Continue, so that the record's other issues are reported too.
      context.addIssue({ code: 'custom', message: (error as Error).message, continue: true });
      // An empty map lets later checks of the record run on a value of the right shape. The issue
      // added above still makes the parse as a whole fail.
      return {};
    }
  });
}
