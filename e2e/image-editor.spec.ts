// An author cuts, grades and letters pictures without leaving the studio, and has the backend take them apart.
import { existsSync, readdirSync, renameSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { ELEMENT_CUTS, type ImageTaskMode } from '../tools/dev-backend/imageTasks.ts';
import { DEV_TOKEN, startDevBackend } from '../tools/dev-backend/server.ts';
import { centreOf, drag, dropFiles } from './hand.ts';
import { differenceOf, editPicture, onPicture, openEditorTab, saveMenu } from './image-editor.ts';
import { connectMcpClient } from './mcp-client.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

// A file is read again after it was written over.
sharp.cache(false);

/**
 * The test gets a StudioApp with the sample copied but not yet started, because each test here
 * picks its own arguments and environment and starts it more than once. What follows `provide`
 * runs after a failed test too, so no studio is left behind.
 */
const test = base.extend({
  studio: async ({}, provide) => {
    const studio = new StudioApp();
    studio.copySample();
    await provide(studio);
    await studio.end();
  },
});

test('a picture is edited, undone and saved as it was shown, and its layers outlive the studio', async ({ studio }) => {
  test.slow();
  let { page } = await studio.start({ args: ['--project', 'work'] });
  // Looks `page` up at the time of the call. The variable is given a new page when the studio is
  // restarted further down, and a locator tied to the first page would find nothing there.
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const cover = join(studio.folder, 'work/assets/images/cover.jpg');
  await editPicture(page, 'cover.jpg');

  await test.step('crop, curves, a turn, a drawing, a text and a picture', async () => {
    await button('4:3').click();
    await button('应用裁剪').click();
    await expect(page.getByText('1/1')).toBeVisible();
    await openEditorTab(page, '调色');
    await page.getByRole('slider', { name: '色温' }).fill('40');
    await page.getByRole('button', { name: /^HSL/ }).click();
    await page.getByRole('button', { name: /^曲线/ }).click();
    await page.locator('.image-curve').scrollIntoViewIfNeeded();
    // A press on the curve that Escape breaks off must leave no point behind, so two circles are
    // still counted after the release. The drag that follows then changes the curve in earnest.
    const [x, y] = await centreOf(page.locator('.image-curve'));
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.keyboard.press('Escape');
    await page.mouse.up();
    await expect(page.locator('.image-curve circle')).toHaveCount(2);
    await drag(page, [x, y], [x - 30, y - 40]);
    await openEditorTab(page, '滤镜');
    await button('鲜艳').click();
    await openEditorTab(page, '变换');
    await button('水平翻转').click();
    await button('右旋 90°').click();
    await openEditorTab(page, '画笔');
    // Places are given in percent and worked out from the frame's present box. Pixel positions
    // taken before the crop and the turn would no longer fit the picture.
    await drag(page, await onPicture(page, 10, 10), await onPicture(page, 60, 25));
    await button('形状').click();
    await button('椭圆').click();
    await button('实心').click();
    await drag(page, await onPicture(page, 10, 70), await onPicture(page, 40, 90));
    await page.locator('.image-panel').getByRole('button', { name: '文字' }).click();
    // The first text is given up with Escape and the second, at the same place, is kept with
    // Enter. The count of one text below shows that the first one left nothing.
    await page.mouse.click(...(await onPicture(page, 50, 85)));
    await page.keyboard.type('dropped');
    await page.keyboard.press('Escape');
    await page.mouse.click(...(await onPicture(page, 50, 85)));
    await page.keyboard.type('线索');
    await page.keyboard.press('Enter');
    await expect(page.getByText('已添加 1 条笔迹 / 1 个形状 / 1 个文字')).toBeVisible();
    await openEditorTab(page, '文字');
    await button('添加文字').click();
    await page.getByRole('textbox', { name: '文字内容' }).fill('灯塔 Lighthouse');
    // The new text is moved up from the middle first, so that the last drag of this step, which
    // starts in the middle again, takes hold of the dropped picture and not of the text.
    await drag(page, await onPicture(page, 50, 50), await onPicture(page, 50, 35));
    await dropFiles(page, [join(studio.folder, 'work/assets/images/moth.webp')], ...(await onPicture(page, 50, 50)));
    await expect(page.getByText('4 / 4 可见')).toBeVisible();
    await drag(page, await onPicture(page, 50, 50), await onPicture(page, 70, 62));
  });

  await test.step('another tab, Escape, another work and an outside client drop nothing unasked', async () => {
    await button('蓝图').click();
    // Delete is pressed while the blueprint is in front. The editor behind it must not take the
    // key as its own, so all 4 layers are still counted on the return.
    await page.keyboard.press('Delete');
    await button('素材编辑').click();
    await expect(page.getByText('4 / 4 可见')).toBeVisible();
    // The first Escape asks whether to close with unsaved changes, and the second one answers no,
    // so the edits stay for the steps below.
    await page.keyboard.press('Escape');
    await expect(page.getByText('有未保存的修改，确定要关闭吗？')).toBeVisible();
    await page.keyboard.press('Escape');
    studio.choose(join(studio.folder, 'work'));
    await page.keyboard.press('Control+O');
    await expect(button('确认')).toBeFocused();
    await button('取消').click();
    const bridge = await page.evaluate(() => vantoroDesktop!.mcp.getBridgeInfo());
    const { launchCommand: command, serverScriptPath, launchEnv: env } = bridge;
    const client = await connectMcpClient({ command, args: [serverScriptPath], env });
    // Not awaited yet: the call is answered only once the author has pressed cancel, so waiting
    // here would block for good. Attaching the expectation at once also keeps the rejection from
    // going unhandled in the meantime.
    const refused = expect(client.call('workspace_createProject')).rejects.toThrow('未切换作品');
    await expect(page.getByText('外部智能体请求打开另一部作品')).toBeVisible();
    await button('取消').click();
    await refused;
    await client.close();
  });

  await test.step('undo goes through all of it, and redo back', async () => {
    await openEditorTab(page, '裁剪');
    // Goes by the state of the button and not by a number of steps, so the loop holds however
    // finely the edits are recorded. With all undone nothing may count as unsaved, and redo has to
    // bring everything back, since the next step saves it.
    while (await button('撤销').isEnabled()) await page.keyboard.press('Control+Z');
    await expect(page.getByText('未保存', { exact: true })).toBeHidden();
    while (await button('重做').isEnabled()) await page.keyboard.press('Control+Y');
  });

  await test.step('the file, and the preview of it, look as the editor did', async () => {
    await openEditorTab(page, '滤镜');
    await expect(page.locator('.image-base')).toHaveCount(2);
    // Taken before saving, as the measure for the file. The mean difference of a colour channel
    // may stay below 3 of 255, which leaves room for scaling and JPEG loss.
    const shown = await page.locator('.image-frame').screenshot();
    await saveMenu(page, '覆盖当前图片');
    await expect(page.getByText('已覆盖保存：assets/images/cover.jpg')).toBeVisible();
    expect(await differenceOf(cover, shown)).toBeLessThan(3);
    const { width, height } = await sharp(cover).metadata();
    // The crop was 4:3 and the quarter turn swapped the sides: 1200 × 900 would become 900 × 1200,
    // and 1200 / 900 is 4 / 3.
    expect(height / width).toBeCloseTo(4 / 3);
    await expect(page.locator('.viewer-medium img')).toHaveJSProperty('naturalWidth', width);
  });

  await test.step('fourteen layers are back after quitting and renaming the folder', async () => {
    await editPicture(page, 'storm.jpg');
    // The opened picture counts as the first layer, so the counts from 2 to 15 stand for 14 drops.
    // Waiting for each count keeps a drop from starting before the last one has arrived.
    for (let count = 2; count <= 15; count++) {
      await dropFiles(page, [cover], ...(await onPicture(page, 50, 50)));
      await expect(page.getByText(`${count} / ${count} 可见`)).toBeVisible();
    }
    // Nothing was saved by hand here. The studio is stopped only when the mark for unsaved changes
    // has gone, and the folder is renamed only when the studio no longer runs.
    await expect(page.getByText('未保存', { exact: true })).toBeHidden();
    await studio.stop('SIGTERM');
    renameSync(join(studio.folder, 'work'), join(studio.folder, '改名'));
    ({ page } = await studio.start({ args: ['--project', '改名'] }));
    await editPicture(page, 'storm.jpg');
    await expect(page.locator('.image-layer img:visible')).toHaveCount(14);
  });

  await test.step('they go out as a layered file, which comes in again', async () => {
    const psd = join(studio.folder, 'out.psd');
    studio.choose(psd, psd);
    await studio.returnDownloads();
    await saveMenu(page, '导出为 PSD');
    // The click returns before the file is written, so the import has to wait for it. Its 15
    // layers are added to the 15 already there, which makes 30.
    await expect.poll(() => existsSync(psd)).toBe(true);
    await openEditorTab(page, '图层');
    await button('导入 PSD').click();
    await button('导入 15 个图层').waitFor();
    await button('导入 15 个图层').click();
    await expect(page.getByText('30 / 30 可见')).toBeVisible();
  });
});

test('paid layers land where they were, and arrive once, also after a kill in mid-task', async ({ studio }) => {
  test.slow();
  const backend = await startDevBackend();
  const setMode = (mode: ImageTaskMode) =>
    fetch(`${backend.url}/dev/image-tasks`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ mode }),
    });
  // Every start uses the same work, account and backend, so a studio started after a kill can pick
  // up the tasks of the one before.
  const start = () =>
    studio.start({ args: ['--project', 'work', `--auth-token=${DEV_TOKEN}`], env: { VTS_API_BASE: backend.url } });
  // A folder that doesn't exist yet gives an empty list, so polling can go on instead of failing.
  // Sorting makes the order certain; `-` comes before `.`, which is why `storm-1.png` is expected
  // ahead of `storm.png`.
  const layersOf = (name: string) => {
    const folder = join(studio.folder, `work/assets/images/edited/${name}-分层`);
    return existsSync(folder) ? readdirSync(folder).sort() : [];
  };
  const claims = () => backend.calls.filter(({ path }) => path.endsWith('/claim'));
  let { page } = await start();
  const button = (name: string | RegExp) => page.getByRole('button', { name });

  await test.step('a separation is laid into the editor', async () => {
    await editPicture(page, 'cover.jpg');
    await openEditorTab(page, 'AI分层');
    await expect(page.getByText('预扣 12 积分')).toBeVisible();
    await button('开始智能分层').click();
    await button('铺入图层，继续编辑').scrollIntoViewIfNeeded();
    await button('铺入图层，继续编辑').click();
    const cuts = page.locator('.image-layer');
    await expect(cuts).toHaveCount(3);
    // The layers are placed by their centres in percent, the cuts by their corner and size as
    // shares of the picture. A cut at x 0.2 with width 0.1 belongs at (0.2 + 0.05) × 100 = 25.
    // Each cut is compared with its nearest layer, so the order of the layers doesn't matter.
    const centres = await cuts.evaluateAll((all) => all.map(({ style }) => [style.left, style.top].map(parseFloat)));
    for (const [x, y, width, height] of ELEMENT_CUTS) {
      const misses = centres.map(([left, top]) =>
        Math.hypot(left! - (x + width / 2) * 100, top! - (y + height / 2) * 100),
      );
      expect(Math.min(...misses)).toBeLessThan(0.6);
    }
    await expect.poll(claims).toHaveLength(1);
    await page.keyboard.press('Escape');
  });

  await test.step('text is lifted out and replaced', async () => {
    await editPicture(page, 'lamp.jpg');
    await openEditorTab(page, '文字');
    await button(/AI 提取文字/).click();
    await expect(page.getByText('提取结果 (3)')).toBeVisible();
    await page.mouse.dblclick(...(await onPicture(page, 50, 17)));
    await expect(page.getByRole('textbox', { name: '原文字' })).toHaveValue('第 1 行');
    await page.keyboard.type('新的字');
    await page.keyboard.press('Enter');
    await expect(page.getByText('文字修改成功')).toBeVisible();
    const manifest = join(studio.folder, 'work/.HV/edits/assets_images_scenes_lamp_jpg/manifest.json');
    // The manifest may not be there at first. `catch(String)` turns the read error into text that
    // lacks the new words, so the poll tries again.
    await expect.poll(() => readFile(manifest, 'utf8').catch(String)).toContain('新的字');
  });

  await test.step('what a killed studio paid for comes with the next starts', async () => {
    await setMode('slow');
    await editPicture(page, 'storm.jpg');
    await openEditorTab(page, 'AI分层');
    await button('开始智能分层').click();
    await expect(button('分层处理中...')).toBeVisible();
    // The mode is changed while no studio runs, so the next one meets it from its first request
    // on.
    const killAndStart = async (meanwhile: ImageTaskMode) => {
      await studio.stop('SIGKILL');
      await setMode(meanwhile);
      ({ page } = await start());
    };
    await killAndStart('missing-layer');
    await expect.poll(() => layersOf('storm')).toEqual(['storm-1.png', 'storm.png']);
    await killAndStart('normal');
    // One claim belongs to the cover and one to the storm, although the studio was started three
    // times. The files are then read without polling, so they have to be in place by the time the
    // claim is seen.
    await expect.poll(claims).toHaveLength(2);
    expect(layersOf('storm')).toEqual(['storm-1.png', 'storm-2.png', 'storm.png']);
    expect(layersOf('cover')).toHaveLength(3);
  });
  await backend.close();
});
