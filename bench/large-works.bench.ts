/*
 * Divides what four actions cost in a work of 60 chapters by what they cost in one of 15. The rows
 * hand compare a measure, which opens a stored work in the page, acts in it, leaves it and returns
 * one number. The runs of a row share one page and the same stored files, so a measure has to
 * leave the work in a state from which it can run again. The deletion and the save come out of the
 * same run of deleteNode, and the memory row uses that run as its editing session.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import type { PloqChapter } from '#schema';
import { connectOwnModel } from '../e2e/agent-panel.ts';
import { type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';
import type { BenchRow } from './row.ts';
import { startThreadClock } from './scriptTime.ts';
import { openWork, storyOf, withStoredWorks } from './storedWork.ts';

const RUNS = 3;
const [SMALL, LARGE] = ['十五章', '六十章'];
/**
 * The works differ by a factor of 4, so a cost in proportion to the chapters would come out near 4
 * and fail. The limit leaves room for fixed costs and noise.
 */
const LIMIT = 1.5;

export const rows: BenchRow[] = [
  {
    name: 'delete a node in a work of 60 chapters, against one of 15',
    limit: LIMIT,
    run: () => compare(async (...work) => (await deleteNode(...work)).deletion),
  },
  {
    name: 'first save after the opening of a work of 60 chapters, against one of 15',
    limit: LIMIT,
    run: () => compare(async (...work) => (await deleteNode(...work)).save),
  },
  {
    name: 'page memory after closing a work of 60 chapters, against one of 15',
    limit: LIMIT,
    run: () => compare(memoryAfterClosing),
  },
  {
    name: 'a task of the assistant in a work of 60 chapters, against one of 15',
    limit: LIMIT,
    async run() {
      // One backend serves the runs of both works, because addScenes tells by its calls whether
      // the model is connected already. It closes after a failed comparison too.
      const backend = await startDevBackend();
      return compare((page, title) => addScenes(page, title, backend)).finally(() => backend.close());
    },
  },
];

type Measure = (page: Page, title: string, folder: string) => Promise<number>;

function compare(measure: Measure): Promise<number> {
  const works = { [SMALL]: filesOf(15, SMALL), [LARGE]: filesOf(60, LARGE) };
  return withStoredWorks(works, async (page, folderOf) => {
    const best = async (title: string) => {
      const all: number[] = [];
      // One run after the other, since they share the page and its thread.
      for (let run = 0; run < RUNS; run++) all.push(await measure(page, title, folderOf(title)));
      return Math.min(...all);
    };
    // The first opening loads the canvas.
    await measure(page, SMALL, folderOf(SMALL));
    // The left side is measured first, so the runs of the large work all come before those of the
    // small one. With 300 ms against 250 ms the row reads 1.20.
    return (await best(LARGE)) / (await best(SMALL));
  });
}

/** A story whose authors have deleted as much as the recycle bin keeps. */
function filesOf(chapterCount: number, title: string): Map<string, string> {
  const story = storyOf(chapterCount, title);
  const deletions = [...story].flatMap(([path, text]) => {
    if (!path.startsWith('chapters/')) return [];
    const { unitId, scenes, interactions } = JSON.parse(text) as PloqChapter;
    // Twenty deletions a chapter make 300 entries for 15 chapters and 1,200 for 60, so the bin
    // grows with the work.
    return Array.from({ length: 20 }, (_, index) => ({
      chapterUnitId: unitId,
      scenes: [scenes[index]],
      interactions: [interactions[index]],
      connections: [],
      globalConnections: [],
      id: `del-${unitId}-${index}`,
      deletedAt: index,
    }));
  });
  // Map.set returns the map itself, so this adds the bin to the story and hands the story back.
  return story.set('.HV/recycle-bin.json', JSON.stringify(deletions, null, 2));
}

/** Milliseconds of the page's thread: for a deletion in a work that was just opened, and for its save. */
async function deleteNode(page: Page, title: string, folder: string) {
  const savedAt = () => statSync(join(folder, 'main.json')).mtimeMs;
  const leave = await openWork(page, title);
  await page.waitForTimeout(3000);
  // Taken before the deletion, so that the loop below ends at the first write of main.json after
  // this moment.
  const before = savedAt();
  const clock = await startThreadClock(page, 'TaskDuration');
  await page.locator('[data-id=chapter-0-scene-0]').click();
  await page.waitForTimeout(1000);
  // Read a second after the click, which keeps the cost of selecting the scene out of the
  // deletion.
  const start = await clock.read();
  await page.keyboard.press('Delete');
  await page.waitForTimeout(2000);
  // The split into two figures relies on the save coming later than these two seconds. Readings of
  // 1,000, 1,120 and 1,400 give 120 ms for the deletion and 280 ms for the save.
  const deleted = await clock.read();
  while (savedAt() === before) await page.waitForTimeout(100);
  await page.waitForTimeout(500);
  const saved = await clock.read();
  await clock.stop();
  // Puts the scene back, because the next run clicks the same one in the same stored work.
  await page.keyboard.press('Control+z');
  await leave();
  return { deletion: deleted - start, save: saved - deleted };
}

/** The stage editor brings libraries along that stay loaded, and listen to the whole window. */
async function memoryAfterClosing(page: Page, title: string, folder: string): Promise<number> {
  // The first question lies beside the scene on which the canvas opens.
  await page.setViewportSize({ width: 2200, height: 1000 });
  const leave = await openWork(page, title);
  await page.locator('[data-id=chapter-0-choice-0] .sn-title').dblclick();
  // The click waits until the grid is there, so the work is not left before the editor has loaded.
  await page.locator('.timeline-grid').click();
  await leave();
  // Only the traces of this second session matter here: its opening, deletion, save and undo. The
  // times are dropped.
  await deleteNode(page, title, folder);
  await page.waitForTimeout(1000);
  const devtools = await page.context().newCDPSession(page);
  // Without a collection the figure would include garbage that merely has not been freed yet.
  await devtools.send('HeapProfiler.collectGarbage');
  const { usedSize } = await devtools.send('Runtime.getHeapUsage');
  await devtools.detach();
  return usedSize;
}

/** Milliseconds of the page's thread for the second of two tasks: the first has to keep texts for those that follow. */
async function addScenes(page: Page, title: string, backend: DevBackend): Promise<number> {
  const leave = await openWork(page, title);
  // Connects only while the backend has had no calls; later runs, also those in the other work,
  // rely on the page still being connected.
  if (backend.calls.length === 0) await connectOwnModel(page, backend);
  const field = page.locator('.agent-composer textarea');
  const clock = await startThreadClock(page, 'TaskDuration');
  const times: number[] = [];
  for (let task = 0; task < 2; task++) {
    // The agent's turn takes two answers: one that calls the tool, and a text that ends the task.
    backend.scriptAgent([{ calls: [{ name: 'graph_createScene', arguments: { label: '灯塔' } }] }, { text: '好' }]);
    const start = await clock.read();
    await field.fill('加一场');
    await field.press('Enter');
    // The fixed wait has to cover the whole task. Idle time in it costs nothing, as the clock
    // counts only the thread's work.
    await page.waitForTimeout(8000);
    times.push((await clock.read()) - start);
  }
  await clock.stop();
  await leave();
  return times[1]!;
}
