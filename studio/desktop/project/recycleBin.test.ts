import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { changeRecycleBin, recycleBinPath } from './recycleBin.ts';
import { filesIn, folderWith } from './testFolder.ts';

const entry = (chapterUnitId: string, id: string) => ({ chapterUnitId, scenes: [{ label: '雨,\n  {' }], id });
const add = (chapterUnitId: string, id: string) => ({ added: entry(chapterUnitId, id) });

test('each chapter keeps its latest deletions, and the file its form', async () => {
  const root = await folderWith();
  const read = () => readFile(recycleBinPath(root), 'utf8');
  await changeRecycleBin(root, [{ removedId: 'none' }]);
  await expect(read()).rejects.toThrow('ENOENT');

  await changeRecycleBin(root, [add('第二章', 'first')]);
  await changeRecycleBin(
    root,
    Array.from({ length: 22 }, (_, n) => add('one', `del-${n}`)),
  );
  await changeRecycleBin(root, [{ removedId: 'del-21' }, add('one', 'del-20')]);
  await changeRecycleBin(root, [add('第二章', 'last')]);
  const ofOne = Array.from({ length: 19 }, (_, index) => entry('one', `del-${20 - index}`));
  const expected = [...ofOne, entry('第二章', 'last'), entry('第二章', 'first')];
  expect(await read()).toBe(JSON.stringify(expected, null, 2));

  await changeRecycleBin(
    root,
    expected.map(({ id }) => ({ removedId: id })),
  );
  expect(await read()).toBe('[]');
});

test('a file in another form is read, and a damaged one is kept aside', async () => {
  const root = await folderWith({ '.HV/recycle-bin.json': JSON.stringify([null, entry('one', 'old'), {}]) });
  const read = async () => JSON.parse(await readFile(recycleBinPath(root), 'utf8')) as unknown;
  await changeRecycleBin(root, [add('one', 'new')]);
  expect(await read()).toEqual([{}, entry('one', 'new'), entry('one', 'old')]);

  const cut = (await readFile(recycleBinPath(root), 'utf8')).slice(0, -20);
  await writeFile(recycleBinPath(root), cut);
  await changeRecycleBin(root, [add('one', 'newer')]);
  expect(await read()).toEqual([entry('one', 'newer')]);
  expect(Object.values(await filesIn(join(root, '.HV/originals')))).toEqual([cut]);
});
