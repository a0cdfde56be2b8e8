/*
 * Follows kept stories through one continuous run on a real temporary folder: a story is kept,
 * found, found again after its work moves, and forgotten once the disk holds the same text. Each
 * step builds on the files that the earlier ones left, so their order matters.
 */
import { rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { commitSnapshot, recoverSnapshot } from './snapshotJournal.ts';
import { folderWith } from './testFolder.ts';
import { UnwrittenStories } from './unwrittenStories.ts';

const story = (bundleId: string, title: string) => ({
  'main.json': JSON.stringify({ meta: { bundleId, title }, chapters: [{ path: 'chapters/1.json' }] }),
  'chapters/1.json': '{}',
});

test('a story that its folder could not take is found by the work, until the folder has it', async () => {
  const disk = await folderWith({
    'rain/main.json': story('rain', 'old')['main.json'],
    'rain/chapters/1.json': '{}',
    'copy/main.json': story('rain', 'old')['main.json'],
    'copy/chapters/1.json': '{}',
    'snow/main.json': story('snow', 'old')['main.json'],
    'snow/chapters/1.json': '{}',
  });
  const at = (path: string) => join(disk, path);
  const stories = new UnwrittenStories(at('user'));
  for (const work of ['rain', 'copy', 'snow']) await recoverSnapshot(at(work));
  const files = story('rain', 'new');
  const others = { 'notes.md': 'typed' };
  await stories.keep(at('rain'), { files, others });
  expect(await stories.find(at('rain'))).toMatchObject({ files, others });
  // The copy shares the id "rain", but the kept story's own folder still exists, so it isn't
  // offered there.
  expect([await stories.find(at('copy')), await stories.find(at('snow'))]).toEqual([null, null]);

  // Another work takes the place of the first, which lies elsewhere now.
  await rename(at('rain'), at('moved'));
  await recoverSnapshot(at('moved'));
  expect(await stories.find(at('moved'))).toMatchObject({ files });
  // The author decides later, and the folder fails once more.
  const further = story('rain', 'newer');
  await stories.keep(at('moved'), { files: further, others });
  expect(await stories.find(at('moved'))).toMatchObject({ files: further });
  // Drops only "newer", kept for this very folder; "new" still names the vanished "rain" folder
  // and is found next.
  await stories.drop(at('moved'));
  expect(await stories.find(at('moved'))).toMatchObject({ files });
  await commitSnapshot(at('moved'), files);
  // `main.json` matches now, but `notes.md` is still absent, so the story stays.
  expect(await stories.find(at('moved'))).toMatchObject({ others });
  await writeFile(at('moved/notes.md'), 'typed');
  // Both texts match, so this lookup deletes the kept file itself.
  expect(await stories.find(at('moved'))).toBeNull();
});
