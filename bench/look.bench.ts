/*
 * Measures two views that are redrawn while the mouse drags: the star map, by its frame time in a
 * large chapter against a small one, and the layout dialog, by the number of its fields that React
 * draws again. The rows open their own studios and end them even when a measurement fails; the
 * helpers work on the page alone.
 */
import type { Page } from '@playwright/test';
import { expect } from '../e2e/studio-app.ts';
import { frameTime, openChapter } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';

export const rows: BenchRow[] = [
  {
    name: 'pan the star map of 1,000 nodes, against one of ten',
    limit: 1.5,
    run: async () => {
      // Each interaction comes with two scenes.
      const studios = await Promise.all([openChapter(334), openChapter(3)]);
      try {
        // Both studios are open, but the second is measured only after the first, so they do not
        // compete. Here 334 interactions make 1,002 nodes.
        return (await starMapFrameTime(studios[0].page)) / (await starMapFrameTime(studios[1].page));
      } finally {
        await Promise.all(studios.map((studio) => studio.end()));
      }
    },
  },
  {
    name: 'fields of the layout dialog drawn again by the drag of one slider',
    limit: 1,
    unit: 'fields',
    run: async () => {
      const studio = await openChapter(1);
      try {
        return await countRedrawnFields(studio.page);
      } finally {
        await studio.end();
      }
    },
  },
];

async function starMapFrameTime(page: Page): Promise<number> {
  await page.getByRole('button', { name: '皮肤预览' }).click();
  const element = page.locator('.skin-surface iframe');
  await element.contentFrame().locator('.chart-stop').first().waitFor({ state: 'attached' });
  await page.waitForTimeout(1000);
  const sheet = element.contentFrame().locator('.chart-sheet');
  const pan = async () => {
    await page.mouse.move(1200, 800);
    await page.mouse.down();
    const before = await sheet.getAttribute('style');
    await page.mouse.move(700, 700, { steps: 60 });
    // Proves that the drag moves the sheet; otherwise the row would time a picture that stands
    // still.
    expect(await sheet.getAttribute('style')).not.toBe(before);
    // Back to the start, so that the pan can be repeated from the same position.
    await page.mouse.move(1200, 800, { steps: 60 });
    await page.mouse.up();
  };
  // A locator gives only a FrameLocator, so the real Frame of the iframe has to come from its
  // element handle.
  return frameTime(page, pan, (await (await element.elementHandle()).contentFrame())!);
}

/** React gives an element a new record of props whenever it draws it again. */
async function countRedrawnFields(page: Page): Promise<number> {
  await page.locator('.work-summary').click();
  for (const name of ['选项风格', '打开排版设计器', '外观细节']) await page.getByRole('button', { name }).click();
  const { x, y, width, height } = (await page.getByRole('slider', { name: '圆角' }).boundingBox())!;
  // The handle keeps the elements and their props in the page, because the comparison is by
  // identity and a copy sent to Node would lose it.
  const watch = await page.evaluateHandle(() => {
    const propsOf = (row: Element) => Object.entries(row).find(([key]) => key.startsWith('__reactProps'))?.[1];
    const drawn = [...document.querySelectorAll('.layout-dialog .prop-row')].map((row) => [row, propsOf(row)] as const);
    // Counts fields, not drawings: one that is drawn thirty times during the drag still counts as
    // one.
    return { count: () => drawn.filter(([row, props]) => propsOf(row) !== props).length };
  });
  await page.mouse.move(x + 4, y + height / 2);
  await page.mouse.down();
  // Ends beyond the right edge, so the slider reaches its maximum, which the check below expects
  // as 60px.
  await page.mouse.move(x + width + 10, y + height / 2, { steps: 30 });
  await page.mouse.up();
  await expect(page.locator('.layout-preview .stage-entity-button').first()).toHaveCSS('border-radius', '60px');
  // Until the change has gone through the work and come back.
  await page.waitForTimeout(1000);
  return watch.evaluate(({ count }) => count());
}
