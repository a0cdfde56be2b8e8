/*
 * Judges the conditions that decide whether stage receivers run and outputs can be taken.
 * Variables are read through a callback, so nothing here holds state. A single comparison is the
 * base; groups, guards and outputs combine its results through judges passed in by the caller.
 * What names no variable is treated apart from what fails, and callers differ in what they make of
 * it.
 */
import type {
  PloqCondition,
  StageMultiCondition,
  StageOutput,
  StageSignalReceiver,
  StageVariableCondition,
  VariableValue,
} from '#schema';

export type VariableReader = (name: string) => VariableValue | undefined;
export type ConditionJudge = (condition: StageVariableCondition) => boolean;
export type ConditionGroupJudge = (group: StageMultiCondition, single: StageVariableCondition | undefined) => boolean;

/**
 * Whether a stage condition holds. Numbers compare with anything that can be read as a number; texts and flags are only
 * equal or not. The story's own conditions follow other rules.
 */
export function evaluateStageCondition(
  condition: Partial<StageVariableCondition> | null | undefined,
  getVariableValue: VariableReader,
): boolean {
  // A condition without a variable restricts nothing, so it holds.
  if (!condition || !condition.variableName?.trim()) return true;
  const left = getVariableValue(condition.variableName);
  // Yields the other variable's name, or something falsy, which makes the next line use the stored
  // value.
  const other = condition.compareType === 'variable' && condition.compareVariable?.trim() && condition.compareVariable;
  const right = other ? getVariableValue(other) : (condition.compareValue ?? 0);
  // A missing variable fails every operator, even `!=`.
  if (left === undefined || right === undefined) return false;

  // Without a number on either side, both are compared as text, so the flag `true` equals the text
  // `true`. Order operators fail here.
  if (typeof left !== 'number' && typeof right !== 'number') {
    if (condition.operator === '==') return String(left) === String(right);
    return condition.operator === '!=' && String(left) !== String(right);
  }
  const a = Number(left);
  const b = Number(right);
  // Needed for `!=`, since NaN differs from everything and a word would otherwise pass as unequal
  // to 5.
  if (Number.isNaN(a) || Number.isNaN(b)) return false;
  switch (condition.operator) {
    case '==':
      return a === b;
    case '!=':
      return a !== b;
    case '>':
      return a > b;
    case '>=':
      return a >= b;
    case '<':
      return a < b;
    case '<=':
      return a <= b;
    case undefined:
    default:
      return false;
  }
}

export function evaluateStageMultiCondition(
  group: StageMultiCondition | null | undefined,
  single: StageVariableCondition | null | undefined,
  getVariableValue: VariableReader,
): boolean {
  // The single condition counts only for an empty group. A group whose conditions are all blank
  // holds.
  if (!group?.conditions?.length) return evaluateStageCondition(single, getVariableValue);
  return judgeNamedConditions(group, (condition) => evaluateStageCondition(condition, getVariableValue)) ?? true;
}

/** The verdict of a group, or nothing when none of its conditions names a variable. */
export function judgeNamedConditions(
  group: StageMultiCondition | undefined,
  evaluateCondition: ConditionJudge,
): boolean | undefined {
  if (!group?.conditions) return undefined;
  // The result that settles the group at once: true for `any`, false for every other match type.
  const decisive = group.matchType === 'any';
  let verdict: boolean | undefined;
  for (const condition of group.conditions) {
    if (!namesVariable(condition)) continue;
    if (evaluateCondition(condition) === decisive) return decisive;
    // Reached only by a named condition that didn't settle the group, so the verdict stays
    // undefined when all are blank. With `any` and two failures it ends as false.
    verdict = !decisive;
  }
  return verdict;
}

export function namesVariable(condition: StageVariableCondition | undefined): condition is StageVariableCondition {
  return !!condition?.variableName?.trim();
}

export const conditionsOf = ({ variableCondition, variableConditions }: Partial<StageSignalReceiver>) =>
  [variableCondition, ...(variableConditions?.conditions ?? [])].filter(namesVariable);

/** Whether a receiver may run. Its single condition counts only if its group names no variable. */
export function evaluateStageReceiverGuard(
  receiver: Partial<StageSignalReceiver>,
  evaluateCondition: ConditionJudge,
  evaluateMultiCondition?: ConditionGroupJudge,
): boolean {
  const { variableConditions: group, variableCondition: single } = receiver;
  // Without a judge for groups, a receiver whose group names a variable passes.
  if (group?.conditions?.some(namesVariable)) return evaluateMultiCondition?.(group, single) ?? true;
  return !namesVariable(single) || evaluateCondition(single);
}

export function areOutputConditionsMet(output: StageOutput, evaluateCondition: ConditionJudge): boolean {
  // No required conditions means that the output can be taken.
  return (output.requiredConditions ?? []).every((condition) => evaluateCondition(asStageCondition(condition)));
}

export function areStageOutputConditionsMet(
  output: StageOutput,
  context: { getVariableValue: VariableReader },
): boolean {
  return areOutputConditionsMet(output, (condition) =>
    evaluateStageCondition(condition, (name) => context.getVariableValue(name)),
  );
}

/** Outputs store story conditions, but a running stage judges them by its own rules and variables. */
function asStageCondition({ variableName, operator, value }: PloqCondition): StageVariableCondition {
  // The value is always a constant here, so the comparison never reads a second variable.
  return { variableName, operator, compareType: 'value', compareValue: value, compareVariable: '' };
}
