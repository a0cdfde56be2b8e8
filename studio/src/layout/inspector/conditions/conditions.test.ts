/*
 * Checks how targets are listed, how conditions and effects are worded, and how edits reach the
 * latest version of a branch. The first tests share one small story and stage, whose targets are
 * built as the panel would receive them. The last test plays the part of the document itself: it
 * holds the current option and applies each change to it.
 */
import { expect, test } from 'vitest';
import { type PloqCondition, type StageOutput, StageOutputSchema, UniversalStageDataSchema } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { createOptionEventMutations } from './optionEvents.ts';
import { describeCondition, describeEffect } from './summaries.ts';
import { buildVariableDisplayNames, extractVariableOptions, findTarget } from './targets.ts';

/**
 * The key mood also exists on the stage below, so the two compete. The initial value '5' makes
 * code a string, since the type comes from typeof.
 */
const variables = {
  importantInfo: [
    { name: 'mood', displayName: '故事心情', initialValue: 1 },
    { name: 'trust', displayName: '好感 (船长)', initialValue: 0 },
    { name: 'met', displayName: '见过', initialValue: false },
    { name: 'code', displayName: '暗号', initialValue: '5' },
  ],
  props: [{ id: 'key', name: '钥匙' }],
} as never;
const { localVariables } = UniversalStageDataSchema.parse({
  localVariables: [
    { name: 'mood', label: '心情' },
    { name: 'score', description: '得分', source: 'extension' },
  ],
});
const stage = { localVariables };
const targets = {
  variableOptions: extractVariableOptions(variables, stage),
  variableDisplayNames: buildVariableDisplayNames(variables, stage),
};

test('a branch can refer to what is there while its node is played', () => {
  const labels = (active?: Set<string>) =>
    extractVariableOptions(variables, stage, active).map(({ label, type }) => `${label}: ${type}`);
  // The story's own mood is absent, because the stage variable with that key hides it.
  const ofTheWork = ['好感 (船长): number', '见过: boolean', '暗号: string', '钥匙: boolean'];
  expect(labels()).toEqual(['心情 (临时): number', ...ofTheWork]);
  // An extension's variable is listed once its name is in the active set, at its place among the
  // stage's variables.
  expect(labels(new Set(['score']))).toEqual(['心情 (临时): number', '得分 (临时): number', ...ofTheWork]);
});

// The text 'true' counts as true. Only == gives the wording of ownership, so != spells out the
// value. The score isn't offered, yet its display name is still known.
test.each([
  ['mood', '>=', 3, '心情 ≥ 3'],
  ['trust', '!=', 3, '好感 (船长) ≠ 3'],
  ['met', '==', false, '见过 = 否'],
  ['key', '==', 'true', '拥有钥匙'],
  ['key', '!=', true, '钥匙 ≠ 是'],
  ['score', '==', 1, '[变量已失效] 得分'],
] as const)('condition %s %s %s', (variableName, operator, value, expected) => {
  expect(describeCondition({ variableName, operator, value }, targets, translate)).toBe(expected);
});

// For a prop the operator is ignored, so + with false means losing it. A key known nowhere stands
// for its own name.
test.each([
  ['trust', '*', 2, '好感 (船长) × 2'],
  ['met', '=', true, '见过 = 是'],
  ['key', '+', false, '失去钥匙'],
  ['gone', '+', 1, '[变量已失效] gone'],
] as const)('effect %s %s %s', (variableName, operator, value, expected) => {
  expect(describeEffect({ variableName, operator, value }, targets, translate)).toBe(expected);
});

test('the evidence that a branch wants is chosen and told by its name', () => {
  const presented = { name: 'presentedPropId', label: '出示的证物', type: 'string', source: 'extension' };
  const stageWithTray = UniversalStageDataSchema.parse({ localVariables: [presented] });
  const withTray = {
    variableOptions: extractVariableOptions(variables, stageWithTray, new Set(['presentedPropId'])),
    variableDisplayNames: buildVariableDisplayNames(variables, stageWithTray),
  };
  expect(findTarget(withTray, 'presentedPropId').choices).toEqual([
    { value: '', label: '无' },
    { value: 'key', label: '钥匙' },
  ]);
  const condition = { variableName: 'presentedPropId', operator: '==', value: 'key' } as const;
  expect(describeCondition(condition, withTray, translate)).toBe('出示的证物 = 钥匙');
});

test('edits start from the branch as it is by then, not as it was drawn', () => {
  const condition = (variableName: string): PloqCondition => ({ variableName, operator: '>=', value: 7 });
  const drawn = StageOutputSchema.parse({
    id: 'a',
    name: 'a',
    requiredConditions: [condition('mood'), condition('trust')],
  });
  let current: StageOutput = drawn;
  // Spreading null adds nothing, so a change that declines to edit leaves current as it was.
  const { conditions, effects } = createOptionEventMutations([drawn], targets.variableOptions, (_, change) => {
    current = { ...current, ...change(current) };
  });
  const [mood, trust] = drawn.requiredConditions;

  effects.add('a');
  expect(current.variableEffects).toEqual([{ variableName: 'mood', operator: '+', value: 1 }]);
  // The same array object shows that adding an effect didn't touch the conditions.
  expect(current.requiredConditions).toBe(drawn.requiredConditions);

  conditions.remove('a', 0);
  // The first call removed mood. Now it can't be found, and the lengths 1 and 2 differ, so trust
  // must survive at position 0.
  conditions.remove('a', 0);
  expect(current.requiredConditions).toEqual([trust]);
  // Index 1 refers to the drawn list. There it is trust, which is found by identity at position 0
  // of the current one.
  conditions.change('a', 1, 'operator', '<');
  expect(current.requiredConditions).toEqual([{ ...trust, operator: '<' }]);

  current = { ...current, requiredConditions: [mood!, trust!] };
  conditions.change('a', 1, 'variableName', 'key');
  // Choosing the key replaced the drawn object, so identity fails. Both lists have two entries, so
  // position 1 is used instead.
  conditions.change('a', 1, 'value', false);
  expect(current.requiredConditions).toEqual([mood, { variableName: 'key', operator: '==', value: false }]);
});
