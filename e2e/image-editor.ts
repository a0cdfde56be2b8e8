/** The way into the image editor, and pictures to compare with what it shows. */
import type { Page } from '@playwright/test';
import sharp from 'sharp';

async function previewPicture(page: Page, name: string): Promise<void> {
  const search = page.getByPlaceholder('搜索素材文件名...');
  await page.getByRole('button', { name: '蓝图', exact: true }).first().waitFor();
  if (!(await search.isVisible())) await page.getByRole('button', { name: '作品与资产' }).click();
  await search.fill(name);
  await page.getByRole('option', { name }).dblclick();
}

export async function editPicture(page: Page, name: string): Promise<void> {
  await previewPicture(page, name);
  await page.getByTitle('编辑图片').click();
  await page.locator('.image-frame').waitFor();
}

export const openEditorTab = (page: Page, name: string): Promise<void> =>
  page.getByRole('navigation', { name: '图片编辑工具' }).getByRole('button', { name }).click();

export async function saveMenu(page: Page, entry: string): Promise<void> {
  await page.getByRole('button', { name: '打开保存选项' }).click();
  await page.getByRole('menuitem', { name: entry }).click();
}

/** A place on the shown picture, in percent of it. */
export async function onPicture(page: Page, x: number, y: number): Promise<[number, number]> {
  const frame = (await page.locator('.image-frame').boundingBox())!;
  return [frame.x + (frame.width * x) / 100, frame.y + (frame.height * y) / 100];
}

/** The mean difference of a colour channel, from 0 to 255, between two pictures brought to one size. */
export async function differenceOf(a: Buffer | string, b: Buffer | string): Promise<number> {
  const small = (picture: Buffer | string) =>
    sharp(picture).resize(96, 96, { fit: 'fill' }).flatten().toColourspace('srgb').raw().toBuffer();
  const [one, other] = await Promise.all([small(a), small(b)]);
  return one.reduce((sum, value, at) => sum + Math.abs(value - other[at]!), 0) / one.length;
}
