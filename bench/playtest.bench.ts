/*
 * Measures what an edit costs while a playtest runs beside the studio, in a work of 60 chapters
 * against one of 15. For each work, editTime adds a variable, starts the playtest and then undoes
 * and redoes that addition, summing the thread time of the studio and the player.
 */
import type { Page } from '@playwright/test';
import type { BenchRow } from './row.ts';
import { startThreadClock } from './scriptTime.ts';
import { openWork, storyOf, withStoredWorks } from './storedWork.ts';

const RUNS = 4;
const [SMALL, LARGE] = ['十五章', '六十章'];

export const rows: BenchRow[] = [
  {
    name: 'playtest after an edit in a work of 60 chapters, against one of 15',
    limit: 1.5,
    run: () =>
      withStoredWorks({ [SMALL]: storyOf(15, SMALL), [LARGE]: storyOf(60, LARGE) }, async (page) => {
        const small = await editTime(page, SMALL);
        return (await editTime(page, LARGE)) / small;
      }),
  },
];

/** Milliseconds that studio and player together spend on a new variable that is taken back and put back during a playtest. */
async function editTime(page: Page, title: string): Promise<number> {
  const leave = await openWork(page, title);
  await page.getByRole('button', { name: '数值与道具' }).click();
  await page.getByRole('button', { name: '新增变量' }).first().click();
  await page.keyboard.type('硬币');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '试玩', exact: true }).click();
  await page
    .frameLocator('iframe[title="试玩"]')
    .getByRole('button', { name: '开始' })
    .press('Space', { timeout: 60_000 });
  const player = page.frames().find((frame) => frame.parentFrame())!;
  // Each side gets its own clock, since the frame of the player may run on another thread than the
  // page.
  const clocks = await Promise.all([page, player].map((thread) => startThreadClock(thread, 'TaskDuration')));
  const read = async () => (await Promise.all(clocks.map((clock) => clock.read()))).reduce((sum, time) => sum + time);
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    // The edit before this one is saved by then, and this one not yet.
    await page.waitForTimeout(6000);
    const before = await read();
    // Runs 0 and 2 take the variable back, 1 and 3 restore it. This needs the variable to be the
    // last edit before the playtest.
    await page.keyboard.press(run % 2 === 0 ? 'Control+z' : 'Control+y');
    await page.waitForTimeout(2000);
    times.push((await read()) - before);
  }
  await Promise.all(clocks.map((clock) => clock.stop()));
  await leave();
  return Math.min(...times);
}
