// Starts, once each, the smaller features that no other walk passes. Their rules have tests of their own.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test as base, expect, type Page } from '@playwright/test';
import { startDevBackend } from '../tools/dev-backend/server.ts';
import { centreOf, drag, foldAgentPanel } from './hand.ts';
import { StageWork } from './stage-work.ts';

/**
 * Gives each test a sample work in a studio of its own, and its first window as `page`. What
 * follows `provide` runs after the test, in reverse order of setup: the page's errors are checked
 * first, then the studio ends, then the backend.
 */
const test = base.extend<{ isSignedIn: boolean; work: StageWork }>({
  isSignedIn: [false, { option: true }],
  work: async ({ isSignedIn }, provide) => {
    const backend = isSignedIn ? await startDevBackend() : undefined;
    const work = new StageWork(backend);
    await provide(work);
    await work.studio.end();
    await backend?.close();
  },
  page: async ({ work }, provide) => {
    const page = await work.open();
    // Set on the context, so it also holds for the settings and other windows opened later.
    page.context().setDefaultTimeout(60_000);
    const errors: string[] = [];
    // Errors are gathered during the test and judged after it, so one thrown in passing fails a
    // test whose steps went well. This listens to the first window, not to those opened from it.
    page.on('pageerror', ({ message }) => errors.push(message));
    await provide(page);
    expect(errors).toEqual([]);
  },
});

// Outside a test, this triples the time limit of the whole file.
test.slow();

/**
 * Several buttons may share a name; the last in the document is taken. For a pattern, `exact` has
 * no effect.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).last();
/**
 * The same text may also stand in hidden elements, so those are filtered out before the first
 * match is taken.
 */
const sees = (page: Page, text: string | RegExp) =>
  expect(page.getByText(text).filter({ visible: true }).first()).toBeVisible();
const cardOf = (page: Page, id: string) => page.locator(`.react-flow__node[data-id="${id}"] .sn-title`);

async function closeDialog(page: Page): Promise<void> {
  // A dialog may have more than one button of this name; the first will do. Waiting until no
  // dialog is left keeps the next step from clicking into a closing one.
  await page.getByRole('dialog').getByRole('button', { name: '关闭', exact: true }).first().click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
}

test('the settings, the bin of deleted nodes, the help, English and a second window', async ({ page, work }) => {
  await button(page, '适应视图').click();
  await cardOf(page, 'ask').click();
  await page.keyboard.press('Delete');
  await expect(cardOf(page, 'ask')).toHaveCount(0);
  // The card goes at once, while the stored chapter may follow later, hence the poll.
  await expect.poll(() => work.chapter.interactions).toEqual([]);

  // The wait begins before the key is pressed; begun afterwards, it could miss a window that opens
  // quickly.
  const opening = page.context().waitForEvent('page');
  await page.keyboard.press('Control+,');
  const settings = await opening;
  const show = (section: string) => settings.getByRole('navigation').getByText(section, { exact: true }).last().click();
  for (const [section, text] of [
    ['快捷键', '保存到服务器'],
    ['性能', '自动保存节奏'],
    ['外部智能体 (MCP)', 'vantoro-studio'],
    ['密钥管理', '秘钥配置'],
    ['数据与安全', '回收池'],
  ] as const) {
    await show(section);
    await sees(settings, text);
  }
  await button(settings, '恢复').click();
  // The node is restored in the settings window and has to come back in the first window.
  await expect(cardOf(page, 'ask')).toHaveCount(1);
  await button(settings, '重置').click();
  await sees(settings, '已重置新手引导与提示');

  await show('关于与支持');
  for (const [index, title] of ['扩展开发文档', '扩展 API', '组件库'].entries()) {
    // The three buttons share one name and are told apart by their place: 0, 1 and 2 belong to the
    // titles in the order of the list. The dialog opens in the first window, not in the settings.
    await settings.getByRole('button', { name: '打开', exact: true }).nth(index).click();
    await expect(page.getByRole('dialog').first()).toContainText(title);
    await closeDialog(page);
  }

  await show('通用');
  await settings.getByText('English').click();
  // The language was changed in the other window and must reach this one; from here on the English
  // names apply.
  await expect(button(page, 'Export')).toBeVisible();
  await settings.close();
  await button(page, 'Menu').click();
  await page.getByRole('menuitem', { name: 'New Window' }).click();
  // The first window is passed as known, so the wait answers the new one.
  await sees(await work.studio.waitForPage([page]), 'Not signed in');
});

test('the tools of the story graph, the console, the monitor of a trial, and a bundle', async ({ page, work }) => {
  await foldAgentPanel(page);
  await button(page, '格式化布局').click();
  await button(page, '确认格式化').click();
  // This is where the scene stood before; any other place shows that the layout has moved it.
  await expect.poll(() => work.chapter.scenes[1]?.canvasPosition).not.toEqual({ x: 800, y: 0 });

  await page.keyboard.press('Control+f');
  await page.getByPlaceholder('查找节点').fill('dawn');
  await page.keyboard.press('Enter');
  await expect(cardOf(page, 'dawn')).toBeInViewport();
  await page.keyboard.press('Escape');

  await button(page, '适应视图').click();
  // Measures a point on the screen, which goes stale when the canvas moves, so both ends are
  // measured right before the drag.
  const part = (id: string, selector: string) =>
    centreOf(page.locator(`.react-flow__node[data-id="${id}"] ${selector}`));
  const dashes = () =>
    page.locator('.react-flow__edge-path').evaluateAll((lines) => lines.map((line) => line.style.strokeDasharray));
  // The way to a question without an answer is dashed, for nobody gets past it.
  await expect.poll(dashes).toEqual(['5, 4']);
  await page.locator('.react-flow__node[data-id="ask"]').getByRole('button', { name: '添加分支' }).click();
  await drag(page, await part('ask', '.source'), await part('dawn', '.story-node'));
  // The new branch adds a second line, and the question now has a way out, so neither line is
  // dashed.
  await expect.poll(dashes).toEqual(['', '']);

  await page.keyboard.press('Control+a');
  await sees(page, '批量属性');
  // The scene is clicked while everything is selected, so the menu offers what applies to the
  // whole group.
  await cardOf(page, 'storm').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '设置区域音乐' }).click();
  await sees(page, '批量设置区域背景音乐');
  await closeDialog(page);

  await page.keyboard.press('Escape');
  await cardOf(page, 'ask').click();
  await button(page, '添加组件 +').click();
  await page.getByRole('menuitem', { name: '语音与打字输入' }).click();
  await expect(page.getByRole('textbox', { name: '测试语句' })).toBeVisible();

  await page.keyboard.press('Control+`');
  await sees(page, 'OUTPUT');
  await page.keyboard.press('Alt+2');
  await sees(page, '试玩运行时数据');

  await page.keyboard.press('Control+Shift+S');
  // This test runs without a backend and signed out, so a submission ends at the request to sign
  // in.
  await sees(page, '请登录有投稿资格的账号');
  await page.keyboard.press('Control+s');
  await sees(page, '工程包导出完成');
});

test('the tools for media, and the viewer of animations', async ({ page, work }) => {
  const search = page.getByPlaceholder('搜索素材文件名...');
  // All searches share one field, so an option has to be used before the next call changes the
  // list.
  const find = async (name: string) => {
    await search.fill(name);
    return page.getByRole('option', { name }).first();
  };
  // Joins the names of all subfolders with commas. That is why the pattern below has [^,]*: it
  // keeps "keyed" and ".png" within one name, so that "keyed.tmp,cover.png" does not match.
  const pictures = () => readdirSync(join(work.folder, 'assets/images'), { recursive: true }).join();

  await page.locator('.chapter-list li').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '自动生成场景封面' }).click();
  await button(page, '开始提取').click();
  await expect(page.getByText('封面提取并配置完成')).toBeVisible({ timeout: 180_000 });
  await button(page, '完成').click();

  await (await find('cover.jpg')).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '去黑底' }).click();
  // A folder in which a picture is being written may go while the list is read.
  await expect(() => expect(pictures()).toMatch(/keyed[^,]*\.png/)).toPass();
  await (await find('cover.jpg')).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Web 优化转码' }).click();
  await button(page, /^开始优化转码/).click();
  await button(page, '完成').click({ timeout: 180_000 });
  // Read once without polling, since the button for a finished job has already been clicked.
  expect(pictures()).toContain('cover.optimized.');

  await (await find('square.pag')).dblclick();
  await expect(page.getByText('/ 00:02.0')).toBeVisible();
});

test.describe('signed in', () => {
  test.use({ isSignedIn: true });

  test('a spoken answer is tried out, and its record read', async ({ page }) => {
    await button(page, '适应视图').click();
    await cardOf(page, 'ask').click();
    // The question has no answer at first; without a branch there would be nothing for the spoken
    // words to hit.
    await page.locator('.inspector-pane').getByRole('button', { name: '添加分支' }).click();
    await button(page, '添加组件 +').click();
    await page.getByRole('menuitem', { name: '语音与打字输入' }).click();
    await button(page, '语音录音').click();

    await page.getByRole('button', { name: '按住说话进行测试' }).hover();
    // The button records while it is held, so press and release are sent apart, with the waits
    // between them.
    await page.mouse.down();
    // The test microphone only beeps now and then.
    await page.waitForFunction(() => (document.querySelector('.voice-levels i')?.clientHeight ?? 0) > 4);
    // Half a second more, so that some of the sound is in the recording before the button is
    // released.
    await page.waitForTimeout(500);
    await page.mouse.up();
    await sees(page, '转写文本：“就走这边”');
    await sees(page, '云端模型裁决命中 (dev-model)');

    await button(page, '作品与资产').click();
    // The recording is found by the words that were recognised in it, not by a file name known
    // beforehand.
    await page.getByPlaceholder('搜索素材文件名...').fill('就走这边');
    await page
      .getByRole('option', { name: /\.webm/ })
      .first()
      .dblclick();
    await sees(page, '语音识别调试');
    await sees(page, '本地后端总选第一项');
  });
});
