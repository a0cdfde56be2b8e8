/*
 * Measures the script time of opening a menu and the command palette in a large work. `opening`
 * makes a row from a label and the gesture, and closes what was opened with Escape before the next
 * round.
 */
import type { Page } from '@playwright/test';
import { openChapter } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';
import { scriptTime } from './scriptTime.ts';

const ROUNDS = 5;

export const rows: BenchRow[] = [
  opening('a menu', (page) => page.getByRole('button', { name: '菜单' }).click()),
  opening('the command palette', (page) => page.keyboard.press('Control+k')),
];

/** The median over several openings in a work of 3,000 nodes; the first one loads what is needed. */
function opening(what: string, open: (page: Page) => Promise<void>): BenchRow {
  return {
    name: `script from the click to ${what}`,
    limit: 50,
    unit: 'ms',
    run: async () => {
      const studio = await openChapter(1000);
      const { page } = studio;
      try {
        const times: number[] = [];
        // Runs six rounds for five results. The first is cut off, and of the five sorted ones
        // index 2 is the middle.
        for (let round = 0; round <= ROUNDS; round++) {
          times.push(await scriptTime(page, () => open(page)));
          await page.keyboard.press('Escape');
          await page.waitForTimeout(300);
        }
        return times.slice(1).toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)]!;
      } finally {
        await studio.end();
      }
    },
  };
}
