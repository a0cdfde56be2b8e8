/*
 * Plays the whole path of a new author in the browser: a work is built on the canvas, played,
 * edited while it plays, closed and opened again. The test is one long chain in which each step
 * needs the state that the one before has left, so the order can't change. Editing goes through
 * the page itself, while play goes through the device, whose buttons sit inside a frame and are
 * reached by their text.
 */
import type { Page } from '@playwright/test';
import { centreOf, clickInFrame, drag, dropFiles, makeClips } from './hand.ts';
import { expect, test } from './studio-app.ts';

/** The simulated device, played by hand. */
function createDevice(page: Page) {
  const frame = page.locator('iframe[title="试玩"]');
  const screen = frame.contentFrame();
  const button = (text: string) => screen.locator('.stage-entity.is-pressable', { hasText: text });
  return {
    screen,
    button,
    async press(text: string) {
      await expect(button(text)).toBeVisible();
      await clickInFrame(page, frame, button(text));
    },
  };
}

test('a new author makes a work of three films and plays it to both endings, also after an edit and a break', async ({
  page,
  studio,
}) => {
  // Gives the one long chain three times the usual time limit.
  test.slow();
  const cards = page.locator('.react-flow__node');
  const card = (name: string) => cards.filter({ hasText: name });
  const close = () => page.keyboard.press('Control+w');
  const reopen = () => page.getByRole('article').getByRole('button', { name: '未命名作品' }).first().click();

  await page.getByRole('button', { name: '开始创作' }).click();
  await expect(cards).toHaveCount(1);
  await page.getByRole('button', { name: '数值与道具' }).click();
  await page.getByRole('button', { name: '新增变量' }).first().click();
  await page.keyboard.type('硬币');
  await page.keyboard.press('Enter');

  // Three films, of which the first leads to a question with three answers.
  await dropFiles(page, makeClips(studio.folder), 800, 720);
  await expect(cards).toHaveCount(4);
  // The exit counts from 0 among the source handles of the card, so exit 2 of the question belongs
  // to 分支 3. A string target is another card; a pair of numbers is a point on the canvas.
  const connect = async (name: string, exit: number, target: [number, number] | string) => {
    const from = await centreOf(card(name).locator('.react-flow__handle.source').nth(exit));
    await drag(page, from, typeof target === 'string' ? await centreOf(card(target)) : target);
  };
  // Letting go over a free spot opens the menu from which the question is made and connected in
  // one step.
  await connect('雨夜', 0, [1250, 250]);
  await page.getByRole('menuitem', { name: '新建并自动连合交互' }).click();
  await page.getByRole('button', { name: '适应视图' }).click();
  const question = card('新交互分流');
  await question.getByRole('button', { name: '添加分支' }).click();
  await question.getByRole('button', { name: '添加分支' }).click();
  await expect(question).toContainText('分支 3');
  await connect('新交互分流', 0, '车站');
  await connect('新交互分流', 1, '海边');
  await connect('新交互分流', 2, '雨夜');
  // One edge leads from 雨夜 to the question and three lead from its answers: 1 + 3 = 4.
  await expect(page.locator('.react-flow__edge')).toHaveCount(4);

  // The last answer earns a coin and leads back; the first one takes a coin to be offered.
  await card('雨夜').click();
  await page.getByRole('switch', { name: '是否为起点' }).click();
  await card('车站').click();
  await page.getByRole('button', { name: '好结局' }).click();
  await question.click({ position: { x: 40, y: 10 } });
  await page.getByRole('button', { name: '选择后效果' }).last().click();
  await page.getByRole('button', { name: '添加效果' }).click();
  await page.getByLabel('效果 1 目标值').fill('1');
  // The first opens the list of the first answer, in which the second adds to it.
  await page.getByRole('button', { name: '添加条件' }).first().click();
  await page.getByRole('button', { name: '添加条件' }).nth(1).click();
  await page.getByLabel('条件 1 目标值').fill('1');
  await expect(question).toContainText('硬币+1');

  const device = createDevice(page);
  await page.getByRole('button', { name: '试玩', exact: true }).click();
  await device.press('开始');
  // The studio's shortcuts work on while the device has the focus.
  await page.keyboard.press('Control+k');
  await expect(page.getByPlaceholder('搜索命令…')).toBeVisible();
  await page.keyboard.press('Escape');
  // No coin has been earned yet, so 分支 1 with its condition of 1 stays hidden. 分支 3 then adds a
  // coin and leads back through 雨夜, after which 分支 1 can be pressed.
  await expect(device.button('分支 2')).toBeVisible();
  await expect(device.button('分支 1')).toBeHidden();
  await device.press('分支 3');
  await device.press('分支 1');
  await expect(device.screen.getByText('恭喜通关')).toBeVisible();

  // An edit shows at once, and the play-through goes on. The inspector is away while playing, so the edit is redone there.
  await page.getByRole('button', { name: '蓝图', exact: true }).click();
  await question.getByText('新交互分流').first().click();
  await page.getByRole('textbox', { name: '交互提示' }).fill('往哪里走？');
  await page.getByRole('button', { name: '蓝图', exact: true }).click();
  // Takes the new prompt back before play starts, so that Ctrl+Y can bring it in while the
  // question is on the screen. 分支 1 must still be there afterwards, which shows that the coin has
  // outlasted the edit.
  await page.keyboard.press('Control+z');
  await page.getByRole('button', { name: '试玩', exact: true }).click();
  await device.press('开始');
  await device.press('分支 3');
  await expect(device.button('分支 1')).toBeVisible();
  await expect(device.screen.getByText('往哪里走？')).toBeHidden();
  await page.keyboard.press('Control+y');
  await expect(device.screen.getByText('往哪里走？')).toBeVisible();
  await expect(device.button('分支 1')).toBeVisible();
  // 海边 was never marked as a good ending, unlike 车站, so this answer ends in failure.
  await device.press('分支 2');
  await expect(device.screen.getByText('挑战失败')).toBeVisible();

  await close();
  // The redone prompt must come back with the reopened work, not just live in the open editor.
  await reopen();
  await page.getByRole('button', { name: '试玩', exact: true }).click();
  await device.press('开始');
  await expect(device.screen.getByText('往哪里走？')).toBeVisible();
  await device.press('分支 2');
  await expect(device.screen.getByText('挑战失败')).toBeVisible();
});
