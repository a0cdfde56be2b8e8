import { centreOf, clickInFrame, drag, dropFiles, makeClips } from './hand.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

const test = base.extend({
  studio: async ({}, provide) => {
    const studio = await new StudioApp().start({ hints: true });
    await provide(studio);
    await studio.end();
  },
});

test('hints lead a newcomer to a played story; they stay done, and changed keys stay, over a restart', async ({
  studio,
}) => {
  test.slow();
  let { page } = studio;
  await page.getByRole('button', { name: '开始创作' }).click();
  const scene = () => page.locator('.react-flow__node').first();
  await expect(page.getByText('先跑通一条链路')).toBeVisible();
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  await page.setViewportSize({ width: 1280, height: 694 });
  await page.getByRole('button', { name: '不再提示' }).click({ trial: true });
  await page.setViewportSize(size);
  await scene().click();
  await dropFiles(page, makeClips(studio.folder, ['雨夜']), ...(await centreOf(scene())));
  await expect(scene()).toContainText('1s');

  // The connection is dropped where the bubble stood.
  const bubble = page.getByRole('tooltip', { name: '从锚点拖拽新建分支' });
  const [x, y] = await centreOf(bubble);
  await drag(page, await centreOf(scene().locator('[data-hint-target]')), [x - 80, y]);
  await page.getByRole('menuitem', { name: '新建并自动连合交互' }).click();
  await expect(page.locator('.react-flow__node').last()).toBeInViewport({ ratio: 0.99 });
  await expect(page.getByRole('tooltip', { name: '体验试玩与分支选择' })).toBeVisible();
  await page.locator('[data-hint-target]').click();
  const frame = page.locator('iframe').first();
  await clickInFrame(page, frame, frame.contentFrame().getByText('开始', { exact: true }));
  await expect(frame.contentFrame().getByText('分支 1')).toBeVisible();
  await expect(page.locator('.hint-bubble')).toHaveCount(0);

  // The device still has the focus.
  await page.keyboard.press('Alt+1');
  await expect(page.getByRole('button', { name: '蓝图', exact: true })).toHaveAttribute('aria-pressed', 'true');
  const opening = page.context().waitForEvent('page');
  await page.keyboard.press('F1');
  const settings = await opening;
  const row = settings.getByRole('group', { name: '切换专注模式' });
  await row.getByRole('button', { name: '修改' }).click();
  await settings.keyboard.press('Control+k');
  await expect(row.getByRole('status')).toContainText('命令面板');
  await settings.keyboard.down('Escape').catch(() => undefined);
  await expect.poll(() => settings.isClosed()).toBe(true);
  const agent = () => page.getByRole('button', { name: 'AI 助手' });
  await page.keyboard.press('Control+k');
  await expect(agent()).toHaveAttribute('aria-pressed', 'false');

  await studio.stop('SIGTERM');
  ({ page } = await studio.start({ hints: true }));
  await page.getByRole('button', { name: '未命名作品' }).click();
  await expect(agent()).toHaveAttribute('aria-pressed', 'true');
  await scene().click();
  await page.keyboard.press('Control+k');
  await expect(agent()).toHaveAttribute('aria-pressed', 'false');
  await expect(page.locator('.hint-bubble, .canvas-onboarding')).toHaveCount(0);
});
