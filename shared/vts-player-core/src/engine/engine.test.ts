/*
 * Checks the engine's pure functions without a player: conditions read a map of variables, effects
 * turn one map into the next, and exits are matched to options and connections. Most cases build
 * their own small input, while `variables` is shared by the condition table and by the check that
 * an empty effect list returns the same map. Inputs cast through `unknown` hold just the fields
 * that the tested path reads. The last test chains both halves, feeding the map from
 * `computeOptionEffects` into `evaluateCondition`.
 */
import { expect, test } from 'vitest';
import {
  UniversalStageDataSchema,
  type PloqCondition,
  type PloqInteraction,
  type PloqVariableEffect,
  type VariableValue,
} from '#schema';
import { evaluateCondition } from './conditions.ts';
import { computeOptionEffects, createInitialVars } from './effects.ts';
import { findOptionConnection, getUnifiedInteractionOptions } from './interactionOptions.ts';

const variables = new Map<string, VariableValue>([
  ['hp', 5],
  ['name', '10'],
  ['met', true],
]);

// A missing variable has to equal 0 and the empty text, and must not differ from false. The text
// "true" matches the boolean, but the number 1 does not.
test.each<[PloqCondition['variableName'], PloqCondition['operator'], PloqCondition['value'], boolean]>([
  ['hp', '>=', 5, true],
  ['hp', '<', 5, false],
  ['hp', '==', '5', true],
  ['met', '==', 'true', true],
  ['met', '==', 1, false],
  ['missing', '==', 0, true],
  ['missing', '!=', false, false],
  ['missing', '==', '', true],
  // Works rely on it: an ordering with a text passes either way.
  ['name', '>', 9, true],
  ['name', '<', 9, true],
])('%s %s %j is %s', (variableName, operator, value, expected) => {
  expect(evaluateCondition({ variableName, operator, value }, variables)).toBe(expected);
});

test('effects apply in order; numbers are rounded, and what cannot be computed is left out', () => {
  const apply = (
    start: [string, string | number][],
    ...effects: [string, PloqVariableEffect['operator'], string | number][]
  ) =>
    Object.fromEntries(
      computeOptionEffects(new Map(start), {
        variableEffects: effects.map(([variableName, operator, value]) => ({ variableName, operator, value })),
      }),
    );
  // 1 + 5 gives 6, the division by zero is skipped and leaves 6, and 6 * 2 gives 12.
  expect(apply([['a', 1]], ['a', '+', 5], ['a', '/', 0], ['a', '*', 2])).toEqual({ a: 12 });
  // 7 / 2 = 3.5 is rounded to 4. Assigning 2.5 to `b`, which held a number, stores 3, but `t` held
  // a text and keeps 2.5.
  expect(
    apply(
      [
        ['a', 7],
        ['b', 1],
        ['t', 'x'],
      ],
      ['a', '/', 2],
      ['b', '=', 2.5],
      ['t', '=', 2.5],
    ),
  ).toEqual({ a: 4, b: 3, t: 2.5 });
  // Adding to a variable that does not exist creates no entry, while an assignment does.
  expect(apply([], ['new', '+', 1], ['set', '=', 'x'])).toEqual({ set: 'x' });
  expect(computeOptionEffects(variables, { variableEffects: [] })).toBe(variables);
});

test('the story starts with its variables and props, whatever they are called', () => {
  const start = createInitialVars({
    importantInfo: [
      { name: '__proto__', initialValue: 1 },
      { name: 'key', initialValue: 'variable' },
    ],
    props: [{ id: 'key', defaultValue: 'prop' }],
  } as Parameters<typeof createInitialVars>[0]);
  // Compared as a list of pairs, because `__proto__` as a key in an object literal would set the
  // prototype instead. The prop wins over the variable of the same name.
  expect([...start]).toEqual([
    ['__proto__', 1],
    ['key', 'prop'],
  ]);
});

test('an interaction offers the exits that an entity fires and no running stage denies', () => {
  const stage = UniversalStageDataSchema.parse({
    outputs: ['go', 'stay', 'unbound'].map((id) => ({ id, name: `${id}!` })),
    entities: ['go', 'stay'].map((id) => ({ id: `btn-${id}`, triggerBinding: { mode: 'output', outputId: id } })),
  });
  const interaction = { options: [], stage } as unknown as PloqInteraction;
  expect(getUnifiedInteractionOptions(interaction).map(({ text }) => text)).toEqual(['go!', 'stay!']);
  // Only an explicit false removes an exit; undefined leaves "go" in the list.
  const offered = getUnifiedInteractionOptions(interaction, (_, [entity]) => (entity === 'btn-go' ? undefined : false));
  expect(offered).toMatchObject([{ type: 'standard', id: 'go', inheritLayout: true }]);

  // Options without a stage take the path through `normalizeInteractionNode`, and must come out
  // with the same id and text.
  const old = { id: 'i', options: [{ id: 'o1', text: 'Old' }] } as unknown as PloqInteraction;
  expect(getUnifiedInteractionOptions(old)).toMatchObject([{ id: 'o1', text: 'Old' }]);
});

test("an exit never takes another exit's connection, nor the countdown's", () => {
  const connections = ['option-11', 'option-a-b', 'option-b', 'old:c', 'timeout'].map((sourceHandle) => ({
    sourceHandle,
  }));
  const exits = ['1', '11', 'a-b', 'b', 'c', 'out'].map((id) => ({ id }));
  const taken = exits.map(({ id }) => findOptionConnection(connections, exits, id)?.sourceHandle);
  // Exit "1" gets nothing, since "option-11" names exit "11" exactly. "old:c" is found by its
  // ending, but "timeout" is barred although it ends in "out".
  expect(taken).toEqual([undefined, 'option-11', 'option-a-b', 'option-b', 'old:c', undefined]);
});

test('"global:" before a name means the story variable', () => {
  const terms = { variableName: 'global:trust', value: 2 };
  const after = computeOptionEffects(new Map([['trust', 1]]), { variableEffects: [{ ...terms, operator: '+' }] });
  // The result is stored under the bare name, so 1 + 2 updates `trust` rather than adding a
  // second, prefixed entry.
  expect([...after]).toEqual([['trust', 3]]);
  expect(evaluateCondition({ ...terms, operator: '>' }, after)).toBe(true);
});
