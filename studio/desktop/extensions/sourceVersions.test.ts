/*
 * Changes real files under extensions-dev and compares the digests that follow with `first`, taken
 * at the start.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderWith, putFiles } from '../project/testFolder.ts';
import { readSourceVersions } from './sourceVersions.ts';

test('an extension’s version follows whatever its code can come from, and sources that come back are known again', async () => {
  const root = await folderWith({
    'extensions-dev/dice/main.ts': 'one',
    'extensions-dev/dice/node_modules/a/index.js': 'one',
  });
  const put = (path: string, text: string) => putFiles(join(root, 'extensions-dev'), { [path]: text });
  const first = await readSourceVersions(root);
  await put('dice/main.ts', 'two');
  await put('twin/main.ts', 'two');
  await put('__proto__/main.ts', 'two');
  const { dice, twin, ...others } = await readSourceVersions(root);
  // `twin` now has the same main.ts as `dice` but no node_modules, so all three digests must
  // differ.
  expect(new Set([first.dice, dice, twin]).size).toBe(3);
  expect(Object.keys(others)).toEqual(['__proto__']);
  await put('dice/main.ts', 'one');
  // If this name counted, it would add lines to the description of dice, and the digest couldn't
  // equal `first` again.
  await put('dice/main.ts.tmp-1-1766000000000-1', 'a save that is under way');
  expect((await readSourceVersions(root)).dice).toBe(first.dice);
  // The new text is as long as the old one, so size alone wouldn't show the change.
  await put('dice/node_modules/a/index.js', 'two');
  expect((await readSourceVersions(root)).dice).not.toBe(first.dice);
  expect(await readSourceVersions(join(root, 'none'))).toEqual({});
});
