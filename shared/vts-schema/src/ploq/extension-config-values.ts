/** The kinds of settings that an extension's views can declare, and the checks of their values. */
import { isPlainObject } from '../normalizers/schemaSalvage.ts';

/** #rgb, #rgba, #rrggbb or #rrggbbaa. */
const COLOR_RE = /^#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i;

/**
 * ConfigFieldType is derived from this list, and the error for an unknown type prints it in this
 * order. A new kind also needs a member in ConfigField and a case in both readField and
 * validateConfigValue; without a case in the latter, its values would pass unchecked.
 */
export const CONFIG_FIELD_TYPES = [
  'number',
  'string',
  'boolean',
  'color',
  'select',
  'vec2',
  'table',
  'asset',
  'host',
] as const;
export type ConfigFieldType = (typeof CONFIG_FIELD_TYPES)[number];

/** An "option" column names an exit of the interaction node. */
export const CONFIG_TABLE_COLUMN_TYPES = ['number', 'string', 'boolean', 'option'] as const;
export type ConfigTableColumnType = (typeof CONFIG_TABLE_COLUMN_TYPES)[number];

export interface ConfigSelectOption {
  value: string;
  label: string;
}

export interface ConfigTableColumn {
  key: string;
  label: string;
  type: ConfigTableColumnType;
}

export interface ConfigVec2 {
  x: number;
  y: number;
}

/**
 * Intersecting with a literal `type` makes ConfigField a discriminated union, so that a switch on
 * `field.type` gives access to the members of that kind.
 */
type ConfigFieldOf<Type extends ConfigFieldType, Members> = {
  type: Type;
  label: string;
  description?: string;
} & Members;

export type ConfigField =
  | ConfigFieldOf<'number', { min?: number; max?: number; step?: number; default?: number }>
  | ConfigFieldOf<'string', { placeholder?: string; default?: string }>
  | ConfigFieldOf<'boolean', { default?: boolean }>
  | ConfigFieldOf<'color', { default?: string }>
  | ConfigFieldOf<'select', { options: ConfigSelectOption[]; default?: string }>
  | ConfigFieldOf<'vec2', { default?: ConfigVec2 }>
  | ConfigFieldOf<'table', { columns: ConfigTableColumn[]; default?: Record<string, unknown>[] }>
  | ConfigFieldOf<'asset', { accept?: 'image' | 'audio' | 'video'; default?: string }>
  /** Edited by one of the studio's own controls. `persist: false` marks a control without a value to store. */
  | ConfigFieldOf<'host', { host: { id: string; props?: Record<string, unknown>; persist?: boolean } }>;

/** Declarations by field name. An empty schema accepts any configuration. */
export type ConfigSchema = Record<string, ConfigField>;

/** An exit of the interaction node that a view is mounted on. */
export interface ConfigOptionChoice {
  value: string;
  label: string;
}

/**
 * The colon and the space belong to the prefix: validateDefault cuts exactly this length off a
 * message before it wraps the rest.
 */
export const CONFIG_VALUE_INVALID = 'CONFIG_VALUE_INVALID: ';

/**
 * The `never` result lets TypeScript narrow a value after a failed check, so callers need no
 * `return` or `else`.
 */
function refuse(problem: string): never {
  throw new Error(CONFIG_VALUE_INVALID + problem);
}

/** Checks a binding's configuration. Fields may be missing, and defaults are not filled in. */
export function validateRuntimeConfig<Config extends Record<string, unknown>>(
  schema: ConfigSchema,
  config: Config,
  context: { optionChoices?: readonly ConfigOptionChoice[] } = {},
): Config {
  if (!isPlainObject(config)) refuse('config 必须是对象映射');
  const declared = Object.keys(schema);
  // With nothing declared, the field names can't be checked, so { anything: 1 } is returned as it
  // is.
  if (declared.length === 0) return config;
  for (const name of Object.keys(config)) {
    // An own-property test is needed here: with `in`, a config key such as "toString" would be
    // found on Object.prototype and count as declared.
    if (!Object.hasOwn(schema, name)) {
      refuse(`config[${JSON.stringify(name)}] 不是 configSchema 声明的字段（已声明：${declared.join(', ')}）`);
    }
  }
  for (const [name, field] of Object.entries(schema)) {
    // A field set to undefined counts as missing. The own-property test keeps a declared field
    // called "toString" from reading the inherited function when the config lacks it.
    if (Object.hasOwn(config, name) && config[name] !== undefined) {
      validateConfigValue(field, config[name], `config[${JSON.stringify(name)}]`, context.optionChoices);
    }
  }
  // The caller gets the same object back, not a copy.
  return config;
}

/**
 * Throws at the first problem, with `path` at the start of the message. It serves both bindings
 * and the defaults of a declaration; `choices` matters only for tables with an "option" column.
 */
export function validateConfigValue(
  field: ConfigField,
  value: unknown,
  path: string,
  choices?: readonly ConfigOptionChoice[],
): void {
  switch (field.type) {
    case 'number':
      // This must come before the limits, because NaN compares as false with both and would slip
      // through. The limits themselves are allowed values: with min 0, 0 passes and -1 is refused.
      requireNumber(value, path);
      if (field.min !== undefined && value < field.min) refuse(`${path} 小于下限 ${field.min}`);
      if (field.max !== undefined && value > field.max) refuse(`${path} 大于上限 ${field.max}`);
      return;
    case 'string':
    case 'asset':
      return requireText(value, path);
    case 'boolean':
      return requireFlag(value, path);
    case 'color':
      if (typeof value !== 'string' || !COLOR_RE.test(value)) {
        refuse(`${path} 必须是十六进制颜色（#rgb / #rgba / #rrggbb / #rrggbbaa）`);
      }
      return;
    case 'select': {
      const values = field.options.map((option) => option.value);
      // Strict comparison, so the number 1 doesn't match an option whose value is "1".
      if (!values.some((known) => known === value)) refuse(`${path} 必须是选项之一 [${values.join(', ')}]`);
      return;
    }
    case 'vec2':
      if (!isVec2(value)) refuse(`${path} 必须是 {x: 数字, y: 数字}`);
      return;
    case 'table':
      return validateRows(field.columns, value, path, choices);
    case 'host':
      // The test looks at the type of the value itself. null passes, since its typeof is "object".
      if (['undefined', 'function', 'symbol', 'bigint'].includes(typeof value)) {
        refuse(`${path} 必须是可序列化的 JSON 值（宿主组件产出）`);
      }
      return;
  }
}

function validateRows(
  columns: readonly ConfigTableColumn[],
  rows: unknown,
  path: string,
  choices?: readonly ConfigOptionChoice[],
): void {
  if (!Array.isArray(rows)) refuse(`${path} 必须是行数组`);
  rows.forEach((row: unknown, index) => {
    const rowPath = `${path}[${index}]`;
    if (!isPlainObject(row)) refuse(`${rowPath} 必须是行对象`);
    // The loop follows the row's own keys, not the columns, so an absent cell is fine and {} is a
    // valid row. Unlike a top-level field, a cell that is present but undefined is refused by its
    // column's check.
    for (const [key, cell] of Object.entries(row)) {
      const column = columns.find((known) => known.key === key);
      if (!column) {
        refuse(`${rowPath}.${key} 不是已声明的列（已声明：${columns.map((known) => known.key).join(', ')}）`);
      }
      validateCell(column, cell, `${rowPath}.${key}`, choices);
    }
  });
}

function validateCell(
  column: ConfigTableColumn,
  value: unknown,
  path: string,
  choices?: readonly ConfigOptionChoice[],
): void {
  switch (column.type) {
    case 'number':
      return requireNumber(value, path);
    case 'string':
      return requireText(value, path);
    case 'boolean':
      return requireFlag(value, path);
    case 'option':
      return validateOptionValue(value, path, choices);
  }
}

/** Checks the id of an exit. Positions are refused, since they mean another exit once the author reorders the exits. */
function validateOptionValue(value: unknown, path: string, choices: readonly ConfigOptionChoice[] = []): void {
  if (typeof value !== 'string' || value === '') refuse(`${path} 必须是非空字符串（存储出口 id；绝不允许填序号/下标）`);
  // Without known exits, membership can't be judged, and any non-empty string is accepted. This is
  // the case for defaults, which are checked before a view is mounted on a node.
  if (choices.length > 0 && !choices.some((choice) => choice.value === value)) {
    const known = choices.map((choice) => `${choice.value}(${choice.label})`).join(', ');
    refuse(`${path} 出口 ${JSON.stringify(value)} 不属于该交互节点的真实出口 [${known}]`);
  }
}

function requireNumber(value: unknown, path: string): asserts value is number {
  // Number.isFinite doesn't convert its argument, so "5" is refused along with NaN and the
  // infinities.
  if (!Number.isFinite(value)) refuse(`${path} 必须是有限数字`);
}

function requireText(value: unknown, path: string): void {
  if (typeof value !== 'string') refuse(`${path} 必须是字符串`);
}

function requireFlag(value: unknown, path: string): void {
  if (typeof value !== 'boolean') refuse(`${path} 必须是布尔值`);
}

/**
 * Further members such as `z` don't matter here; readField copies only `x` and `y` out of a
 * default.
 */
export function isVec2(value: unknown): value is ConfigVec2 {
  return isPlainObject(value) && Number.isFinite(value.x) && Number.isFinite(value.y);
}
