import { mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { FakeWindow } from '../runtime/fakeRuntime.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import { isInternalChange, OpenProjects } from './openProjects.ts';
import { folderWith, putFiles } from './testFolder.ts';

test('the page hears once of a burst, also in folders made later, and never of saves', async () => {
  const root = await folderWith({ 'main.json': '' });
  let isImporting = false;
  const open = new OpenProjects(() => isImporting);
  const window = new FakeWindow();
  const events = () => window.sent.splice(0).map(([channel]) => channel);
  await open.watchProjectDir(window, root);

  await putFiles(root, { 'new/deep/a.png': '1' });
  await vi.waitFor(() => expect(window.sent).not.toEqual([]));
  expect(events()).toEqual(['project:dir-changed']);
  await putFiles(root, { 'new/deep/b.png': '1', 'new/deep/c.png': '1', 'extensions-dev/x/index.ts': '' });
  await vi.waitFor(() => expect(window.sent).toHaveLength(2));
  expect(events().toSorted()).toEqual(['extensions:dev-dir-changed', 'project:dir-changed']);
  mkdirSync(join(root, 'extensions-dev/y/views/deep'), { recursive: true });
  await vi.waitFor(() => expect(window.sent).toHaveLength(2));
  events();
  await putFiles(root, { 'extensions-dev/y/views/deep/a.vue': '' });
  await vi.waitFor(() => expect(window.sent).toHaveLength(2));
  events();

  // As when a folder of footage is moved in from elsewhere.
  mkdirSync(join(root, 'films/day/takes'), { recursive: true });
  await vi.waitFor(() => expect(window.sent).not.toEqual([]));
  events();
  await putFiles(root, { 'films/day/takes/1.mp4': '' });
  await vi.waitFor(() => expect(window.sent).not.toEqual([]));
  expect(events()).toEqual(['project:dir-changed']);

  isImporting = true;
  await putFiles(root, { 'main.json': '2', 'chapters/1.json': '', '.HV/x': '', 'imported.png': '' });
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(events()).toEqual([]);

  open.registerOpenedProjectRoot(window, '/template');
  expect(open.getOpenedProjectRoot(window.id)).toBe('/template');
  await open.watchProjectDir(window, root);
  expect(open.getOpenedProjectRoot(window.id)).toBe(root);
  await window.destroy();
  expect([open.getOpenedProjectRoot(window.id), open.watchedRoots]).toEqual([null, []]);
});

test('a work that takes the place of a large one is watched', async () => {
  const [large, next] = [await folderWith({}), await folderWith({})];
  for (let i = 0; i < 8000; i++) mkdirSync(join(large, String(i)));
  const open = new OpenProjects(() => false);
  const window = new FakeWindow();
  await open.watchProjectDir(window, large);
  await open.watchProjectDir(window, next);
  await putFiles(next, { 'a.png': '' });
  await vi.waitFor(() => expect(window.sent).not.toEqual([]));
  await window.destroy();
});

test('a work that one window has closed opens in another', async () => {
  const root = await folderWith({});
  const open = new OpenProjects(() => false);
  const [first, second] = [new FakeWindow(), new FakeWindow()] as unknown as [DesktopWindow, DesktopWindow];
  await open.claim(first, root);
  await open.watchProjectDir(first, root);
  open.unwatchProjectDir(first);
  expect(await open.claim(second, root)).toBeUndefined();
});

test('an open work is known by the path that its window has, and a link to a closed one stays', async () => {
  const root = await folderWith({});
  const link = `${root}-link`;
  symlinkSync(root, link);
  const open = new OpenProjects(() => false);
  expect(await Promise.all([link, `${root}/.`].map((path) => open.pathOf(path)))).toEqual([link, root]);
  const window = new FakeWindow();
  await open.claim(window, link);
  expect(await open.pathOf(root)).toBe(link);
  await window.destroy();
});

test('a folder that was away, as on an unplugged drive, is watched again', async () => {
  const root = await folderWith({ 'a.png': '' });
  const open = new OpenProjects(() => false, 20);
  const window = new FakeWindow();
  await open.watchProjectDir(window, root);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  rmSync(root, { recursive: true });
  await vi.waitFor(() => expect(warn).toHaveBeenCalled());
  warn.mockRestore();
  renameSync(await folderWith({ 'a.png': '' }), root);
  const events = () => window.sent.map(([channel]) => channel);
  const ofReturn = ['extensions:dev-dir-changed', 'project:dir-changed'];
  await vi.waitFor(() => expect(events().slice(-2)).toEqual(ofReturn));
  window.sent.length = 0;
  await putFiles(root, { 'b.png': '' });
  await vi.waitFor(() => expect(events()).toEqual(['project:dir-changed']));
  await window.destroy();
});

test('changes that authors care about', () => {
  const internal = [
    '.hv/a',
    'chapters/1.json',
    'main.json.tmp-1-2',
    'a/b.bak-3',
    'a/.git/x',
    'a/.DS_Store',
    'Resources.json',
  ];
  const told = ['interactive.md', 'chapters-old/1.json', 'assets/main.json', join('a', 'b.png').replaceAll('\\', '/')];
  expect(internal.filter((path) => !isInternalChange(path))).toEqual([]);
  expect(told.filter(isInternalChange)).toEqual([]);
});

test('a folder that the system will not watch is told of', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const window = new FakeWindow();
  await new OpenProjects(() => false).watchProjectDir(window, join(await folderWith({}), 'gone'));
  expect(window.sent).toEqual([['app:failure', expect.stringContaining('无法监听作品文件夹')]]);
  await window.destroy();
});
