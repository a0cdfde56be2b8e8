/*
 * Checks how declared and reported values are matched, using names and ranges picked for their
 * edge cases.
 */
import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot, PloqPropSchema, PloqVariableSchema } from '#schema';
import { isPropHeld, readVariables } from './readings.ts';

test('declared variables are read under either key, and the rest are the stage’s own', () => {
  // `hp` will exceed its range, `flat` has a range of no width, and `constructor` is a name that
  // every plain object inherits.
  const importantInfo = [
    { name: 'hp', initialValue: 5, min: 0, max: 100 },
    { name: 'flat', initialValue: 1, min: 10, max: 10 },
    { name: 'constructor', initialValue: true },
  ].map((variable) => PloqVariableSchema.parse({ displayName: '', ...variable }));
  const declared = {
    ...createMinimalPloqSnapshot().variables,
    importantInfo,
    props: [PloqPropSchema.parse({ id: 'key', name: '钥匙', defaultValue: false })],
  };
  // `score` comes under two keys and gives one row, where the `local:` value wins. `global:stray`
  // is undeclared and gives none.
  const values = { 'global:hp': 150, flat: 10, score: 1, 'local:score': 2, 'global:stray': 1, key: 1 };
  expect(readVariables(declared, values).map(({ key, text, level }) => [key, text, level])).toEqual([
    ['global:hp', '150', 100],
    ['global:flat', '10', undefined],
    ['global:constructor', 'true', 0],
    ['local:score', '2', undefined],
  ]);
  // A prop counts as held only for `true` itself, not for 1.
  expect([isPropHeld(values, 'key'), isPropHeld({ key: true }, 'key')]).toEqual([false, true]);
});
