import { expect, test } from 'vitest';
import { Registry } from '#studio/registries/Registry.ts';
import { unregisterAllFor, wrapRegistryForExtension } from './ownership.ts';

test('an extension replaces its own entries only, and they go together', () => {
  const registry = new Registry<{ id: string }>();
  for (const id of ['builtin.save', 'notes.left', 'notesplus.open']) registry.register({ id });
  const view = wrapRegistryForExtension(registry, { id: 'notes', isRunning: () => true });
  for (const id of ['notes.left', 'free', 'free']) view.register({ id });
  for (const id of ['builtin.save', 'notesplus.open']) expect(() => view.register({ id })).toThrow('重复注册');
  expect(view.getAll()).toHaveLength(4);

  unregisterAllFor('notes');
  expect(registry.getAll().map(({ id }) => id)).toEqual(['builtin.save', 'notesplus.open']);
});
