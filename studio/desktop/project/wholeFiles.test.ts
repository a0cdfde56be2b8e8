import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readDirTree } from './projectFs.ts';
import { folderWith } from './testFolder.ts';
import { moveIfFree, writeWhole } from './wholeFiles.ts';

test('a film that is being written shows only when it is whole, and what a kill has left of one goes after a day', async () => {
  const ofAnotherComputer = `.tmp-7-${Date.now()}-1`;
  const folder = await folderWith({ '.tmp-7-1700000000000-1/a.mp4': 'half', [ofAnotherComputer]: 'half' });
  const write = (text: string, end: () => unknown) =>
    writeWhole(
      folder,
      async (unfinished) => {
        await writeFile(unfinished, text);
        expect(await readDirTree(folder)).toMatchObject({ children: [] });
        await end();
      },
      (whole) => moveIfFree(whole, join(folder, 'rain.mp4')),
    );
  const cut = () => Promise.reject(new Error('unplugged'));
  await expect(write('half', cut)).rejects.toThrow('unplugged');
  expect(await readdir(folder)).toEqual([ofAnotherComputer]);
  await write('whole', () => {});
  expect(await readdir(folder)).toEqual([ofAnotherComputer, 'rain.mp4']);
});
