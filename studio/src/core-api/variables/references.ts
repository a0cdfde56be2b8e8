/** Checks the variables that operations write, or name in conditions and effects. */
import { z } from 'zod';
import {
  getSystemVariable,
  isPlainObject,
  type PloqSnapshot,
  PloqVariableEffectSchema,
  stageVariableScope,
  type VariableValue,
  VariableValueSchema,
} from '#schema';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';

export const variableTypeSchema = z.enum(['boolean', 'number', 'string']);
export type VariableType = z.infer<typeof variableTypeSchema>;

/** Checks that a default value has the variable's type. */
export function validateTypedVariableValue(
  { type, defaultValue }: { type?: VariableType; defaultValue?: VariableValue },
  context: z.RefinementCtx,
): void {
  if (type === undefined || defaultValue === undefined || typeof defaultValue === type) return;
  context.addIssue({ code: 'custom', path: ['defaultValue'], message: 'defaultValue 必须与变量 type 一致' });
}

/** An effect as operations may write it. The next loading rounds numbers, so a factor of 0.5 would become 1. */
export const variableEffectSchema = PloqVariableEffectSchema.refine(
  ({ value }) => typeof value !== 'number' || Number.isInteger(value),
  '效果的数值必须是整数；乘以 0.5 请写成除以 2',
);

/** Finds the variables that a sticker shows, compares or changes, except those for pictures and videos. */
export function* variablesNamedIn(part: unknown): Generator<string> {
  if (Array.isArray(part)) for (const item of part) yield* variablesNamedIn(item);
  if (!isPlainObject(part)) return;
  const { sourceType, variableName, compareType, compareVariable, visibilityCondition, ...others } = part;
  const isRead = sourceType === undefined || sourceType === 'global_var' || sourceType === 'local_var';
  if (isRead && typeof variableName === 'string' && variableName) {
    yield sourceType === 'global_var' ? `global:${stageVariableScope(variableName).name}` : variableName;
  }
  if (compareType === 'variable' && typeof compareVariable === 'string' && compareVariable) yield compareVariable;
  // A sticker that is always shown may still store an old condition, which has no effect.
  if (part.defaultVisibility === 'variable_match') yield* variablesNamedIn(visibilityCondition);
  for (const member of Object.values(others)) yield* variablesNamedIn(member);
}

const typedVariableValueSchema = z
  .object({ type: variableTypeSchema, defaultValue: VariableValueSchema.optional() })
  .superRefine(validateTypedVariableValue);

const NEUTRAL_VALUES = { boolean: false, number: 0, string: '' };

export function normalizeVariableValue(
  type: VariableType,
  defaultValue?: VariableValue,
): { type: VariableType; defaultValue: VariableValue } {
  const { error } = typedVariableValueSchema.safeParse({ type, defaultValue });
  if (error) throw new StudioApiError('INVALID_ARGUMENT', z.prettifyError(error));
  return { type, defaultValue: defaultValue ?? NEUTRAL_VALUES[type] };
}

export function assertVariableReference(
  written: string,
  { variables }: PloqSnapshot,
  localNames: readonly string[] = [],
): void {
  const name = stageVariableScope(written).name.trim();
  if (!name) throw new StudioApiError('INVALID_ARGUMENT', '变量引用不能为空');
  const isKnown =
    variables.importantInfo.some((variable) => variable.name === name) ||
    variables.props.some(({ id }) => id === name) ||
    localNames.includes(name) ||
    getSystemVariable(name) !== undefined;
  if (isKnown) return;
  const prop = variables.props.find((candidate) => candidate.name === name);
  throw new StudioApiError(
    'INVALID_ARGUMENT',
    prop
      ? `道具引用必须用 prop-id（显示名仅展示，运行期按 id 键控）：「${name}」应写 ${prop.id}`
      : `未找到变量「${name}」；全局变量用 variables.listAll 的 key，道具用 prop-id`,
  );
}
