/*
 * Checks the registries together with the when clauses that decide what menus show and which
 * commands run. Each test builds its own registry, so no entries carry over from one test to
 * another. The dialog test also needs setDialogPush not to have been called, since that function
 * is held by the module and not by the registry.
 */
import { expect, test, vi } from 'vitest';
import { CommandRegistry } from './commands.ts';
import { DialogRegistry } from './dialogs.ts';
import { MenuRegistry } from './menus.ts';
import { evaluateWhen, type WhenClause } from './when.ts';

// Every row is evaluated against selected: [] and count: 0. An empty array is truthy in
// JavaScript, so a bare key passes for selected, while count is present but falsy. The keys isDir
// and lang are absent.
test.each<[string, WhenClause[] | undefined, boolean]>([
  ['an absent list', undefined, true],
  ['a key alone asks for truth', [{ key: 'selected' }], true],
  ['an absent entry is not false', [{ key: 'isDir', equals: false }], false],
  ['an absent entry differs from any value', [{ key: 'lang', notEquals: 'zh' }], true],
  ['zero is not false', [{ key: 'count', equals: false }], false],
  ['equals goes before truthy', [{ key: 'count', equals: 0, truthy: true }], true],
  ['truthy false', [{ key: 'count', truthy: false }], true],
  ['one failing clause is enough', [{ key: 'selected' }, { key: 'count' }], false],
])('when: %s', (_, when, holds) => {
  expect(evaluateWhen(when, { selected: [], count: 0 })).toBe(holds);
});

test('a taken id is refused, and replacing an entry puts it last', () => {
  const menus = new MenuRegistry();
  const item = (id: string) => ({ id, menuId: 'file', order: 0, getLabel: () => id });
  menus.register(item('open'));
  menus.register(item('close'));
  const heard = vi.fn<() => void>();
  menus.subscribe(heard);
  expect(() => menus.register(item('open'))).toThrow('重复注册：open');
  expect(menus.unregister('missing')).toBe(false);
  // Neither the refused duplicate nor the removal of an unknown id changes the entries, so neither
  // may wake a subscriber.
  expect(heard).not.toHaveBeenCalled();

  expect(menus.unregister('open')).toBe(true);
  menus.register(item('open'));
  expect(heard).toHaveBeenCalledTimes(2);
  // Both items have order 0 and the sort is stable, so registration order decides. Removing open
  // and adding it again moves its key to the end of the map, which gives close, then open.
  expect(menus.getItemsFor('file', String, {}).map(({ label }) => label)).toEqual(['close', 'open']);
});

test('a menu shows what its clauses allow, in order', () => {
  const menus = new MenuRegistry();
  const getLabel = () => '删除';
  menus.register({ id: 'delete', menuId: 'node', order: 1, getLabel, enabledWhen: [{ key: 'nodeId' }] });
  // Order 0.5 puts this item before delete with order 1, although it was registered later. Its
  // getLabel is present but goes unused, because a separator's label stays undefined.
  menus.register({ id: 'line', menuId: 'node', order: 0.5, getLabel, separator: true });
  menus.register({ id: 'hidden', menuId: 'node', order: 0, getLabel, when: [{ key: 'nodeId' }] });
  menus.register({ id: 'elsewhere', menuId: 'file', order: 0, getLabel });
  expect(menus.getItemsFor('node', String, {})).toMatchObject([
    { id: 'line', separator: true, label: undefined },
    { id: 'delete', label: '删除', disabled: true },
  ]);
});

test('commands run when their clauses hold and give their answer back', async () => {
  const commands = new CommandRegistry();
  const run = vi.fn<(context: unknown, ...args: unknown[]) => unknown>((_, name) => ({ name }));
  commands.register({ id: 'greet', run, when: [{ key: 'ready' }] });
  // A clause that fails makes the command resolve to undefined without running; only the unknown
  // id below rejects.
  await expect(commands.execute('greet', {})).resolves.toBeUndefined();
  expect(run).not.toHaveBeenCalled();
  await expect(commands.execute('greet', { ready: true }, '林')).resolves.toEqual({ name: '林' });
  await expect(commands.execute('missing', {})).rejects.toThrow('命令未注册：missing');
});

test('an unknown dialog is named before the missing stack is', () => {
  const dialogs = new DialogRegistry();
  expect(() => dialogs.open('about')).toThrow('弹窗未注册：about');
  dialogs.register({ id: 'about', component: () => null });
  // Now the id is found, so the call gets as far as the check for the push function.
  expect(() => dialogs.open('about')).toThrow('尚未就绪');
});
