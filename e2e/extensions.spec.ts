import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from '@playwright/test';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { connectOwnModel } from './agent-panel.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

const test = base.extend({
  studio: async ({ backend }, provide) => {
    const studio = new StudioApp();
    studio.copySample();
    // The work comes from somebody else, with an editor extension in it.
    write(studio, 'gift/manifest.json', JSON.stringify(GIFT_MANIFEST));
    write(studio, 'gift/index.tsx', giftSource('你好'));
    await provide(await studio.start({ args: ['--project', 'work'], env: { VTS_API_BASE: backend.url } }));
    await studio.end();
  },
});

test.use({ launchOptions: { executablePath: findTestBrowser() } });

const GIFT_MANIFEST = {
  id: 'ext.friend.gift',
  publisher: 'friend',
  name: '礼物',
  version: '1.0.0',
  description: '',
  main: './index.tsx',
  engines: { studio: '*' },
};

const giftSource = (greeting: string) => `
const { createElement: h } = globalThis.__VTS_EXTENSION_REACT__;
const { StudioButton } = globalThis.__VTS_EXTENSION_UI__;
export function activate(host) {
  const id = 'ext.friend.gift';
  host.commandRegistry.register({ id, run: () => { document.body.dataset.gift = host.api.get('graph.createScene').id; } });
  host.statusBarRegistry.register({ id, order: 1, render() { throw new Error('坏了'); } });
  host.panelRegistry.register({ id, order: 99, icon: '礼', getLabel: () => '礼物面板', render: ({ snapshot }) => (
    <StudioButton onClick={() => host.commandRegistry.execute(id, {})}>${greeting}，{snapshot.chapters.length} 章</StudioButton>
  ) });
}`;

const sourcePath = (studio: StudioApp, path: string) => join(studio.folder, 'work/extensions-dev', path);

function write(studio: StudioApp, path: string, text: string): void {
  mkdirSync(dirname(sourcePath(studio, path)), { recursive: true });
  writeFileSync(sourcePath(studio, path), text);
}

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).last();

test('a received editor extension waits for a yes; it follows its sources, and is packed, installed and removed', async ({
  page,
  studio,
}) => {
  test.slow();
  const showList = async () => {
    await page.getByRole('button', { name: '扩展', exact: true }).click();
    await button(page, /^已安装/).click();
  };
  const rows = page.getByRole('listitem', { name: '礼物' });
  await showList();
  await expect(rows.getByRole('checkbox')).not.toBeChecked();
  await expect(button(page, '礼物面板')).toHaveCount(0);
  await rows.getByRole('checkbox').click();
  await button(page, '礼物面板').click();
  await button(page, /你好，\d 章/).click();
  await expect(page.locator('body')).toHaveAttribute('data-gift', 'graph.createScene');
  write(studio, 'gift/index.tsx', giftSource('再见'));
  await expect(button(page, /再见/)).toBeVisible();

  await showList();
  await rows.getByTitle('礼物').click();
  await button(page, '打包为 zip').click();
  const zip = join(studio.folder, 'work/build/extensions/ext.friend.gift-1.0.0.zip');
  await expect(page.getByText(`已打包到 ${zip}`)).toBeVisible();
  await page.keyboard.press('Escape');
  await rows.getByRole('checkbox').click();
  await expect(button(page, '礼物面板')).toHaveCount(0);

  studio.choose([zip]);
  await button(page, '安装扩展').click();
  await expect(button(page, '礼物面板')).toBeVisible();
  await rows.getByRole('button', { name: '删除' }).last().click();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await expect(button(page, '礼物面板')).toHaveCount(0);
  await expect.poll(() => existsSync(join(studio.userData, 'extensions/ext.friend.gift'))).toBe(false);
});

test('the agent writes, compiles and previews an extension, the bench shows it, and undoing the task takes it back', async ({
  page,
  studio,
  backend,
  browser,
}) => {
  test.slow();
  await connectOwnModel(page, backend);

  const [folderSlug, extensionId] = ['hud', 'ext.author.hud'];
  const view = '<template><p style="color: gold; font-size: 40px">潮水 1</p></template>';
  const step = (name: string, parameters: object) => ({ calls: [{ name, arguments: parameters }] });
  backend.scriptAgent([
    step('extensions_createDev', { folderSlug, name: '潮水', templateType: 'runtime-overlay' }),
    step('extensions_writeFile', { folderSlug, fileName: 'OverlayView.vue', content: view }),
    step('extensions_compile', { folderSlug }),
    step('preview_openExtension', { extensionId }),
    { text: '做好了' },
  ]);
  await page.locator('.agent-composer textarea').fill('做一个悬浮层');
  await page.keyboard.press('Enter');
  for (const asked of [folderSlug, '预览扩展视图']) {
    await expect(page.getByLabel('待确认操作')).toContainText(asked);
    await button(page, '允许一次').click();
  }
  const answer = page.locator('.agent-msg.is-assistant').last();
  await expect(answer).toContainText('做好了');
  const shown = page.frameLocator('iframe:visible');
  await expect(shown.getByText('潮水 1')).toBeVisible();

  const { url } = (await page.evaluate(() => vantoroDesktop!.extDebugServer.getInfo()))!;
  expect(studio.output).not.toContain(new URL(url).search);
  const bench = await browser.newPage();
  await bench.goto(url);
  await bench.getByRole('combobox', { name: '扩展' }).selectOption(extensionId);
  await expect(bench.getByText('潮水 1')).toBeVisible();

  // The author goes on by hand: the simulator shows each save where it stands.
  await page.getByRole('button', { name: '试玩', exact: true }).click();
  await shown.getByRole('button', { name: '开始' }).press('Space');
  await expect(shown.getByText('潮水 1')).toBeVisible();
  const player = await page.locator('iframe:visible').elementHandle();
  write(studio, 'hud/OverlayView.vue', view.replace('潮水 1', '潮水 2'));
  await expect(shown.getByText('潮水 2')).toBeVisible();
  expect(await player.isVisible()).toBe(true);

  await button(page, '撤销此轮修改').click();
  await button(page, '确认撤销').click();
  await expect(answer).toContainText('已撤销本轮修改');
  expect(existsSync(sourcePath(studio, 'hud/manifest.json'))).toBe(false);
  await page.keyboard.press('ControlOrMeta+s');
  await expect
    .poll(() => readFileSync(join(studio.folder, 'work/runtime-extensions.json'), 'utf8'))
    .not.toContain(extensionId);
});
