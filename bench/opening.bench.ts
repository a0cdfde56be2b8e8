import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from '@playwright/test';
import { ingestPloqEntries } from '#schema';
import { buildWork } from '#schema/testing/work-builder.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { StudioApp } from '../e2e/studio-app.ts';
import { placedChapter } from './large-chapter.ts';
import { type BenchRow, fastest } from './row.ts';
import { startThreadClock } from './scriptTime.ts';

const RUNS = 3;
const CHAPTERS = 50;
const TITLE = '长篇';

const chapters = Array.from({ length: CHAPTERS }, (_, index) => placedChapter(115, 60, `chapter-${index}-`));
/** Files of a work of 50 MB by their paths, as the studio itself writes them. */
const story = packPloqEntries(ingestPloqEntries(buildWork({ chapters, meta: { title: TITLE } })));

export const rows: BenchRow[] = [
  {
    name: 'open a work of 50 MB, against reading and parsing its texts in the page',
    limit: 3,
    run: () =>
      withStoredWork(async (page, paths) => {
        const reading = () =>
          page.evaluate(async (files) => {
            for (const file of files) {
              const text = await vantoroDesktop!.project.readTextFile(file);
              if (file.endsWith('.json')) JSON.parse(text);
            }
          }, paths);
        const elapsed = () => performance.now();
        const opened = await shortestTime(page, elapsed, () => openWork(page));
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
          () => openWork(page),
        );
        await clock.stop();
        const open = () =>
          ingestPloqEntries(
            Object.fromEntries([...story.keys()].map((path, index) => [path, readFileSync(paths[index]!, 'utf8')])),
          );
        return opened / (await fastest(RUNS, open));
      }),
  },
];

/** A studio whose start page lists the work. */
async function withStoredWork(measure: (page: Page, paths: string[]) => Promise<number>): Promise<number> {
  const studio = new StudioApp();
  const project = join(studio.folder, 'documents/Vantoro Projects', TITLE);
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
    return path;
  };
  const paths = [...story].map(([path, text]) => write(join(project, path), text));
  write(join(project, '.HV/project.json'), JSON.stringify({ bundleId: 'draft-test', title: TITLE, importedAt: 1 }));
  const projects = [{ path: project, title: TITLE, lastOpenedAt: Date.now() }];
  write(join(studio.userData, 'recent-projects.json'), JSON.stringify({ projects }));
  try {
    const { page } = await studio.start();
    return await measure(page, paths);
  } finally {
    await studio.end();
  }
}

/** Ends on the start page again. */
async function openWork(page: Page): Promise<() => Promise<void>> {
  await page.getByRole('article').getByRole('button', { name: TITLE }).first().click();
  await page.waitForSelector('.react-flow:not(.canvas-viewport-initializing) .react-flow__node', { timeout: 60_000 });
  return async () => {
    await page.getByRole('button', { name: '首页' }).click();
    await page.getByRole('article').first().waitFor({ timeout: 60_000 });
  };
}

/** In milliseconds of the given clock, without the way back that the work may answer. */
async function shortestTime(
  page: Page,
  now: () => number | Promise<number>,
  work: () => Promise<(() => Promise<void>) | void>,
): Promise<number> {
  let best = Infinity;
  for (let run = 0; run < RUNS; run++) {
    await page.waitForTimeout(1000);
    const before = await now();
    const leave = await work();
    best = Math.min(best, (await now()) - before);
    await leave?.();
  }
  return best;
}
