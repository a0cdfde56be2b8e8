import fs, { symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { collectFiles } from '../pipeline/shippedFiles.ts';
import { commitSnapshot, recoverSnapshot } from './snapshotJournal.ts';
import { folderWith } from './testFolder.ts';

test('a work that OneDrive keeps opens, saves and ships, though Windows lists all of it as links', async () => {
  const main = JSON.stringify({ chapters: [{ path: 'chapters/1.json' }] });
  const root = await folderWith({ 'main.json': main, 'chapters/1.json': '{}', 'build/dist/assets/film.mp4': 'film' });
  await symlink(join(root, 'main.json'), join(root, 'build/dist/real-link'));
  const { readdir } = fs;
  const asLink = (name: string) => ({
    name,
    isFile: () => false,
    isDirectory: () => false,
    isSymbolicLink: () => true,
  });
  const listing = vi.spyOn(fs, 'readdir');
  listing.mockImplementation((async (path: string) => (await readdir(path)).map(asLink)) as never);

  expect(await recoverSnapshot(root)).toMatchObject({ action: 'none' });
  await commitSnapshot(root, { 'chapters/1.json': '{"n":1}' }, ['main.json', 'chapters/1.json']);
  expect(await collectFiles(join(root, 'build/dist'))).toEqual(['assets/film.mp4']);
});
