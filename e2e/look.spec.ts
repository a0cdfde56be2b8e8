/*
 * Takes one author through styling a work, and checks each choice in the studio, in the previews
 * and player shown in frames, and at last in the files on disk. The steps build on each other: a
 * colour typed early is looked for in play, and the title, the price and a moved card are looked
 * for after the work was closed. The fixture copies the sample and starts the studio on it before
 * the test begins. Clicks inside scaled frames go through `clickInFrame`, other input mostly
 * through Playwright itself.
 */
import { cpSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PloqMain, PloqVariablesFile } from '#schema';
import { centreOf, clickInFrame, drag, lengthenCountdowns } from './hand.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

const test = base.extend({
  studio: async ({}, provide) => {
    const studio = new StudioApp();
    // The chapter file is changed before the start, so the studio and its player read the long
    // countdowns from the beginning.
    lengthenCountdowns(studio.copySample());
    await provide(await studio.start({ args: ['--project', 'work'] }));
    await studio.end();
  },
});

test('an author gives a work its look, sees each change at once, and finds it in play and after a break', async ({
  page,
  studio,
}) => {
  test.slow();
  // The name matches as a part of the label, so several buttons can fit, and `first()` settles
  // which one is meant.
  const button = (name: string) => page.getByRole('button', { name }).first();
  const choose = async (list: string, name: string) => {
    await button(list).click();
    await page.getByRole('menuitemradio', { name }).click();
  };
  const stored = <Content>(file: string) =>
    JSON.parse(readFileSync(join(studio.folder, 'work', file), 'utf8')) as Content;

  await page.locator('.work-summary').click();
  await page.getByRole('textbox', { name: '作品标题' }).fill('雾港');
  await choose('屏幕方向', '竖屏');
  await expect(page.locator('.work-summary')).toContainText(/雾港.*竖屏 9:16/);
  // One undo takes back the orientation alone. The title, which was changed before it, has to
  // stay.
  await page.keyboard.press('Control+z');
  await expect(page.locator('.work-summary')).toContainText(/雾港.*横屏 16:9/);

  // The dialog is closed before its last change has been sent.
  await button('选项风格').click();
  await button('赛博霓虹').click();
  await button('打开排版设计器').click();
  await expect(page.getByText('选项一')).toHaveCSS('color', 'rgb(34, 211, 238)');
  // This colour is `rgb(255, 136, 0)` in computed styles, the value that the choice in play is
  // checked for. Finding it there shows that the change survived the quick closing of the dialog.
  await page.getByRole('dialog').getByRole('textbox', { name: '文字颜色' }).fill('#ff8800');
  await page.keyboard.press('Escape');
  await page.locator('.work-summary').click();

  await button('皮肤预览').click();
  const surface = page.locator('.skin-surface iframe');
  const shown = surface.contentFrame();
  const card = shown.locator('.chart-stop', { hasText: '灯室' });
  // Each language loads the chart's page anew.
  for (const [menu, progress] of Object.entries({ 菜单: 'Progress 100%', Menu: '探索进度 100%' })) {
    // The menu is named in the language before the switch and the progress in the one after it: 菜单
    // leads to English, then Menu leads back to Chinese. The pairs only work in this order.
    await page.getByRole('button', { name: menu, exact: true }).click();
    await page.getByRole('menuitem', { name: 'Language' }).click();
    await expect(shown.getByText(progress)).toBeVisible();
  }
  // The picks that follow have to reach a page that is just loading, not only one that has long
  // been ready.
  await shown.locator('html').evaluate(() => location.reload());
  await button('胶片暖调').click();
  await expect(card).toHaveCSS('border-top-color', 'rgb(245, 158, 11)');
  await button('自由排版').click();
  const [x, y] = await centreOf(card);
  await drag(page, [x, y], [x, y - 160]);
  await expect(button('重置排版')).toBeVisible();
  // Undo and redo are tried on the moved card. It must end up moved, because the stored file is
  // expected to hold exactly one position.
  await page.keyboard.press('Control+z');
  await expect(button('重置排版')).toBeHidden();
  await page.keyboard.press('Control+Shift+z');
  await expect(button('重置排版')).toBeVisible();

  const client = await page.context().newCDPSession(page);
  // The protocol sets the file by its path, on the input that this expression finds. The picture
  // lies outside the work's own folder and has a name of its own, which the stored variables must
  // show later.
  const { result } = await client.send('Runtime.evaluate', { expression: 'document.querySelector(".skin-bar input")' });
  const picture = join(studio.folder, '夜空.jpg');
  cpSync(join(studio.folder, 'work/assets/images/cover.jpg'), picture);
  await client.send('DOM.setFileInputFiles', { files: [picture], objectId: result.objectId });
  await expect(page.getByText('已设置路径图背景图片: 夜空.jpg')).toBeVisible();

  // Escape closes the menu, and only then the tab.
  await page.getByTitle('选择此视口渲染的模块').click();
  await expect(page.getByRole('menu')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(page.getByRole('menu')).toBeHidden();
  await page.getByTitle('选择此视口渲染的模块').click();
  await page.getByRole('menuitem', { name: '控制按钮' }).click();
  await shown.locator('html').evaluate(() => location.reload());
  await button('超大').click();
  await expect(shown.locator('.player-hud')).toHaveCSS('height', '50px');
  // Moves the chart's button to the place of the handbook's. The stored `hudItems` must then have
  // two entries, with the chart first.
  await page
    .getByRole('group', { name: '星路图 · button' })
    .dragTo(page.getByRole('group', { name: 'handbookButton' }));
  await button('Esc 弹窗').click();
  await clickInFrame(page, surface, shown.getByRole('button', { name: '离开' }));
  await expect(page.getByText('预览模式：已请求退出')).toBeVisible();
  // The click before went into the frame and left the focus there. Without moving it back, Escape
  // would go to the framed page and the tab would stay open.
  await button('超大').focus();
  await page.keyboard.press('Escape');
  await expect(button('蓝图')).toHaveAttribute('aria-pressed', 'true');

  await button('试玩').click();
  const device = page.locator('iframe[title="试玩"]');
  const playing = device.contentFrame();
  await clickInFrame(page, device, playing.locator('.stage-entity.is-pressable', { hasText: '开始' }));
  await expect(playing.locator('.player-hud')).toHaveCSS('height', '50px');
  await expect(playing.getByText('去桌上找火柴')).toHaveCSS('color', 'rgb(255, 136, 0)');

  await button('作品与资产').click();
  await page.locator('.chapter-list li').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '章节属性与访问' }).click();
  await choose('访问方式', '单独解锁');
  await page.getByRole('spinbutton', { name: '金币价格' }).fill('25');
  await button('保存章节').click();

  // A clue makes it a detective story.
  await button('数值与道具').click();
  await button('道具线索').click();
  await page
    .getByRole('group', { name: /类别|分类/ })
    .getByRole('button')
    .click();
  await page.getByRole('menuitemradio', { name: '物证' }).click();
  await button('探案工作台').click();
  await button('生成对质').click();
  await expect(page.locator('.react-flow__node', { hasText: '审讯前奏' })).toBeInViewport();

  await page.keyboard.press('Control+w');
  // The top bar has a button of the same name until the work has closed.
  await expect(button('开始创作')).toBeVisible();
  // Opened again under the new title, so what is checked from here on has been through closing and
  // loading.
  await button('雾港').click();
  await button('探案工作台').click();
  await expect(page.getByTitle('点击定位画布该节点')).toContainText('关键物证：火柴');
  expect(stored<PloqMain>('main.json')).toMatchObject({
    commercial: { points: [{ policy: { mode: 'restricted', coinPrice: 25 } }] },
    controlLayout: { hudItems: [expect.stringContaining('starchart'), expect.anything()], hudStyle: { size: 'xl' } },
  });
  const { starMap } = stored<PloqVariablesFile>('variables.json');
  expect(starMap).toMatchObject({ lineType: 'curve', bgType: 'image', bgImageAssetId: '夜空.jpg' });
  expect(Object.keys(starMap.presentation.nodePositions)).toHaveLength(1);
});
