import {
  isStageVariableReadOnly,
  stageVariableScope,
  type StageLocalVariable,
  type StageVariableMutationOperator,
  type VariableValue,
} from '#schema';
import type { LogHandler } from './callbacks.ts';
import { cleanName, getStageVariableValue } from './runtimeHelpers.ts';

export type StageVariableMap = Map<string, VariableValue>;

/** Drops the binary error of a result, so that viewers and conditions get 0.3 for 0.1 + 0.2. */
export const toDecimal = (sum: number): number => Number(sum.toFixed(9));

/** The value that an operator makes of a variable; arithmetic on a text that is no number gives NaN. */
export function computeMutatedValue(
  current: VariableValue,
  operator: StageVariableMutationOperator,
  operand: VariableValue,
): VariableValue | undefined {
  switch (operator) {
    case 'set':
      return operand;
    case 'add':
      return toDecimal(Number(current) + Number(operand));
    case 'sub':
      return toDecimal(Number(current) - Number(operand));
    case 'mul':
      return toDecimal(Number(current) * Number(operand));
    case 'div':
      return Number(operand) === 0 ? current : toDecimal(Number(current) / Number(operand));
    case 'append':
      return String(current) + String(operand);
    case 'backspace':
      return String(current).slice(0, -1);
    case 'truncate':
      return String(current).slice(0, Math.max(0, Math.floor(Number(operand) || 0)));
    case 'length':
      return String(current).length;
    default:
      return undefined;
  }
}

/** Where a write goes: a bare name is local when the stage holds or declares it. */
function resolveStageVariableTarget(
  name: string,
  local: ReadonlyMap<string, VariableValue>,
  declarations: readonly StageLocalVariable[],
): { targetName: string; isLocal: boolean } {
  const { name: targetName, scope } = stageVariableScope(name);
  if (scope) return { targetName, isLocal: scope === 'local' };
  return { targetName, isLocal: local.has(name) || declarations.some((declared) => declared.name === name) };
}

/** All variables by scoped and by bare name. Under a bare name, a local variable hides a global one. */
export function getStageVariableSnapshot(
  local: ReadonlyMap<string, VariableValue>,
  global: ReadonlyMap<string, VariableValue>,
  readOnlyNames: Iterable<string> = [],
): Record<string, VariableValue> {
  const hostOwned = [...readOnlyNames];
  const snapshot: StageVariableMap = new Map();
  for (const [name, value] of global) snapshot.set(`global:${name}`, value).set(name, value);
  for (const [name, value] of local) {
    if (!isStageVariableReadOnly(name, hostOwned)) snapshot.set(`local:${name}`, value).set(name, value);
  }
  return Object.fromEntries(snapshot);
}

export interface StageVariableHandlers {
  /** Called after a change. */
  onChanged: () => void;
  onLog?: LogHandler;
  /** A mutation wrote one of the story's variables. */
  onGlobalMutation?: (name: string, value: VariableValue) => void;
}

export interface StageVariableControllerOptions extends StageVariableHandlers {
  local: StageVariableMap;
  global: StageVariableMap;
  declarations: () => readonly StageLocalVariable[];
  readOnlyGlobalVariables?: readonly string[];
}

/**
 * The variables that a stage sees: its own locals, and the story's globals, which the host hands in. `set` writes only
 * locals; `mutate` may also change a story variable, and tells the host. Neither changes names that the host owns.
 */
export class StageVariableController {
  private handlers: StageVariableHandlers;
  private readOnly: ReadonlySet<string>;
  private before = { local: new Map() as StageVariableMap, global: new Map() as StageVariableMap };

  constructor(private readonly options: StageVariableControllerOptions) {
    this.handlers = options;
    this.readOnly = new Set(options.readOnlyGlobalVariables?.map(cleanName));
  }

  get readOnlyNames(): string[] {
    return [...this.readOnly];
  }

  get local(): StageVariableMap {
    return this.options.local;
  }

  get global(): StageVariableMap {
    return this.options.global;
  }

  setHandlers(handlers: StageVariableHandlers): void {
    this.handlers = handlers;
  }

  isReadOnly(name: string): boolean {
    return isStageVariableReadOnly(name, this.readOnly);
  }

  get(name: string): VariableValue | undefined {
    return getStageVariableValue(name, this.local, this.global, this.readOnly);
  }

  /** Ends an event: what changes from now on has its present value in `getBefore`. */
  settle(): void {
    this.before = { local: new Map(this.local), global: new Map(this.global) };
  }

  getBefore(name: string): VariableValue | undefined {
    return getStageVariableValue(name, this.before.local, this.before.global, this.readOnly);
  }

  /** Replaces the names that the host owns; locals of those names give way to the host's values. */
  setReadOnly(names: readonly string[]): void {
    const next = new Set(names.map(cleanName));
    if (next.size === this.readOnly.size && [...next].every((name) => this.readOnly.has(name))) return;
    this.readOnly = next;
    for (const name of this.local.keys()) if (this.isReadOnly(name)) this.local.delete(name);
    this.ensureLocals();
    this.handlers.onChanged();
  }

  /** Gives every declared local that has no value yet its default. */
  ensureLocals(): void {
    for (const { name, defaultValue } of this.options.declarations()) {
      if (!this.local.has(name) && !this.isReadOnly(name)) this.local.set(name, defaultValue);
    }
  }

  resetLocals(): void {
    this.local.clear();
    this.ensureLocals();
  }

  set(name: string, value: VariableValue): void {
    if (!cleanName(name) || this.isReadOnly(name)) return;
    const { targetName, isLocal } = resolveStageVariableTarget(name, this.local, this.options.declarations());
    if (isLocal) {
      this.writeLocal(targetName, value);
      return;
    }
    this.handlers.onLog?.('warn', `[Stage:变量] 全局变量 [${name}] 为只读，微交互运算仅允许修改 Stage 内部临时变量`);
  }

  mutate(name: string, operator: StageVariableMutationOperator, operand: VariableValue): void {
    if (!cleanName(name) || this.isReadOnly(name)) return;
    const { targetName, isLocal } = resolveStageVariableTarget(name, this.local, this.options.declarations());
    const current = this.get(name) ?? 0;
    const value = computeMutatedValue(current, operator, operand);
    if (value === undefined || Number.isNaN(value)) {
      this.handlers.onLog?.(
        'warn',
        `[Stage:变量] 变量 [${targetName}] 的运算无效 (${current} ${operator} ${operand})，保持原值`,
      );
      return;
    }
    if (isLocal) {
      this.writeLocal(targetName, value);
      return;
    }
    this.global.set(targetName, value);
    this.handlers.onLog?.('info', `[Stage:变量] 修改[全局]变量 [${targetName}] ──> ${value}`);
    this.handlers.onGlobalMutation?.(targetName, value);
    // A host that has limited the value has already reported the change.
    if (this.global.get(targetName) === value) this.handlers.onChanged();
  }

  private writeLocal(name: string, value: VariableValue): void {
    const old = this.local.get(name) ?? '(空)';
    this.local.set(name, value);
    this.handlers.onLog?.('info', `[Stage:变量] 修改[临时]变量 [${name}]: ${old} ──> ${value}`);
    this.handlers.onChanged();
  }
}

/** Attaches an engine to its variables: to the shared controller of its options, or to a new one. */
export function bindStageVariableScope(
  engineOptions: { variableController?: StageVariableController; readOnlyGlobalVariables?: readonly string[] },
  local: StageVariableMap,
  global: StageVariableMap,
  declarations: () => readonly StageLocalVariable[],
  handlers: StageVariableHandlers,
): StageVariableController {
  const { variableController, readOnlyGlobalVariables } = engineOptions;
  const controller =
    variableController ??
    new StageVariableController({ local, global, declarations, readOnlyGlobalVariables, ...handlers });
  controller.setHandlers(handlers);
  return controller;
}
