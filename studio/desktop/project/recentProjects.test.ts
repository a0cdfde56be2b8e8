import { readdir, rename, rm, symlink, utimes } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeRuntime } from '../runtime/fakeRuntime.ts';
import { createProjectServices } from './services.ts';
import { folderWith, putFiles } from './testFolder.ts';

const DAY = 86_400_000;

async function studioWith(...projects: string[]) {
  vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  const disk = await folderWith(Object.fromEntries(projects.map((name) => [`${name}/a`, ''])));
  const runtime = fakeRuntime({ userDataFolder: join(disk, 'user') });
  const at = (name: string) => join(disk, name);
  return { disk, at, runtime, ...createProjectServices(runtime) };
}

test('the nine newest projects whose folders exist are recent', async () => {
  const names = Array.from({ length: 12 }, (_, i) => `work${i}`);
  const { at, recent, disk } = await studioWith(...names);
  const stored = names.map((name, i) => ({ path: at(name), title: name, lastOpenedAt: i, other: 1 }));
  const broken = [{ path: 7 }, null, { path: at('work1'), title: 'x' }];
  await putFiles(disk, { 'user/recent-projects.json': JSON.stringify({ projects: [...broken, ...stored] }) });
  await rm(at('work11'), { recursive: true });
  const titles = async () => (await recent.getRecentProjects()).map(({ title }) => title);
  expect(await titles()).toEqual([10, 9, 8, 7, 6, 5, 4, 3, 2].map((n) => `work${n}`));
  await Promise.all([recent.touchRecentProject(at('work5'), 'five'), recent.touchRecentProject(at('work0'), 'zero')]);
  expect((await titles()).slice(0, 4).toSorted()).toEqual(['five', 'work10', 'work9', 'zero']);

  await putFiles(disk, { 'user/recent-projects.json': '{"half' });
  expect(await titles()).toEqual([]);
});

test('a copied folder is told of until the author accepts it; one that was moved is none', async () => {
  const { at, recent, copies, disk } = await studioWith('one', 'two', 'three');
  const main = (bundleId: string) => JSON.stringify({ meta: { bundleId } });
  await putFiles(disk, { 'one/main.json': main('a'), 'two/main.json': main('a'), 'three/main.json': main('b') });
  for (const name of ['one', 'two', 'three']) await recent.touchRecentProject(at(name), name);
  const found = async (name: string) => (await copies.findUnaccepted(at(name))).map((folder) => basename(folder));
  expect([await found('two'), await found('one'), await found('three')]).toEqual([['one'], ['two'], []]);
  // As for a tenth work, the list of recent ones no longer has it.
  await recent.removeRecentProject(at('one'));
  expect(await found('two')).toEqual(['one']);
  await recent.trashProject(at('one'));
  expect(await found('two')).toEqual([]);
  await recent.restoreTrashedProject(at('one'));

  await copies.accept(at('two'));
  expect([await found('two'), await found('one')]).toEqual([[], []]);
  await rename(at('one'), at('four'));
  await putFiles(disk, { 'three/main.json': main('a') });
  expect(await found('three')).toEqual(['two']);
  await rm(at('two'), { recursive: true });
  expect([await found('three'), await found('four')]).toEqual([[], ['three']]);
});

test('a trashed project comes back with its title, or goes to the system trash after a week', async () => {
  const { at, recent, runtime, disk } = await studioWith('one', 'two');
  await putFiles(disk, { 'one/.HV/project.json': '{"title":"First"}' });
  await recent.touchRecentProject(at('two'), 'Second');
  await recent.trashProject(at('one'));
  await recent.trashProject(at('two'));
  expect((await recent.getTrashedProjects()).map(({ title }) => title).toSorted()).toEqual(['First', 'Second']);
  expect(await recent.getRecentProjects()).toEqual([]);
  expect(await recent.restoreTrashedProject(at('two'))).toMatchObject({ path: at('two'), title: 'Second' });
  expect(await recent.restoreTrashedProject(at('two'))).toBeNull();

  await putFiles(disk, { 'shared/main.json': '' });
  await recent.trashProject(at('shared'));
  const savedElsewhere = new Date(Date.now() + 5 * DAY);
  await utimes(at('shared/main.json'), savedElsewhere, savedElsewhere);
  vi.useFakeTimers({ now: Date.now() + 8 * DAY, toFake: ['Date'] });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  vi.spyOn(runtime.system, 'moveToTrash').mockRejectedValueOnce(new Error('no trash'));
  expect((await recent.getTrashedProjects()).map(({ path }) => path)).toEqual([at('shared'), at('one')]);
  expect(await recent.getTrashedProjects()).toMatchObject([
    { path: at('shared'), expireAt: expect.closeTo(savedElsewhere.getTime() + 7 * DAY, 0) },
  ]);
  expect(runtime.asked).toEqual([`trash ${at('one')}`]);
});

test('a trashed work that is opened all the same leaves the trash, and no old card can delete it', async () => {
  const { at, recent, runtime, disk } = await studioWith('one', 'two', 'three', 'old');
  await symlink(disk, at('linked'));
  for (const name of ['one', 'two', 'three']) await recent.trashProject(at(name));
  await recent.touchRecentProject(at('linked/one'), 'one');
  expect((await recent.getTrashedProjects()).map(({ title }) => title).toSorted()).toEqual(['three', 'two']);
  await recent.hardDeleteTrashedProject(at('one'));
  await recent.hardDeleteTrashedProject(at('three'));
  await recent.clearAllTrashedProjects([]);
  expect(runtime.asked).toEqual([`trash ${at('three')}`]);
  await recent.clearAllTrashedProjects([at('two')]);
  expect(runtime.asked).toEqual([`trash ${at('three')}`, `trash ${at('two')}`]);

  const openedSince = { path: at('old'), title: 'old', deletedAt: 1, lastOpenedAt: 2, expireAt: 3 };
  const projects = [openedSince, { ...openedSince, path: at('two'), lastOpenedAt: 0 }];
  await putFiles(disk, { 'user/trash-projects.json': JSON.stringify({ projects }) });
  await putFiles(disk, {
    'user/recent-projects.json': JSON.stringify({ projects: [{ ...openedSince, path: at('two') }] }),
  });
  expect(await recent.getTrashedProjects()).toEqual([]);
  expect(runtime.asked).toHaveLength(2);
});

test('a deleted work is in the trash before it leaves the recent ones, whatever the clock says', async () => {
  const { at, recent } = await studioWith('one', 'two');
  for (const name of ['one', 'two']) await recent.touchRecentProject(at(name), name);
  vi.spyOn(recent, 'removeRecentProject').mockRejectedValueOnce(new Error('killed'));
  await expect(recent.trashProject(at('one'))).rejects.toThrow('killed');
  vi.useFakeTimers({ now: Date.now() - DAY, toFake: ['Date'] });
  await recent.trashProject(at('two'));
  expect((await recent.getTrashedProjects()).map(({ title }) => title)).toEqual(['one', 'two']);
});

test("a work that the system's bin refuses stays whole and listed, until the author wants it deleted without", async () => {
  const { at, recent, runtime, disk } = await studioWith('one', 'two');
  runtime.system.moveToTrash = () => Promise.reject(new Error('no trash'));
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  await recent.hardDeleteTrashedProject(at('two'), true);
  await recent.trashProject(at('one'));
  expect(await recent.hardDeleteTrashedProject(at('one'))).toBe(false);
  await expect(recent.clearAllTrashedProjects([at('one')])).rejects.toThrow(/^未能删除：one。.+仍在原处/);
  expect(await readdir(at('one'))).toEqual(['a']);
  expect(await recent.getTrashedProjects()).toHaveLength(1);

  expect(await recent.hardDeleteTrashedProject(at('one'), true)).toBe(true);
  expect((await readdir(disk)).toSorted()).toEqual(['two', 'user']);
  expect(await recent.getTrashedProjects()).toEqual([]);
});

test("a template's draft takes the folder along that was made for it, unless the author uses that too", async () => {
  const drafts = 'user/documents/Vantoro Projects';
  const { at, recent, runtime } = await studioWith(`${drafts}/Rain/project`, `${drafts}/Snow/project`, 'mine/project');
  await putFiles(at(drafts), { 'Snow/notes.txt': '' });
  runtime.system.moveToTrash = (path) => rm(path, { recursive: true });
  const projects = [`${drafts}/Rain`, `${drafts}/Snow`, 'mine'].map((name) => at(`${name}/project`));
  for (const project of projects) await recent.trashProject(project);
  await recent.clearAllTrashedProjects(projects);
  expect([await readdir(at(drafts)), await readdir(at('mine'))]).toEqual([['Snow'], []]);
});

test('a folder that holds another work by now stays, and the author hears of it', async () => {
  const { at, recent, runtime, disk } = await studioWith('one', 'two', 'films');
  const main = (bundleId: string) => JSON.stringify({ meta: { bundleId } });
  await putFiles(disk, { 'one/main.json': main('rain'), 'two/main.json': main('snow') });
  for (const name of ['one', 'two', 'films']) await recent.trashProject(at(name));
  // Another memory stick, and an archive unpacked into the folder.
  await putFiles(disk, { 'one/main.json': main('storm'), 'films/inner/.HV/project.json': '{}' });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  runtime.system.moveToTrash = (path) => rm(path, { recursive: true });
  await expect(recent.hardDeleteTrashedProject(at('one'))).rejects.toThrow('不再是');
  const clearing = recent.clearAllTrashedProjects(['one', 'two', 'films'].map(at));
  await expect(clearing).rejects.toThrow(/^未能删除：films、one。.+不再是/);
  expect((await readdir(disk)).toSorted()).toEqual(['films', 'one', 'user']);
  // After its week the card of a work that isn't there goes.
  vi.useFakeTimers({ now: Date.now() + 8 * DAY, toFake: ['Date'] });
  expect((await recent.getTrashedProjects()).map(({ title }) => title)).toEqual(['films']);
});
