import { beforeEach, expect, test } from 'vitest';
import { StageLocalVariableSchema, type StageVariableMutationOperator, type VariableValue } from '#schema';
import { computeMutatedValue, getStageVariableSnapshot, StageVariableController } from './variables.ts';

test.each<[VariableValue, StageVariableMutationOperator, VariableValue, VariableValue]>([
  ['4', 'add', true, 5],
  [0.2, 'add', '0.1', 0.3],
  [7, 'div', 2, 3.5],
  [0.6, 'div', 0.2, 3],
  ['x', 'div', '', 'x'],
  [34, 'append', 5, '345'],
  [345, 'truncate', '2.9', '34'],
  [345, 'truncate', 'x', ''],
  [10, 'backspace', 0, '1'],
  [true, 'length', 0, 4],
  [1, 'set', 'text', 'text'],
  ['word', 'add', 1, Number.NaN],
])('%j %s %j gives %j', (current, operator, operand, expected) => {
  expect(computeMutatedValue(current, operator, operand)).toBe(expected);
});

let events: string[];
let variables: StageVariableController;
beforeEach(() => {
  events = [];
  variables = new StageVariableController({
    local: new Map([['lives', 3]]),
    global: new Map<string, VariableValue>([
      ['score', 4],
      ['lives', 9],
      ['__countdown_total', 30],
    ]),
    declarations: () => [StageLocalVariableSchema.parse({ name: 'declared', defaultValue: 'd' })],
    onChanged: () => events.push('changed'),
    onLog: (level) => level === 'warn' && events.push('warn'),
    onGlobalMutation: (name, value) => events.push(`${name}=${value}`),
  });
});

test("a stage sets its own variables only, and may change the story's by a mutation", () => {
  variables.set('score', 5);
  expect([variables.get('score'), events]).toEqual([4, ['warn']]);
  variables.set('local:score', 1);
  variables.set('declared', 'new');
  variables.mutate('global:score', 'add', 1);
  expect(['score', 'global:score', 'declared'].map((name) => variables.get(name))).toEqual([1, 5, 'new']);
  expect(events).toEqual(['warn', 'changed', 'changed', 'score=5', 'changed']);
});

test("a change that the host limits is reported once, by the host's own report", () => {
  const onGlobalMutation = (name: string) => variables.global.set(name, 10);
  variables.setHandlers({ onChanged: () => events.push('changed'), onGlobalMutation });
  variables.mutate('score', 'add', 15);
  variables.mutate('score', 'set', 10);
  expect([variables.get('score'), events]).toEqual([10, ['changed']]);
});

test('a mutation that cannot be computed leaves the variable alone', () => {
  variables.global.set('name', 'Ann');
  variables.mutate('name', 'add', 1);
  variables.mutate('lives', 'power' as StageVariableMutationOperator, 1);
  expect([variables.get('name'), variables.get('lives'), events]).toEqual(['Ann', 3, ['warn', 'warn']]);
});

test("names that the host owns never change and always read the host's value", () => {
  variables.set('__countdown_total', 1);
  variables.mutate('local:__countdown_total', 'set', 1);
  expect([variables.get('local:__countdown_total'), events]).toEqual([30, []]);

  variables.setReadOnly(['global:lives']);
  variables.setReadOnly(['lives']);
  expect([variables.get('local:lives'), variables.get('declared'), events]).toEqual([9, 'd', ['changed']]);
});

test('the snapshot shows a local before a global of the same name, under any name', () => {
  const local = new Map([['a', 1]]);
  const global = new Map([
    ['a', 2],
    ['__proto__', 3],
  ]);
  expect(Object.entries(getStageVariableSnapshot(local, global))).toEqual([
    ['global:a', 2],
    ['a', 1],
    ['global:__proto__', 3],
    ['__proto__', 3],
    ['local:a', 1],
  ]);
});
