/*
 * Compares opening a long stored work with the least that such an opening has to do. The first row
 * uses elapsed time, against reading and parsing the files in the page; the second uses script
 * time of the page's thread, against ingesting the same files in Node. Both take their opening
 * figure from shortestTime, which leaves the work again after each run.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { ingestPloqEntries } from '#schema';
import { type BenchRow, fastest } from './row.ts';
import { startThreadClock } from './scriptTime.ts';
import { openWork, storyOf, withStoredWorks } from './storedWork.ts';

const RUNS = 3;
const CHAPTERS = 50;
const TITLE = '长篇';

const story = storyOf(CHAPTERS, TITLE);

/**
 * The paths follow the order of the story's keys. The headless opening relies on that when it
 * pairs keys and paths by index.
 */
const withStoredWork = (measure: (page: Page, paths: string[]) => Promise<number>): Promise<number> =>
  withStoredWorks({ [TITLE]: story }, (page, folderOf) =>
    measure(
      page,
      [...story.keys()].map((path) => join(folderOf(TITLE), path)),
    ),
  );

export const rows: BenchRow[] = [
  {
    name: 'open a work of 50 MB, against reading and parsing its texts in the page',
    limit: 3,
    run: () =>
      withStoredWork(async (page, paths) => {
        // Reads one file after the other through the desktop bridge and returns nothing, so
        // shortestTime has nothing to leave.
        const reading = () =>
          page.evaluate(async (files) => {
            for (const file of files) {
              const text = await vantoroDesktop!.project.readTextFile(file);
              if (file.endsWith('.json')) JSON.parse(text);
            }
          }, paths);
        const elapsed = () => performance.now();
        const opened = await shortestTime(page, elapsed, () => openWork(page, TITLE));
        return opened / (await shortestTime(page, elapsed, reading));
      }),
  },
  {
    name: `from the start page into a work of ${CHAPTERS} chapters, against opening it headless`,
    limit: 1.5,
    run: () =>
      withStoredWork(async (page, paths) => {
        const clock = await startThreadClock(page, 'ScriptDuration');
        const opened = await shortestTime(
          page,
          () => clock.read(),
          () => openWork(page, TITLE),
        );
        await clock.stop();
        // Reads the files anew in each run, so the reference includes the disk as well as the
        // ingestion.
        const open = () =>
          ingestPloqEntries(
            Object.fromEntries([...story.keys()].map((path, index) => [path, readFileSync(paths[index]!, 'utf8')])),
          );
        return opened / (await fastest(RUNS, open));
      }),
  },
];

/** In milliseconds of the given clock, without the way back that the work may answer. */
async function shortestTime(
  page: Page,
  now: () => number | Promise<number>,
  work: () => Promise<(() => Promise<void>) | void>,
): Promise<number> {
  let best = Infinity;
  for (let run = 0; run < RUNS; run++) {
    // Lets the rest of the previous run settle before the clock is read.
    await page.waitForTimeout(1000);
    const before = await now();
    const leave = await work();
    // Read before leaving, so that closing the work is not counted.
    best = Math.min(best, (await now()) - before);
    await leave?.();
  }
  return best;
}
