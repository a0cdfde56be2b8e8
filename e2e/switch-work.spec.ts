/*
 * Checks what happens to an open work when something else wants its place: an imported bundle,
 * another folder, a newer version on disk, or a launch that names a different project. The tests
 * steer the studio by its window and its queued chooser answers, and change or read the work's
 * files directly beside it. Saving runs in the background, so text typed in the window is polled
 * for on disk before a test relies on it.
 */
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { chooseFile } from './hand.ts';
import { expect, test } from './studio-app.ts';

test('another work takes the place of the open one once it is there, and not before', async ({ page, studio }) => {
  const title = page.getByTitle('点击可重命名作品');
  await page.getByRole('button', { name: '开始创作' }).click();
  await title.click();
  await page.keyboard.type('雨夜\n');
  await expect(title).toHaveText('雨夜');

  // Its story as a bundle under another title.
  const folder = join(studio.folder, 'documents/Vantoro Projects/未命名作品');
  await expect.poll(() => readFileSync(join(folder, 'main.json'), 'utf8')).toContain('雨夜');
  // With a string as its pattern, `replace` changes the first occurrence and leaves later ones.
  const main = readFileSync(join(folder, 'main.json'), 'utf8').replace('雨夜', '雪国');
  // Collects the files that main.json names: the top-level values are flattened by one level, and
  // entries without a `path` drop out. For { "meta": {}, "chapters": [{ "path": "a.json" }] } this
  // gives ["a.json"].
  const named = Object.values(JSON.parse(main) as object).flat() as { path?: string }[];
  const paths = named.flatMap((entry) => entry?.path ?? []);
  const files = Object.fromEntries(paths.map((path) => [path, new Uint8Array(readFileSync(join(folder, path)))]));
  const bundle = join(studio.folder, 'snow.ploq');
  writeFileSync(bundle, zipSync({ ...files, 'main.json': strToU8(main) }));

  await page.keyboard.press('Control+k');
  await page.keyboard.type('导入\n');
  await chooseFile(page, bundle, () => page.getByRole('button', { name: '继续选择文件' }).click());
  await expect(title).toHaveText('雪国');
  // Both have one id, by which viewers' saves and packages are told apart.
  await page.getByRole('button', { name: '独立的作品', exact: true }).click();

  // The first chooser is cancelled and must leave the open work in place; the second answers with
  // the folder of the first work, hence the shortcut is pressed twice.
  studio.choose(null, folder);
  await page.keyboard.press('Control+o');
  await page.keyboard.press('Control+o');
  await expect(title).toHaveText('雨夜');
  await page.getByRole('button', { name: '首页' }).click();
  // The import as a work of its own has not replaced the first one, so there are two cards.
  await expect(page.getByRole('article')).toHaveCount(2);
});

test('what somebody else has made of the open work is told of, and shown when it is opened again', async ({
  page,
  studio,
}) => {
  const folder = studio.copySample();
  const chapter = join(folder, 'chapters/01-night.json');
  const changeElsewhere = (from: string, to: string) =>
    writeFileSync(chapter, readFileSync(chapter, 'utf8').replaceAll(from, to));
  const title = page.getByTitle('点击可重命名作品');
  // Two answers: one for opening the work now, one for opening it again further down.
  studio.choose(folder, folder);
  await page.keyboard.press('Control+o');
  await expect(title).toBeVisible();

  changeElsewhere('暴风雨', '同事的场景');
  // The window never loses the focus in this test, so the event that makes the studio look at the
  // disk is sent by hand.
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await page.getByRole('button', { name: '载入新版本' }).click();
  await expect(page.getByText('同事的场景').first()).toBeVisible();
  await expect(page.getByRole('button', { name: '载入新版本' })).toBeHidden();

  // The author finishes what he was about, and takes the offer before that is saved.
  changeElsewhere('同事的场景', '第二稿');
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await expect(page.getByRole('button', { name: '载入新版本' })).toBeVisible();
  await page.getByText('同事的场景').first().click();
  // The field is filled but not left, so the new name is still an unfinished edit when the offer
  // is taken.
  await page.getByRole('textbox', { name: '编辑节点名称' }).fill('作者的场景');
  // A hand takes a moment, in which leaving the field could have saved.
  await page.getByRole('button', { name: '载入新版本' }).click({ delay: 100 });
  await expect(page.getByText('第二稿').first()).toBeVisible();
  const kept = join(folder, '.HV/originals');
  // Of the entries kept there, the one with a main.json is a copy of the work; others are passed
  // over.
  const place = readdirSync(kept).find((name) => existsSync(join(kept, name, 'main.json')));
  expect(readFileSync(join(kept, place!, 'chapters/01-night.json'), 'utf8')).toContain('作者的场景');

  changeElsewhere('第二稿', '第三稿');
  // No focus event this time: opening the same folder again has to read the changed chapter by
  // itself.
  await page.keyboard.press('Control+o');
  await expect(page.getByText('第三稿').first()).toBeVisible();
  await title.click();
  await page.keyboard.type('雨夜\n');
  await expect.poll(() => readFileSync(join(folder, 'main.json'), 'utf8')).toContain('雨夜');
  // Saving the new title must not write an older state of the chapter over the change made
  // elsewhere.
  expect(readFileSync(chapter, 'utf8')).toContain('第三稿');

  // A save that takes the place of what is offered ends the offer.
  changeElsewhere('第三稿', '第四稿');
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await expect(page.getByRole('button', { name: '载入新版本' })).toBeVisible();
  await page.getByText('第三稿').first().click();
  await page.keyboard.press('Delete');
  await expect(page.getByRole('button', { name: '载入新版本' })).toBeHidden();
});

test('who leaves a work that cannot be saved is asked first, also when a launch names another', async ({
  page,
  studio,
}) => {
  const title = page.getByTitle('点击可重命名作品');
  const question = page.getByRole('dialog', { name: '修改尚未保存' });
  await page.getByRole('button', { name: '开始创作' }).click();
  await expect(title).toBeVisible();
  const folder = join(studio.folder, 'documents/Vantoro Projects/未命名作品');
  // With its folder moved away, the work can no longer be saved where it was, so the title typed
  // next stays an unsaved change.
  renameSync(folder, `${folder} 2`);
  await title.click();
  await page.keyboard.type('雨夜\n');

  studio.launch({ args: ['--project', studio.copySample()] });
  // Staying must keep both the work and its unsaved title, although the launch has named another
  // project.
  await question.getByRole('button', { name: '留在作品中' }).click();
  await expect(title).toHaveText('雨夜');
  await page.getByRole('button', { name: '首页' }).click();
  await question.getByRole('button', { name: '离开作品' }).click();
  await expect(page.getByRole('button', { name: '开始创作' })).toBeVisible();
});
