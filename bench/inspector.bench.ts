/*
 * Measures the script that selecting a node costs in a large chapter, up to its inspector. One
 * studio serves all rounds, and `selectionTime` checks afterwards that the inspector really shows
 * the node.
 */
import type { Page } from '@playwright/test';
import { expect } from '../e2e/studio-app.ts';
import { openChapter } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';
import { scriptTime } from './scriptTime.ts';

const ROUNDS = 4;

export const rows: BenchRow[] = [
  {
    name: 'script from the click on a node among 3,000 to its inspector',
    limit: 100,
    unit: 'ms',
    run: async () => {
      const studio = await openChapter(1000);
      try {
        const times: number[] = [];
        for (let round = 0; round < ROUNDS; round++) {
          // Alternates between two nodes, so each click changes the selection.
          for (const id of ['scene-0', 'scene-40']) times.push(await selectionTime(studio.page, id));
        }
        // Four rounds of two clicks give eight times; index 4 is the upper of the two in the
        // middle.
        return times.toSorted((a, b) => a - b)[ROUNDS]!;
      } finally {
        await studio.end();
      }
    },
  },
];

async function selectionTime(page: Page, nodeId: string): Promise<number> {
  // The pointer stands on the node beforehand, so that only the click counts.
  await page.locator(`.react-flow__node[data-id="${nodeId}"]`).hover({ position: { x: 60, y: 14 } });
  // Lets the effects of hovering pass before the clock starts.
  await page.waitForTimeout(500);
  const time = await scriptTime(page, async () => {
    await page.mouse.down();
    await page.mouse.up();
  });
  await expect(page.getByTitle('编辑节点名称')).toHaveValue(nodeId);
  return time;
}
