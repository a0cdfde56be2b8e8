import { once } from 'node:events';
import { cpSync, readFileSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { chromium, type Page } from '@playwright/test';
import { buildConnection, buildInteraction } from '#schema/testing/work-builder.ts';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { clickInFrame, foldAgentPanel } from './hand.ts';
import { createFileServer } from './player-export.ts';
import { StageWork } from './stage-work.ts';
import { test as base, expect } from './studio-app.ts';

const test = base.extend<{ work: StageWork }>({
  work: async ({}, provide) => {
    const work = new StageWork();
    await provide(work);
    await work.studio.end();
  },
});

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

/** A question before that of the game: only a story that goes on where it stood gets past it without an answer. */
function withGate(chapter: Record<string, unknown>) {
  const entity = {
    id: 'on',
    type: 'button',
    visual: { text: '上船' },
    triggerBinding: { mode: 'output', outputId: 'on' },
  };
  const stage = { outputs: [{ id: 'on', name: '上船' }], entities: [entity] };
  const gate = buildInteraction('gate', { stage, timeoutSeconds: -1, canvasPosition: { x: 400, y: -300 } });
  return {
    ...chapter,
    interactions: [gate, ...(chapter.interactions as object[])],
    connections: [buildConnection('storm', 'loop', 'gate'), buildConnection('gate', 'option-on', 'ask')],
  };
}

test('an author makes a mini-game from its starter, changes it while it plays, and ships it', async ({ work }) => {
  test.slow();
  const page = await work.open({ outputs: [{ id: 'on', name: '继续' }] }, withGate);
  const read = (path: string) => readFileSync(join(work.folder, path), 'utf8');
  const device = page.locator('iframe[title="试玩"]');
  const screen = device.contentFrame();
  const logged = (text: string | RegExp) => page.getByText(text).last();
  /** Presses what leads there: the simulator starts anew whenever its tab comes back. */
  const playUntil = async (goal: string, steps: RegExp) => {
    await button(page, '试玩').click();
    await expect(async () => {
      const next = (await screen.getByText(steps).elementHandles()).at(-1);
      if (await next?.isVisible()) {
        await clickInFrame(page, device, next!);
        // Another click would reach what comes after it.
        await next!.waitForElementState('hidden', { timeout: 10_000 });
      }
      await expect(screen.getByText(goal)).toBeVisible({ timeout: 500 });
    }).toPass({ intervals: [100] });
  };
  await foldAgentPanel(page);

  await test.step('it is created, mounted on a question and set up', async () => {
    await page.keyboard.press('Control+`');
    await button(page, '扩展').click();
    await button(page, /^已安装/).click();
    await button(page, '创建扩展…').click();
    await page.getByLabel('扩展名称').fill('jump');
    await page.getByText('Vue 互动小游戏').click();
    await button(page, '创建').click();
    await expect(logged('运行扩展已就绪 jump')).toBeVisible();

    await button(page, '蓝图').click();
    await page.locator('.react-flow__node[data-id="ask"] .sn-title').click();
    await button(page, /添加组件/).click();
    await page.getByText('jump', { exact: true }).click();
    await page.getByRole('spinbutton', { name: '金格分数' }).fill('77');
    await page.keyboard.press('Enter');
    await playUntil('金格 77', /^(开始游戏|开始|上船)$/);
  });

  await test.step('the skin preview follows the pane beside it, which leaves the mounted game alone', async () => {
    await button(page, '皮肤预览').click();
    await page.getByTitle('选择此视口渲染的模块').click();
    for (const name of ['第三方扩展', 'jump', 'minigame']) await page.getByRole('menuitem', { name }).click();
    const preview = page.locator('.skin-surface iframe').contentFrame();
    await expect(preview.getByText('金格 50')).toBeVisible();
    await expect(page.getByText('正在载入预览')).toBeHidden();
    await page.getByRole('spinbutton', { name: '金格分数' }).fill('61');
    await page.keyboard.press('Enter');
    await expect(preview.getByText('金格 61')).toBeVisible();
  });

  /** Replaces a line of the open file, by its number, and saves. */
  const retype = async (line: number, text: string) => {
    await page.locator('.viewer .view-line').first().click();
    await page.keyboard.press('Control+g');
    await page.keyboard.type(`${line}\n`);
    await page.keyboard.press('Shift+End');
    await page.keyboard.insertText(text);
    // Over the bracket that the editor has closed by itself.
    await page.keyboard.press('Shift+End');
    await page.keyboard.insertText(' ');
    await page.keyboard.press('Control+s');
  };
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  const lines = read('extensions-dev/ext.dev.jump/MinigameView.vue').split('\n');
  const heading = lines.findIndex((line) => line.includes('<h2>')) + 1;

  await test.step('an edit plays at the same node with the same settings, and a slip leaves it playing', async () => {
    cpSync(join(work.folder, 'assets/images/moth.webp'), join(work.folder, 'extensions-dev/ext.dev.jump/图.webp'));
    await button(page, '作品与资产').click();
    await button(page, '目录树列表视图').click();
    for (const name of ['extensions-dev', 'ext.dev.jump', 'MinigameView.vue']) await row(name).click();
    await retype(heading, '<h2><img src="图.webp" height="24" alt="灯" />跳过海峡</h2>');
    await button(page, '试玩').click();
    await expect(screen.getByText('跳过海峡')).toBeVisible();
    await expect(screen.getByText('金格 77')).toBeVisible();
    await expect(screen.getByAltText('灯')).not.toHaveJSProperty('naturalWidth', 0);

    await button(page, '作品与资产').click();
    await row('MinigameView.vue').click();
    await retype(heading, '<h2>{{ 1 + }}</h2>');
    await expect(logged(new RegExp(`加载失败：MinigameView.vue: .*第 ${heading} 行`))).toBeVisible();
    await playUntil('跳过海峡', /^(继续游戏|开始)$/);
  });

  await test.step('reopening changes nothing', async () => {
    await button(page, '清空').click();
    await page.keyboard.press('Control+w');
    await expect(page.getByRole('article')).toBeVisible();
    // The work brings its last good sources back.
    rmSync(join(work.folder, 'extensions-dev/ext.dev.jump/MinigameView.vue'));
    const stored = () =>
      ['main.json', 'runtime-extensions.json', 'resources.json'].map((path) => JSON.parse(read(path)));
    const before = stored();
    await page.getByRole('article').getByRole('button').first().click();
    await expect(page.locator('.react-flow__node').first()).toBeAttached();
    await page.keyboard.press('Control+`');
    await expect(logged('运行扩展已就绪 jump')).toBeVisible();
    expect(stored()).toEqual(before);
  });

  await test.step('it plays in a web export', async () => {
    await button(page, '导出').click();
    await page.getByRole('menuitem', { name: /Web 网页发布包/ }).click();
    await expect(page.getByRole('dialog')).toContainText('jump');
    await button(page, '开始导出构建').click();
    await expect(button(page, '完成')).toBeVisible({ timeout: 300_000 });
    expect(read('build/dist/bundle.json')).not.toMatch(/MinigameView\.vue|sourceMappingURL/);

    const server = createFileServer(join(work.folder, 'build/dist')).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const browser = await chromium.launch({ executablePath: findTestBrowser() });
    try {
      const player = await browser.newPage();
      await player.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
      for (const step of ['开始游戏', '上船']) await player.getByText(step, { exact: true }).click();
      await expect(player.getByText('跳过海峡')).toBeVisible();
      await expect(player.getByText('金格 77')).toBeVisible();
      await expect(player.getByAltText('灯')).not.toHaveJSProperty('naturalWidth', 0);
    } finally {
      await browser.close();
      server.close();
    }
  });
});
