/*
 * Compares the list of assets at 5,000 files with the same list at 50, in two views, for scrolling
 * and for typing in the search. For each count, a studio opens a copy of the sample work whose
 * assets have given way to that many pictures, waits until the page shows exactly this number, and
 * switches the view before measuring. The two studios run one after the other.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { openInBestQuality } from '../e2e/hand.ts';
import { expect, StudioApp } from '../e2e/studio-app.ts';
import type { BenchRow } from './row.ts';
import { scriptTime } from './scriptTime.ts';

/**
 * The values are the names of the buttons that switch the view, and must match the page; the keys
 * appear only in the names of the rows.
 */
const VIEWS = { cards: '宫格首帧网格视图', tree: '目录树列表视图' };

export const rows: BenchRow[] = Object.entries(VIEWS).flatMap(([name, view]) => [
  {
    name: `95 % of frames while 5,000 files scroll as ${name}, against 50`,
    limit: 1.2,
    // scrollFrameTime is a const further down, so it can be read only once the module has loaded,
    // as here inside run.
    run: () => manyAgainstFew(view, scrollFrameTime),
  },
  {
    name: `script of a keystroke in the search over 5,000 files as ${name}, against 50`,
    limit: 3,
    run: () => manyAgainstFew(view, keystrokeTime),
  },
]);

async function manyAgainstFew(view: string, measure: (page: Page) => Promise<number>): Promise<number> {
  const withFiles = async (count: number) => {
    const studio = new StudioApp();
    try {
      await openInBestQuality(await studio.start(), makeWork(studio.copySample(), count));
      await expect(studio.page.getByTitle('当前筛选素材数')).toHaveText(String(count), { timeout: 30_000 });
      await studio.page.getByRole('button', { name: view }).click();
      await studio.page.waitForTimeout(3000);
      return await measure(studio.page);
    } finally {
      await studio.end();
    }
  };
  return (await withFiles(5000)) / (await withFiles(50));
}

function makeWork(root: string, count: number): string {
  // Read first, since the next line removes the folder it lies in.
  const picture = readFileSync(join(root, 'assets/images/scenes/lamp.jpg'));
  for (const folder of ['assets', 'extensions-dev']) rmSync(join(root, folder), { recursive: true });
  // The record would bring the extension's sources back, and they count as files.
  writeFileSync(join(root, 'runtime-extensions.json'), '[]');
  for (let index = 0; index < count; index++) writeFileSync(join(root, `shot-${index}.jpg`), picture);
  return root;
}

/** At the same speed in both lists; the short one turns round at its ends. */
const scrollFrameTime = (page: Page): Promise<number> =>
  page.locator('.asset-scroller').evaluate(async (list) => {
    const times: number[] = [];
    let step = 40;
    for (let frame = 0; frame <= 300; frame++) {
      // Gives the timestamp of the frame. 301 of them make 300 lengths.
      times.push(await new Promise(requestAnimationFrame));
      const next = list.scrollTop + step;
      // Turns before the step is applied: at the top, a step of -40 would lead to -40, so it
      // becomes 40.
      if (next < 0 || next > list.scrollHeight - list.clientHeight) step = -step;
      list.scrollTop += step;
    }
    const lengths = times.slice(1).map((time, index) => time - times[index]!);
    // Of 300 sorted lengths this is number 285, counted from 0, so the slowest 14 are left out.
    return lengths.toSorted((a, b) => a - b)[Math.floor(lengths.length * 0.95)]!;
  });

async function keystrokeTime(page: Page): Promise<number> {
  await page.getByPlaceholder('搜索素材文件名...').click();
  const times: number[] = [];
  for (const key of [...'shot-1'.split(''), 'Backspace']) {
    times.push(await scriptTime(page, () => page.keyboard.press(key)));
  }
  // Seven keys were pressed, so index 3 is the median, and a single slow key doesn't decide the
  // result.
  return times.toSorted((a, b) => a - b)[3]!;
}
