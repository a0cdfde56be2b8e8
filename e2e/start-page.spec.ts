/*
 * Walks through the start page of the running studio: works are created, imported, searched,
 * binned, restored and opened by a second launch, and a page about another product hands addresses
 * to the system. The tests act on the window and check the result there, in the drafts folder or
 * in the studio's record of opened addresses. Opening a work leaves the start page, so the first
 * test reloads between its steps.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { unzipSync, zipSync } from 'fflate';
import sharp from 'sharp';
import { createMinimalPloqSnapshot } from '#schema';
import { packPloq } from '#studio/state/bundle/archive.ts';
import { chooseFile } from './hand.ts';
import { expect, test } from './studio-app.ts';

test('the first minute: create a work, find it again, bin and restore it, import a bundle, open a folder', async ({
  page,
  studio,
}) => {
  // Triples the time limit, since this one test passes through many openings and reloads.
  test.slow();
  const drafts = join(studio.folder, 'drafts');
  mkdirSync(drafts);
  // The answer has to lie ready before the click that opens the chooser.
  studio.choose(drafts);
  await page.getByRole('button', { name: '更改' }).click();
  await expect(page.getByText(`草稿保存位置：${drafts}`, { exact: true })).toBeVisible();

  const navigation = page.getByRole('navigation', { name: '开始' });
  const card = (title: string) => page.getByRole('article', { name: title });
  /** Every path to a work ends in the workbench; a new page begins at the start again. */
  const returnToStart = async () => {
    // The navigation must be gone first: that shows the work has opened. A reload before that
    // could pass without any work having been opened.
    await expect(navigation).toHaveCount(0);
    await page.reload();
    await expect(navigation).toBeVisible();
  };

  await page.getByRole('button', { name: '开始创作' }).click();
  await returnToStart();
  expect(existsSync(join(drafts, '未命名作品/main.json'))).toBe(true);

  const bundle = await writeBundle(studio.folder, '雨夜');
  await chooseFile(page, bundle, () => page.getByRole('button', { name: '导入作品包' }).click());
  await returnToStart();
  await expect(card('雨夜').locator('img')).toHaveJSProperty('complete', true);
  // `complete` is also true for a picture that failed to load; a width above 0 shows that it was
  // decoded.
  expect(
    await card('雨夜')
      .locator('img')
      .evaluate((cover: HTMLImageElement) => cover.naturalWidth),
  ).toBeGreaterThan(0);

  await page.getByRole('textbox').fill('雨');
  // Of the two works, 未命名作品 and 雨夜, the search text 雨 fits one.
  await expect(page.getByRole('article')).toHaveCount(1);
  await card('雨夜').hover();
  await page.getByRole('button', { name: '移至回收站' }).click();
  // The confirming button has the same name as the one on the card, so it is sought within the
  // dialog.
  await page.getByRole('dialog').getByRole('button', { name: '移至回收站' }).click();
  await expect(card('雨夜')).toHaveCount(0);
  await navigation.getByText('回收站').click();
  await card('雨夜').getByRole('button', { name: '恢复' }).click();
  await expect(card('雨夜')).toHaveCount(0);
  await navigation.getByText('本地草稿').click();
  await page.getByRole('button', { name: '雨夜' }).click();
  await returnToStart();

  // The page in hand, not a new one, is expected to open the work that this second launch names.
  studio.launch({ args: ['--project', join(drafts, '未命名作品')] });
  await returnToStart();
  // 雨夜 was opened before this one, so the work opened last stands first.
  await expect(page.getByRole('article').first()).toHaveAccessibleName('未命名作品');
});

test('the page of the sibling product hands its site and its build to the system, also while the site is out of reach', async ({
  page,
  studio,
}) => {
  await page.getByRole('navigation', { name: '开始' }).getByText('Corvellina 画布').click();
  await expect(page.getByRole('region', { name: 'Corvellina AI 画布' })).toContainText('v1.4.10');
  await page.getByRole('button', { name: '官网主页' }).click();
  await page.getByRole('tab', { name: 'Windows' }).click();
  await page.getByRole('button', { name: '下载 Windows 版' }).click();
  // Comparing the whole list also fixes the order, site before build, and fails if anything else
  // was opened.
  await expect
    .poll(() => studio.opened)
    .toEqual([expect.stringMatching(/^https:/), expect.stringMatching(/win-x64\.zip$/)]);
});

/** A bundle with its cover beside the story. */
async function writeBundle(folder: string, title: string): Promise<string> {
  const work = createMinimalPloqSnapshot({ title });
  // Must equal the name of the entry that is added to the archive below, or the cover would not be
  // found.
  work.main.meta.gameCoverAssetId = 'assets/cover.png';
  const story = new Uint8Array(await (await packPloq(work)).arrayBuffer());
  const cover = await sharp({ create: { width: 320, height: 180, channels: 3, background: '#345' } })
    .png()
    .toBuffer();
  const bundle = join(folder, 'work.ploq');
  // The packed story is taken apart and zipped again with the picture as one more entry.
  writeFileSync(bundle, zipSync({ ...unzipSync(story), 'assets/cover.png': cover }));
  return bundle;
}
