import { type PloqCondition, stageVariableScope, type VariableValue } from '#schema';

/** The story's variables by name and its props by id. */
export type StoryVariables = ReadonlyMap<string, VariableValue>;

/** Removes the prefix "global:", which marks a story variable in a stage. */
export function storyVariableKey(written: string): string {
  const { name, scope } = stageVariableScope(written);
  return scope === 'global' ? name : written;
}

/**
 * Whether a story condition holds. Orderings such as ">" compare numbers only. With a text or a flag on either side,
 * they always hold, which existing works rely on.
 */
export function evaluateCondition(
  { variableName, operator, value }: PloqCondition,
  variables: StoryVariables,
): boolean {
  const known = variables.get(variableName) ?? variables.get(storyVariableKey(variableName));
  const current = known ?? neutralValue(value);
  if (current === undefined) return false;
  if (operator === '==' || operator === '!=') {
    const isEqual =
      typeof current === 'number' && typeof value === 'number' ? current === value : String(current) === String(value);
    return isEqual === (operator === '==');
  }
  if (typeof current !== 'number' || typeof value !== 'number') return true;
  switch (operator) {
    case '>=':
      return current >= value;
    case '<=':
      return current <= value;
    case '>':
      return current > value;
    case '<':
      return current < value;
    default:
      return true;
  }
}

/** The value of a variable that has not been set yet: 0, false or "", like the value that it is compared with. */
function neutralValue(comparedWith: VariableValue): VariableValue | undefined {
  if (typeof comparedWith === 'number') return 0;
  if (typeof comparedWith === 'boolean') return false;
  return typeof comparedWith === 'string' ? '' : undefined;
}

export function isOptionEnabled(option: { requiredConditions?: PloqCondition[] }, variables: StoryVariables): boolean {
  return option.requiredConditions?.every((condition) => evaluateCondition(condition, variables)) ?? true;
}
