/*
 * Checks that the stage editor's work hardly grows with the number of stickers, and that editing
 * one sticker costs far less than copying its work. `onStage` opens a studio with a generated
 * stage, shows it and hands the page to one of the measuring functions, which drag or play; the
 * same measurement on a small or empty stage is the divisor. The last row needs no browser and
 * calls the state functions directly.
 */
import type { Page } from '@playwright/test';
import { resolveStageLayoutBoxes } from '#core';
import { ingestPloqEntries } from '#schema';
import { buildWork } from '#schema/testing/work-builder.ts';
import { updateStageSessionSnapshot } from '#studio/state/stages/stageData.ts';
import { updateStageEntity } from '#studio/state/stages/stickers.ts';
import { centreOf } from '../e2e/hand.ts';
import { StageWork } from '../e2e/stage-work.ts';
import { placedChapter } from './large-chapter.ts';
import { type BenchRow, fastest } from './row.ts';
import { scriptTime } from './scriptTime.ts';

const ROUNDS = 3;
const TYPES = ['button', 'image', 'counter', 'progress', 'polygon'];

export const rows: BenchRow[] = [
  {
    name: 'script of 100 drag moves among 200 stickers, against 5',
    limit: 2,
    run: async () => (await onStage(200, dragTime)) / (await onStage(5, dragTime)),
  },
  {
    name: 'script of 2 s of playing with 200 stickers and their rows, against an empty stage',
    limit: 2,
    run: async () => (await onStage(200, playTime)) / (await onStage(0, playTime)),
  },
  {
    name: '95 % of frames while playing under 100 stickers, against an empty stage',
    limit: 1.2,
    run: async () => (await onStage(100, slowFrame)) / (await onStage(0, slowFrame)),
  },
  {
    name: 'an edit of a sticker in a work of 2,000 nodes, against a copy of that work',
    limit: 0.05,
    run: async () => {
      const work = ingestPloqEntries(buildWork({ chapters: [placedChapter(667)] }));
      const { id: targetId, stage } = work.chapters[0]!.interactions.at(-1)!;
      const setting = { boxes: resolveStageLayoutBoxes(1920, 1080), themeLayout: undefined };
      // Each run gets the same `work` and drops the result, so the edits don't build on each
      // other.
      const edit = () =>
        updateStageSessionSnapshot(work, { targetType: 'interaction', targetId }, (latest) =>
          updateStageEntity(latest, stage!.entities[0]!.id, { visual: { fontSize: 20 } }, setting),
        );
      // At the limit of 0.05 an edit may take 5 ms where a full copy takes 100 ms.
      return (await fastest(20, edit)) / (await fastest(5, () => structuredClone(work)));
    },
  },
];

/** The best of a few rounds. Every tenth sticker comes and goes. */
async function onStage(count: number, measure: (page: Page) => Promise<number>): Promise<number> {
  const entities = Array.from({ length: count }, (_, index) => ({
    id: `sticker-${index}`,
    type: TYPES[index % TYPES.length],
    transform: { x: ((index % 20) - 9.5) / 21, y: (Math.floor(index / 20) - 4.5) / 11, w: 0.04, h: 0.07 },
    visual: { text: String(index), backgroundType: 'color' },
    timeWindow: index % 10 === 9 ? { from: index / 100, to: 2 + index / 100 } : undefined,
  }));
  const work = new StageWork();
  try {
    const page = await work.open({ entities });
    await work.showStage();
    let best = Infinity;
    for (let round = 0; round < ROUNDS; round++) best = Math.min(best, await measure(page));
    return best;
  } finally {
    await work.studio.end();
  }
}

async function dragTime(page: Page): Promise<number> {
  const [x, y] = await centreOf(page.locator('[data-stage-monitor-entity="sticker-0"]'));
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The first 5 pixels and the pause lie before the measurement, so that picking the sticker up
  // isn't counted as moving it.
  await page.mouse.move(x + 5, y);
  await page.waitForTimeout(500);
  // From 5 to 205 pixels in 100 steps: each move is 2 pixels.
  const time = await scriptTime(page, () => page.mouse.move(x + 205, y, { steps: 100 }));
  // Back to where the button went down before it is released, so that the next round starts from
  // the same layout.
  await page.mouse.move(x, y);
  await page.mouse.up();
  return time;
}

async function whilePlaying(page: Page, measure: () => Promise<number>): Promise<number> {
  // Each round plays from the start, because the stickers with a time window come and go within
  // the first seconds.
  await page.getByTitle('回到起点').click();
  await page.getByTitle('播放 (Space)').click();
  return measure();
}

/** `scriptTime` goes on for half a second more. */
const playTime = (page: Page) => whilePlaying(page, () => scriptTime(page, () => page.waitForTimeout(1500)));

const slowFrame = (page: Page) =>
  whilePlaying(page, () =>
    page.evaluate(async () => {
      const times: number[] = [];
      // 201 times make 200 gaps. Sorted by length, the gap at index 190 has 190 before it and 9
      // after it, so 95 % of the frames were no slower.
      while (times.length <= 200) times.push(await new Promise(requestAnimationFrame));
      return times
        .slice(1)
        .map((time, index) => time - times[index]!)
        .sort((a, b) => a - b)[190]!;
    }),
  );
