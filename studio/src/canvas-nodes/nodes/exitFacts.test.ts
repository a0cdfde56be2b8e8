/*
 * Checks the short texts for conditions and effects of a branch, with one shared set of names and
 * words.
 */
import { expect, test } from 'vitest';
import { collectVariableNames, describeCondition, describeEffect } from './exitFacts.ts';

/**
 * The name hp is defined twice on purpose: the stage's own variable must win, so the texts say 体力
 * and not 生命.
 */
const names = collectVariableNames({
  stage: { localVariables: [{ name: 'hp', label: '', description: '体力' }] },
  variables: {
    importantInfo: [
      { name: 'hp', displayName: '生命' },
      { name: 'gold', displayName: '金币' },
    ],
    props: [{ id: 'rope', name: '绳子' }],
  },
} as never);
const words = { owned: '已拥有', notOwned: '未持有', gain: '获得: ', lose: '失去: ' };

// A name that is not known, such as else, is shown as it stands, and a missing value adds nothing.
test.each([
  ['gold', '>=', 10, '金币 >=10'],
  ['hp', '==', 3, '体力 =3'],
  ['else', '!=', undefined, 'else !='],
  ['presentedPropId', '==', 'rope', 'presentedPropId =绳子'],
  ['rope', '!=', 'true', '绳子 : 已拥有'],
  ['rope', '==', false, '绳子 : 未持有'],
] as const)('condition %s %s %s', (variableName, operator, value, expected) => {
  expect(describeCondition({ variableName, operator, value } as never, names, words)).toBe(expected);
});

// For a prop the value alone decides between gain and loss, and no operator is shown.
test.each([
  ['gold', '+', 5, '金币+5'],
  ['gold', '+', -5, '金币-5'],
  ['gold', '/', 2, '金币÷2'],
  ['gold', '=', 5, '金币 =5'],
  ['rope', '=', true, '获得: 绳子'],
  ['rope', '=', false, '失去: 绳子'],
] as const)('effect %s %s %s', (variableName, operator, value, expected) => {
  expect(describeEffect({ variableName, operator, value }, names, words)).toBe(expected);
});
