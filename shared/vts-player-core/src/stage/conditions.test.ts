/*
 * Checks how stage conditions are judged: one by one, in groups and in the guard of a receiver.
 * Conditions pass through the schemas first, and variables come from one fixed record, where an
 * unknown name reads as undefined.
 */
import { expect, test } from 'vitest';
import { StageMultiConditionSchema, StageVariableConditionSchema, type VariableValue } from '#schema';
import { evaluateStageCondition, evaluateStageMultiCondition, evaluateStageReceiverGuard } from './conditions.ts';

const values: Record<string, VariableValue> = { hp: 12, text: '12', empty: '', word: 'abc', on: true };
const read = (name: string) => values[name];
const condition = (variableName: string, operator = '==', compareValue: VariableValue = 0) =>
  StageVariableConditionSchema.parse({ variableName, operator, compareValue });

// The text `12` and the flag `true` count as the numbers 12 and 1. A word has no number, so
// against 5 both `==` and `!=` fail. A missing variable fails too, but a blank name holds.
test.each<[string, string, VariableValue, boolean]>([
  ['text', '==', 12, true],
  ['text', '>=', 11.5, true],
  ['on', '==', 1, true],
  ['empty', '==', 0, true],
  ['word', '==', 5, false],
  ['word', '!=', 5, false],
  ['word', '==', 'abc', true],
  ['word', '>', 'aaa', false],
  ['on', '==', 'true', true],
  ['missing', '!=', 1, false],
  [' ', '==', 1, true],
])('%s %s %j is %s', (name, operator, value, expected) => {
  expect(evaluateStageCondition(condition(name, operator, value), read)).toBe(expected);
});

test('a variable can be compared with another one', () => {
  const against = (compareVariable: string) => ({
    ...condition('hp', '==', 12),
    compareType: 'variable' as const,
    compareVariable,
  });
  // A blank `compareVariable` falls back to the stored value 12, so the last case holds.
  expect(['text', 'word', 'missing', ''].map((name) => evaluateStageCondition(against(name), read))).toEqual([
    true,
    false,
    false,
    true,
  ]);
});

test('a group counts only its conditions that name a variable; without any, a guard falls back to the single one', () => {
  const group = (matchType: string, ...conditions: object[]) =>
    StageMultiConditionSchema.parse({ matchType, conditions });
  const holds = condition('hp', '>', 1);
  const fails = condition('hp', '<', 1);
  const blank = condition('');
  // The single condition passed along is one that fails, so a true result can only come from the
  // group.
  const judge = (multi: ReturnType<typeof group>) => evaluateStageMultiCondition(multi, fails, read);
  expect(judge(group('any', fails, holds))).toBe(true);
  expect(judge(group('any', fails, blank))).toBe(false);
  expect(judge(group('all', holds, blank))).toBe(true);
  expect(judge(group('all', holds, fails))).toBe(false);
  // A group of blank conditions holds, whereas an empty group leaves the verdict to the failing
  // single one.
  expect(judge(group('all', blank))).toBe(true);
  expect(judge(group('all'))).toBe(false);

  const guard = (receiver: object) =>
    evaluateStageReceiverGuard(
      receiver,
      (single) => evaluateStageCondition(single, read),
      (multi, single) => evaluateStageMultiCondition(multi, single, read),
    );
  // The guard differs from the group's own verdict: it sets a group of blanks aside and asks the
  // single condition.
  expect(guard({ variableConditions: group('all', blank), variableCondition: fails })).toBe(false);
  expect(guard({ variableConditions: group('all', holds), variableCondition: fails })).toBe(true);
  expect(guard({})).toBe(true);
});
