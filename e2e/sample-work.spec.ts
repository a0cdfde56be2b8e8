// The small things of a working day, in a copy of the sample.
import { execFileSync } from 'node:child_process';
import { existsSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { centreOf, drag, dropFiles, makeClips } from './hand.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

const test = base.extend<{ compilesGame: boolean }>({
  compilesGame: [false, { option: true }],
  studio: async ({ compilesGame }, provide) => {
    const studio = new StudioApp();
    studio.copySample('work', { compilesGame });
    const { page } = await studio.start({ args: ['--project', 'work'] });
    await expect(
      page.locator('.react-flow:not(.canvas-viewport-initializing) .react-flow__node').first(),
    ).toBeAttached();
    await page.getByRole('button', { name: '适应视图' }).click();
    await provide(studio);
    await studio.end();
  },
});

const cardsOf = (page: Page, name = '') => page.locator('.react-flow__node', { hasText: name });
const select = (page: Page, name: string) => cardsOf(page, name).first().locator('.sn-title').click();

test('keys act on the selected card: duplicate, its menu, one undo for one deletion', async ({ page }) => {
  await select(page, '桌上的火柴');
  await page.keyboard.press('Control+d');
  await expect(page.getByRole('textbox', { name: '编辑节点名称' })).toHaveValue('桌上的火柴 副本');
  await page.keyboard.press('Shift+F10');
  await expect(page.getByRole('menuitem', { name: '从本节点试玩' })).toBeVisible();
  await page.keyboard.press('Escape');

  const lines = page.locator('.react-flow__edge');
  const count = await lines.count();
  await lines.first().dispatchEvent('click');
  await cardsOf(page, '副本')
    .locator('.sn-title')
    .click({ modifiers: ['Shift'] });
  await page.keyboard.press('Delete');
  await expect(lines).toHaveCount(count - 1);
  await expect(cardsOf(page, '副本')).toHaveCount(0);
  await page.keyboard.press('Control+z');
  await expect(lines).toHaveCount(count);
  await expect(cardsOf(page, '副本')).toHaveCount(1);

  // Once a file has been clicked, the same keys mean the files.
  const cards = await cardsOf(page).count();
  await page.getByRole('option', { name: 'dawn.mp4' }).click();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect(page.getByRole('option', { selected: false })).toHaveCount(0);
  await expect(cardsOf(page)).toHaveCount(cards);

  // The menu of a card beside the selection is about that card alone.
  await select(page, '桌上的火柴');
  await cardsOf(page, '副本')
    .locator('.sn-title')
    .click({ modifiers: ['Shift'] });
  await expect(page.locator('.react-flow__node.selected')).toHaveCount(2);
  await cardsOf(page, '灯灭了').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除' }).click();
  await expect(cardsOf(page, '灯灭了')).toHaveCount(0);
  await expect(cardsOf(page)).toHaveCount(cards - 1);
});

test('keys pressed just after a drop all arrive, and films that cannot be shown say so', async ({ page, studio }) => {
  const [prores, broken] = [join(studio.folder, 'prores.mov'), join(studio.folder, 'broken.mp4')];
  const sources = [
    '-f',
    'lavfi',
    '-i',
    'testsrc2=size=320x180:duration=20:rate=2',
    '-f',
    'lavfi',
    '-i',
    'sine=duration=20',
  ];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...sources, '-c:v', 'prores', '-c:a', 'aac', prores]);
  writeFileSync(broken, 'no film');
  await select(page, '桌上的火柴');
  await page.keyboard.press('Control+c');
  await dropFiles(page, [prores, broken, ...makeClips(studio.folder)], 700, 720);
  for (let press = 0; press < 4; press++) await page.keyboard.press('Control+v');
  await expect(page.getByText('视频无法读取，文件可能已损坏: broken.mp4')).toBeVisible();
  await page.getByRole('button', { name: '适应视图' }).click();
  await expect(cardsOf(page, '副本')).toHaveCount(4);
  await expect(cardsOf(page, '本机无法解码画面')).toHaveText([/prores/]);

  await cardsOf(page, 'prores').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '从本节点试玩' }).click();
  await expect(page.frameLocator('iframe[title="试玩"]').getByText('此设备无法解码这段视频的画面')).toBeVisible();
});

test('a branch is added beside the countdown handle, and the work starts by keyboard', async ({ page }) => {
  await cardsOf(page, '灯灭了').hover();
  await page.mouse.click(...(await centreOf(cardsOf(page, '灯灭了').getByRole('button', { name: '添加分支' }))));
  await expect(cardsOf(page, '灯灭了')).toContainText('分支 3');

  await page.getByRole('button', { name: '试玩', exact: true }).click();
  const start = page.frameLocator('iframe[title="试玩"]').getByRole('button', { name: '开始' });
  await start.press('Space');
  await expect(start).toBeHidden();
});

test('cards in a marquee react as others do, and a copy means what was clicked last', async ({ page }) => {
  const { x, y, width, height } = (await page.locator('.react-flow').boundingBox())!;
  await drag(page, [x + width - 10, y + 70], [x + 60, y + height - 10]);
  const selected = page.locator('.react-flow__node.selected');
  await expect(selected).toHaveCount(await cardsOf(page).count());
  await page.getByText('描述你想做的改动').dblclick();
  await select(page, '灯前');
  await expect(selected).toHaveCount(1);
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Control+v');
  await expect(cardsOf(page, '灯前 副本')).toHaveCount(1);
});

test('the view follows a drag, and rests where it was let go', async ({ page }) => {
  const card = cardsOf(page, '桌上的火柴');
  await select(page, '桌上的火柴');
  await expect(page.getByRole('textbox', { name: '编辑节点名称' })).toBeVisible();
  const [x, y] = (await centreOf(card)).map(Math.round) as [number, number];
  const shift = async () => (await centreOf(card)).map((at, axis) => Math.round(at) - [x, y][axis]!);
  await page.mouse.move(900, 700);
  await page.mouse.down({ button: 'middle' });
  await page.mouse.move(650, 750, { steps: 5 });
  await expect.poll(shift).toEqual([-250, 50]);
  // Just out of view, the card stays drawn in full.
  await page.waitForTimeout(500);
  await expect(card).toBeAttached();
  await page.mouse.up({ button: 'middle' });
  await expect(page.locator('[data-sliding]')).toHaveCount(0);
  expect(await shift()).toEqual([-250, 50]);
});

test('a close that cannot save says what the next one would cost', async ({ page, studio }) => {
  await select(page, '桌上的火柴');
  renameSync(join(studio.folder, 'work'), join(studio.folder, 'moved'));
  await page.keyboard.press('Control+d');
  await expect(cardsOf(page, '副本')).toHaveCount(1);
  await page.close({ runBeforeUnload: true });
  const warning = page.getByText(/^修改尚未保存：.*再次关闭窗口时，修改会保存在这台电脑上/);
  await expect(warning).toBeVisible();
  renameSync(join(studio.folder, 'moved'), join(studio.folder, 'work'));
  await expect(page.getByText('已保存', { exact: true })).toBeVisible();
  // Long before it would go by itself.
  await expect(warning).toBeHidden({ timeout: 10_000 });
});

test.describe('as a newcomer gets it', () => {
  test.use({ compilesGame: true });

  test('opening and closing a work writes nothing into it', async ({ page, studio }) => {
    const files = ['main.json', 'chapters/01-night.json', 'runtime-extensions.json', '.HV/project.json'];
    const stamps = () => files.map((file) => statSync(join(studio.folder, 'work', file)).mtimeMs);
    const before = stamps();
    await select(page, '桌上的火柴');
    await expect(page.getByRole('textbox', { name: '编辑节点名称' })).toBeVisible();
    // Its mini-game is compiled at each opening. After a change to the compiler, open the sample once and commit the result.
    await page.keyboard.press('Control+`');
    await expect(page.getByText('运行扩展已就绪 划火柴')).toBeVisible();
    expect(await page.getByText('待保存').count()).toBe(0);
    await studio.stop('SIGTERM');
    expect([stamps(), existsSync(join(studio.folder, 'work/.HV/last-good'))]).toEqual([before, false]);
  });
});
