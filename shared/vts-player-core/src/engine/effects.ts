/*
 * Creates the story's variables and works out their values after an option is taken. A map that
 * was passed in is never modified: a change yields a new map, and no change returns the same one.
 * `computeOptionEffects` ignores the author's bounds, so its result has to go through
 * `clampVariables` to respect them.
 */
import type { PloqVariable, PloqVariableEffect, PloqVariablesFile, VariableValue } from '#schema';
import { storyVariableKey, type StoryVariables } from './conditions.ts';

export function createInitialVars(
  variablesFile?: Pick<PloqVariablesFile, 'importantInfo' | 'props'> | null,
): StoryVariables {
  const variables = new Map<string, VariableValue>();
  for (const { name, initialValue } of variablesFile?.importantInfo ?? []) variables.set(name, initialValue);
  // Names and ids share one map. If a prop's id equals a variable's name, the prop wins.
  for (const { id, defaultValue } of variablesFile?.props ?? []) variables.set(id, defaultValue);
  return variables;
}

/** The variables after an option is taken. The same map if the option has no effects. */
export function computeOptionEffects(
  previous: StoryVariables,
  option: { variableEffects?: PloqVariableEffect[] },
): StoryVariables {
  if (!option.variableEffects?.length) return previous;
  const variables = new Map(previous);
  // Effects build on each other: 10 with "+ 5" and then "* 2" gives 30.
  for (const { variableName, operator, value } of option.variableEffects) {
    const key = storyVariableKey(variableName);
    const current = variables.get(key);
    // Results are rounded to whole numbers: 5 / 2 is stored as 3. If either side is not a number,
    // or the variable is unset, only "=" has an effect.
    if (typeof current === 'number' && typeof value === 'number') {
      const result = calculate(current, operator, value);
      if (result !== undefined) variables.set(key, Math.round(result));
    } else if (operator === '=') variables.set(key, value);
  }
  return variables;
}

export type VariableLimits = Pick<PloqVariable, 'name' | 'min' | 'max'>;

/** Brings numbers within the bounds that the author set. Returns the same map if nothing changes. */
export function clampVariables(
  { importantInfo }: { importantInfo: readonly VariableLimits[] },
  variables: StoryVariables,
): StoryVariables {
  // A missing bound is infinite. With a max of 10, 12 becomes 10.
  const beyond = importantInfo.flatMap(({ name, min = -Infinity, max = Infinity }) => {
    const value = variables.get(name);
    return typeof value === 'number' && (value < min || value > max)
      ? [[name, Math.min(max, Math.max(min, value))] as const]
      : [];
  });
  // Later entries replace earlier ones with the same key, so the corrected values win.
  return beyond.length > 0 ? new Map([...variables, ...beyond]) : variables;
}

function calculate(current: number, operator: PloqVariableEffect['operator'], operand: number): number | undefined {
  switch (operator) {
    case '+':
      return current + operand;
    case '-':
      return current - operand;
    case '*':
      return current * operand;
    case '/':
      // Dividing by zero leaves the variable unchanged.
      return operand === 0 ? undefined : current / operand;
    case '=':
      return operand;
    default:
      return undefined;
  }
}
