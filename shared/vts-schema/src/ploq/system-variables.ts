/** The variables that the host owns and fills, and the "global:" and "local:" prefixes of variable names on stages. */
import type { VariableValue } from './reading.ts';

export type SystemVariableContext = 'loading' | 'stage';
export type SystemVariableGroup = 'boot' | 'countdown';
export type SystemMediaKind = 'video' | 'image';

/**
 * The lookups below hand out the registry's own entries, not copies. `register` therefore freezes
 * them at run time too.
 */
export interface SystemVariable {
  readonly name: string;
  readonly type: 'number' | 'string' | 'boolean';
  readonly label: string;
  readonly defaultValue: VariableValue;
  readonly purpose: 'progress' | 'message' | 'visibility' | 'busy' | 'error' | 'button' | 'media' | 'countdown';
  readonly mediaKind?: SystemMediaKind;
  readonly group: SystemVariableGroup;
  readonly contexts: readonly SystemVariableContext[];
  readonly readOnly: true;
  readonly scope: 'global';
}

/**
 * What a table row states itself. `register` adds the rest, so a row can't contradict its group or
 * its type.
 */
type Row = Pick<SystemVariable, 'name' | 'label' | 'defaultValue' | 'purpose' | 'mediaKind'>;

/**
 * Builds the frozen entries of one group. `type` comes from `typeof defaultValue`: 0 gives
 * "number", an empty string gives "string". A null or an array would give "object", which the cast
 * would hide from the type checker.
 */
const register = (group: SystemVariableGroup, contexts: SystemVariableContext[], rows: Row[]): SystemVariable[] =>
  rows.map(({ name, label, defaultValue, purpose, mediaKind }) =>
    Object.freeze({
      name,
      type: typeof defaultValue as SystemVariable['type'],
      label,
      defaultValue,
      purpose,
      ...(mediaKind && { mediaKind }),
      group,
      contexts: Object.freeze([...contexts]),
      readOnly: true,
      scope: 'global',
    }),
  );

/**
 * An entry here reserves its bare name: `isStageVariableReadOnly` then reports it as read-only
 * under both prefixes. Names must be unique across groups, as `registryByName` keeps just the last
 * entry of a name.
 */
const SYSTEM_VARIABLE_REGISTRY: readonly SystemVariable[] = Object.freeze([
  ...register(
    'boot',
    ['loading'],
    [
      { name: '__boot_progress', label: '加载进度', defaultValue: 0, purpose: 'progress' },
      { name: '__boot_message', label: '加载消息', defaultValue: '', purpose: 'message' },
      { name: '__boot_show_permission', label: '显示授权按钮', defaultValue: false, purpose: 'visibility' },
      { name: '__boot_permission_busy', label: '授权处理中', defaultValue: false, purpose: 'busy' },
      { name: '__boot_start_busy', label: '起播处理中', defaultValue: false, purpose: 'busy' },
      { name: '__boot_show_start', label: '显示开始按钮', defaultValue: false, purpose: 'visibility' },
      { name: '__boot_show_progress', label: '显示进度条', defaultValue: true, purpose: 'visibility' },
      { name: '__boot_error', label: '加载错误', defaultValue: '', purpose: 'error' },
      { name: '__boot_show_retry', label: '显示重试按钮', defaultValue: false, purpose: 'visibility' },
      { name: '__boot_button_text', label: '开始按钮文本', defaultValue: '开始', purpose: 'button' },
      { name: '__boot_video_url', label: '启动视频 URL', defaultValue: '', purpose: 'media', mediaKind: 'video' },
      { name: '__boot_cover_url', label: '作品封面 URL', defaultValue: '', purpose: 'media', mediaKind: 'image' },
    ],
  ),
  ...register(
    'countdown',
    ['loading', 'stage'],
    [
      { name: '__countdown_remaining', label: '倒计时剩余秒数', defaultValue: 0, purpose: 'countdown' },
      { name: '__countdown_total', label: '倒计时总秒数', defaultValue: 0, purpose: 'countdown' },
    ],
  ),
]);

export const BOOT_VARIABLES: readonly SystemVariable[] = Object.freeze(
  SYSTEM_VARIABLE_REGISTRY.filter((variable) => variable.group === 'boot'),
);
export const SYSTEM_READ_ONLY_VARIABLES: readonly string[] = Object.freeze(
  SYSTEM_VARIABLE_REGISTRY.map((variable) => variable.name),
);

const registryByName = new Map(SYSTEM_VARIABLE_REGISTRY.map((variable) => [variable.name, variable]));

export type StageVariableScope = 'global' | 'local';

/** Splits "local:score" into its scope and bare name; a name without such a prefix is bare and has no scope. */
export function stageVariableScope(name: string): { name: string; scope?: StageVariableScope } {
  // `.` doesn't match a line break, so "local:a\nb" fails the pattern, and the empty array leaves
  // `bareName` undefined. "global:local:x" gives the scope "global" and the name "local:x".
  const [, scope, bareName] = /^(global|local):(.*)$/.exec(name) ?? [];
  // Compares with undefined because "global:" matches with an empty bare name and must keep its
  // scope.
  return bareName === undefined ? { name } : { name: bareName, scope: scope as StageVariableScope };
}

/**
 * Ignores the scope, so "local:__boot_progress" finds the host's entry too. A caller for whom the
 * scope matters has to check it itself.
 */
export function getSystemVariable(name: string): SystemVariable | undefined {
  return registryByName.get(stageVariableScope(name).name);
}

export function systemVariablesForContext(context: string): SystemVariable[] {
  return SYSTEM_VARIABLE_REGISTRY.filter(({ contexts }) => (contexts as readonly string[]).includes(context));
}

/**
 * An absent or empty group selects the whole registry; an unknown one gives an empty object. The
 * record is new on each call, so callers may change it without touching the registry.
 */
export function systemVariableDefaults(group?: string): Record<string, VariableValue> {
  const variables = SYSTEM_VARIABLE_REGISTRY.filter((variable) => !group || variable.group === group);
  return Object.fromEntries(variables.map((variable) => [variable.name, variable.defaultValue]));
}

/** Whether media may take their URL from a variable: any of the author's, or a system variable of the same kind. */
export function isStageSystemMediaBindingAllowed(name: string, mediaKind: SystemMediaKind): boolean {
  const variable = getSystemVariable(name);
  // A text entry such as `__boot_message` has no media kind and is refused. The scope is tested
  // here because the lookup ignores it: "local:__boot_video_url" finds the host's entry but must
  // not pass for it.
  return !variable || (variable.mediaKind === mediaKind && stageVariableScope(name).scope !== 'local');
}

/**
 * Prefixes are dropped on both sides: with "global:hp" in `readOnlyNames`, "hp" and "local:hp" are
 * read-only as well.
 */
export function isStageVariableReadOnly(name: string, readOnlyNames: Iterable<string> = []): boolean {
  const bareName = stageVariableScope(name).name;
  if (registryByName.has(bareName)) return true;
  for (const readOnlyName of readOnlyNames) {
    if (stageVariableScope(readOnlyName).name === bareName) return true;
  }
  return false;
}

export type StageVariableStore = ReadonlyMap<string, unknown> | Readonly<Record<string, unknown>>;

/** Whether the store has the key, even with an empty value. */
export function has(store: StageVariableStore | null | undefined, key: string): boolean {
  if (!store) return false;
  // Own keys only, or a plain object would seem to hold a variable named "toString".
  return store instanceof Map ? store.has(key) : Object.hasOwn(store, key);
}

/**
 * Undefined means either a missing key or a stored undefined; `has` tells them apart.
 */
export function get(store: StageVariableStore | null | undefined, key: string): unknown {
  if (!store || !has(store, key)) return undefined;
  return store instanceof Map ? store.get(key) : (store as Readonly<Record<string, unknown>>)[key];
}
