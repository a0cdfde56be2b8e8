/*
 * Pins down how variable names are read: the scope prefix is split off first, and ownership and
 * defaults are then looked up by the bare name. The last test runs the same questions against a
 * plain object and a map and expects equal answers from both.
 */
import { expect, test } from 'vitest';
import {
  get,
  getSystemVariable,
  has,
  isStageSystemMediaBindingAllowed,
  isStageVariableReadOnly,
  stageVariableScope,
  systemVariableDefaults,
  systemVariablesForContext,
} from './system-variables.ts';

// Just the first lower-case prefix counts. A second one stays in the name, and a name with a line
// break is left whole.
test.each([
  ['local:score', { name: 'score', scope: 'local' }],
  ['global:', { name: '', scope: 'global' }],
  ['global:local:x', { name: 'local:x', scope: 'global' }],
  ['Local:score', { name: 'Local:score' }],
  ['local:a\nb', { name: 'local:a\nb' }],
])('%j names a variable and its scope', (name, expected) => {
  expect(stageVariableScope(name)).toEqual(expected);
});

test('variables of the host are read-only under every name', () => {
  expect(isStageVariableReadOnly('local:__boot_progress')).toBe(true);
  expect(isStageVariableReadOnly('hp')).toBe(false);
  expect(isStageVariableReadOnly('hp', ['global:hp'])).toBe(true);
});

test.each([
  ['__boot_video_url', 'video', true],
  ['__boot_video_url', 'image', false],
  ['local:__boot_video_url', 'video', false],
  ['global:__boot_cover_url', 'image', true],
  ['__boot_message', 'image', false],
  ['local:portrait', 'image', true],
] as const)('%s may be the source of a %s: %s', (name, kind, allowed) => {
  expect(isStageSystemMediaBindingAllowed(name, kind)).toBe(allowed);
});

test('the registry answers by name, context and group', () => {
  expect(getSystemVariable('global:__boot_button_text')).toMatchObject({ type: 'string', defaultValue: '开始' });
  // 12 boot entries plus 2 countdown entries make 14 for "loading"; an unknown context yields
  // none.
  expect(['loading', 'stage', 'shop'].map((context) => systemVariablesForContext(context).length)).toEqual([14, 2, 0]);
  expect(systemVariableDefaults('countdown')).toEqual({ __countdown_remaining: 0, __countdown_total: 0 });
  expect(systemVariableDefaults()).toMatchObject({ __boot_show_progress: true, __countdown_total: 0 });
});

test('a store holds its own keys only, empty values included', () => {
  // The plain object inherits `toString`, so finding it would mean that the lookup had followed
  // the prototype.
  const stores = [{ empty: undefined, hp: 3 }, new Map<string, unknown>(Object.entries({ empty: undefined, hp: 3 }))];
  for (const store of stores) {
    expect([has(store, 'empty'), has(store, 'toString'), get(store, 'hp'), get(store, 'toString')]).toEqual([
      true,
      false,
      3,
      undefined,
    ]);
  }
  expect(has(undefined, 'hp')).toBe(false);
});
