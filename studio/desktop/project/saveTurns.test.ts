import { readdir, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { inTurn } from './saveTurns.ts';
import { folderWith } from './testFolder.ts';

const LOCK = '.HV/saving.lock';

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
])('no save waits for a lock %s', async (_, holder, longestTurnMs) => {
  const root = await folderWith({ [LOCK]: holder });
  expect(await inTurn(root, async () => 'saved', longestTurnMs)).toBe('saved');
  expect(await readdir(join(root, '.HV'))).toEqual([]);
});
