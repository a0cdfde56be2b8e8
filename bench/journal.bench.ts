/*
 * Compares saving through the journal with the least that a durable save of the same two texts
 * needs: writing and flushing each. Both sides work in one temporary folder, which is removed at
 * the end.
 */
import { mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { commitSnapshot } from '#desktop/project/snapshotJournal.ts';
import { type BenchRow, fastest } from './row.ts';

const CHAPTERS = 50;
/** About 1 MB. */
const CHAPTER_TEXT = '{"scene":"An evening at the harbour"}\n'.repeat(27_000);

export const rows: BenchRow[] = [
  {
    name: 'saving an edit in a work of 50 MB, against flushing its two files one by one',
    limit: 5,
    async run() {
      const root = await mkdtemp(join(tmpdir(), 'bench-journal-'));
      try {
        const paths = Array.from({ length: CHAPTERS }, (_, i) => `chapters/${i}.json`);
        const main = JSON.stringify({ chapters: paths.map((path) => ({ path })) });
        const story = { 'main.json': main, ...Object.fromEntries(paths.map((path) => [path, CHAPTER_TEXT])) };
        // Puts the whole story on disk first, so that the timed saves carry only what was edited.
        await commitSnapshot(root, story);

        let edit = 0;
        // The counter rises with each call and makes both texts new, so no save finds them
        // unchanged.
        const edited = () => ({ 'main.json': `${main} ${++edit}`, 'chapters/7.json': `${CHAPTER_TEXT} ${edit}` });
        // Hands over two changed texts but the names of all 51 files of the story.
        const save = await fastest(20, () => commitSnapshot(root, edited(), Object.keys(story)));
        const flush = await fastest(20, async () => {
          for (const [index, text] of Object.values(edited()).entries())
            await writeFlushed(join(root, `${index}`), text);
        });
        return save / flush;
      } finally {
        await rm(root, { recursive: true });
      }
    },
  },
];

async function writeFlushed(path: string, text: string): Promise<void> {
  const file = await open(path, 'w');
  await file.writeFile(text);
  // Waits until the system has passed the data on to the disk; closing alone does not.
  await file.sync();
  await file.close();
}
