/*
 * Builds interactions through the editor's side panels and checks them by playing them in the
 * trial and by reading the saved chapter. One test wires a counter button to a hidden picture,
 * sends the stage through a preset and taps it; the other visits the loading screen and an ending
 * from the screens pane. Both go through pick for menus and through clickInFrame for what lies in
 * the trial's iframe.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test as base, type Page } from '@playwright/test';
import { buildConnection } from '#schema/testing/work-builder.ts';
import { clickInFrame } from './hand.ts';
import { StageWork } from './stage-work.ts';
import { expect } from './studio-app.ts';

const test = base.extend<{ work: StageWork }>({
  work: async ({}, provide) => {
    const work = new StageWork();
    await provide(work);
    await work.studio.end();
  },
});

/**
 * Exact, so a short name such as 插入 doesn't also match longer ones; a regular expression is
 * matched as it is. Where part of a name has to do, the tests ask the page directly.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const trialOf = (page: Page) => page.locator('iframe[title="本幕试用"]');

/**
 * The entry is looked for in open menus and the last match is taken, so the same words further up
 * don't get in the way.
 */
async function pick(page: Page, menu: string, entry: string): Promise<void> {
  await button(page, menu).click();
  await page.getByRole('menu').getByText(entry).last().click();
}

test('three taps reveal a picture, also after the stage has been saved as a preset and inserted', async ({ work }) => {
  // Written before the app starts. The preset holds one output and no sticker, and the menu lists
  // it by the name inside, 左边, not by its file name.
  const presets = join(work.folder, '舞台交互预制件');
  mkdirSync(presets, { recursive: true });
  const exits = { name: '左边', stage: { entities: [], outputs: [{ id: 'left', name: '左' }] } };
  writeFileSync(join(presets, 'exits.stage-preset.json'), JSON.stringify(exits));
  // Hangs on the output with the id go. It must still be there after a preset with an output of
  // the same id has been inserted.
  const wayOn = buildConnection('ask', 'option-go', 'dawn');
  // The list replaces the one that open built, so the way from the storm to the question is given
  // again.
  const page = await work.open({ outputs: [{ id: 'go', name: '天亮' }] }, (chapter) => ({
    ...chapter,
    connections: [buildConnection('storm', 'loop', 'ask'), wayOn],
  }));
  await work.showStage();
  await button(page, /本画面局部变量/).click();
  await page.getByLabel('新局部变量名').fill('taps');
  await page.keyboard.press('Enter');

  await pick(page, '添加组件 (Add Component)', '图片道具贴片');
  await page.getByRole('group', { name: '图片资产' }).getByRole('button').click();
  await page.getByPlaceholder('搜索图片资源').fill('cover');
  await page.getByText('cover.jpg').click();
  // The picture starts hidden and is shown by its own receiver once the variable meets the
  // condition with 3.
  await button(page, '显示规则').click();
  await pick(page, '默认显示', '初始隐藏');
  await button(page, '信号总线与微交互').click();
  await button(page, '添加响应').click();
  await pick(page, '监听来源', '变量条件达标');
  await page.getByLabel('比较值').fill('3');
  await pick(page, '动作类型', '显现实体');

  await pick(page, '添加组件 (Add Component)', '按钮贴片');
  // The button displays the variable and changes it with each click, so its text tells how often
  // it was tapped.
  await button(page, '联动变量显示').click();
  await button(page, '信号总线与微交互').click();
  await button(page, '添加发射').click();
  await page.getByText('附加运算:').click();

  await pick(page, '画面操作', '保存预制件');
  // The name begins with a dot, as hidden files do on Unix, and must be offered in the menu all
  // the same.
  await page.keyboard.type('.三下');
  await page.keyboard.press('Enter');
  await expect(page.getByText('已成功保存为舞台交互预制件: .三下')).toBeVisible();
  await pick(page, '画面操作', '清空画面');
  await page.getByRole('dialog').getByRole('button', { name: /清空/ }).click();
  for (const name of ['左边', '.三下']) {
    await pick(page, '画面操作', name);
    await button(page, '插入').click();
  }
  await expect(page.locator('[data-sticker-row]')).toHaveCount(2);

  await page.getByRole('button', { name: '试用本幕' }).click();
  await button(page, '播放 (Space)').click();
  // Evaluated anew at each use. The list of one text also proves that the picture is still hidden:
  // the taps at 0, 1 and 2 make three, and then two stickers are visible.
  const shown = trialOf(page).contentFrame().locator('.stage-entity:visible');
  for (const count of ['0', '1', '2']) {
    await expect(shown).toHaveText([count]);
    await clickInFrame(page, trialOf(page), shown);
  }
  await expect(shown).toHaveCount(2);
  const outputs = () => work.chapter.interactions[0]!.stage!.outputs.map(({ id }) => id);
  // The stage's own output keeps its id. The inserted ones, left and the preset's copy of go, get
  // new ids, so the connection to the dawn stays unambiguous.
  await expect.poll(outputs).toEqual(['go', ...Array<unknown>(2).fill(expect.stringContaining('out-'))]);
  expect(work.chapter.connections).toContainEqual(expect.objectContaining(wayOn));
});

test('the screens pane leads to the loading screen, whose boot is played through, and to an ending', async ({
  work,
}) => {
  const page = await work.open();
  await button(page, '开始与结局').click();
  await button(page, '编辑画面').click();
  await button(page, '播放 (Space)').click();
  await expect(page.getByText('请点击画面中的开始按钮')).toBeVisible();
  await clickInFrame(page, trialOf(page), trialOf(page).contentFrame().getByText(/^开始/));
  await expect(page.getByText('预览完成 · 未进入剧情')).toBeVisible();

  await button(page, '开始与结局').click();
  await button(page, /^好结局/).click();
  await button(page, '编辑排版').click();
  // The ending opens in a trial, which has to be left before a sticker can be selected.
  await page.getByRole('button', { name: '退出试用' }).click();
  await page.locator('[data-stage-monitor-entity]').last().click();
  // The name field shows that the sticker is selected, which the shortcut for a copy depends on.
  await expect(page.getByRole('textbox', { name: '组件名称' })).toBeVisible();
  await page.keyboard.press('Control+d');
  await expect.poll(() => work.chapter.scenes[1]!.endingStage?.victory?.entities.at(-1)?.name).toMatch(/副本$/);
});
