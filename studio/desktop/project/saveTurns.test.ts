import fs, { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { inTurn } from './saveTurns.ts';
import { folderWith } from './testFolder.ts';

const LOCK = '.HV/~$saving.lock';

test('a save waits for that of a studio on another computer', async () => {
  const root = await folderWith({ [LOCK]: '1 1 another-computer' });
  const saved: string[] = [];
  const own = inTurn(root, async () => saved.push('own'), Infinity);
  for (let n = 0; n < 100; n++) await readdir(root);
  saved.push('theirs');
  await rm(join(root, LOCK));
  await own;
  expect(saved).toEqual(['theirs', 'own']);
  expect(await readdir(join(root, '.HV'))).toEqual([]);
});

test.each([
  ['of this studio, which could not be removed', `${process.pid} 1 ${hostname()}`, Infinity],
  ['of a studio here that was killed', `999999999 1 ${hostname()}`, Infinity],
  ['of another computer, which has stopped', '1 1 another-computer', 0],
])('no save waits for a lock %s', async (_, holder, longestSilenceMs) => {
  const root = await folderWith({ [LOCK]: holder });
  expect(await inTurn(root, async () => 'saved', longestSilenceMs)).toBe('saved');
  expect(await readdir(join(root, '.HV'))).toEqual([]);
});

test('a leftover that cannot be removed holds up one save only', async () => {
  const root = await folderWith();
  await mkdir(join(root, LOCK), { recursive: true });
  for (const longestSilenceMs of [0, Infinity]) {
    expect(await inTurn(root, async () => 'saved', longestSilenceMs)).toBe('saved');
  }
});

test('a long save shows that it goes on, and leaves the lock of a studio that has taken over', async () => {
  const root = await folderWith({ '.HV/project.json': '{}' });
  const lock = join(root, LOCK);
  // As Windows does while it deletes the lock before.
  vi.spyOn(fs, 'open').mockRejectedValueOnce(Object.assign(new Error(), { code: 'EPERM' }));
  await inTurn(root, async () => {
    await utimes(lock, 1, 1);
    await vi.waitUntil(async () => (await stat(lock)).mtimeMs > 1000, { timeout: 120_000 });
    await writeFile(lock, '1 1 another-computer');
  });
  expect(await readFile(lock, 'utf8')).toBe('1 1 another-computer');
});
