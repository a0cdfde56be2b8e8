// A copy of the sample goes out through the dialogs, and what comes out is tried by programs that know nothing of the studio.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { chromium, devices, type Page } from '@playwright/test';
import { strFromU8, unzipSync } from 'fflate';
import { NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { findOnSearchPath } from '../studio/desktop/pipeline/installation.ts';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { DEV_SIGN_IN } from '../tools/dev-backend/server.ts';
import { lengthenCountdowns, shrinkFilms } from './hand.ts';
import { createFileServer } from './player-export.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

const TITLE = '灯塔熄灭之夜';
/** The first export of a machine also builds the program that it carries. */
const FINISHED = { timeout: 300_000 };

const test = base.extend<{ work: string }>({
  studio: async ({ backend }, provide) => {
    const studio = new StudioApp();
    studio.copySample('作品 #1');
    shrinkFilms(join(studio.folder, '作品 #1/assets/films'));
    lengthenCountdowns(join(studio.folder, '作品 #1'));
    await studio.start({ args: ['--project', '作品 #1'], env: { VTS_API_BASE: backend.url } });
    studio.page.setDefaultTimeout(60_000);
    await provide(studio);
    await studio.end();
  },
  work: ({ studio }, provide) => provide(join(studio.folder, '作品 #1')),
});

const TOOLS = ['go', 'makensis', 'apktool', 'aapt', 'apksigner', 'zipalign'];
test.skip(!TOOLS.every((name) => findOnSearchPath(name)), `needs ${TOOLS.join(', ')}`);

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function openExport(page: Page, target: RegExp): Promise<void> {
  await button(page, '导出').click();
  await page.getByRole('menuitem', { name: target }).click();
}

async function pickIcon(page: Page, row: string): Promise<void> {
  await page.getByRole('group', { name: row }).getByRole('button').first().click();
  await page.getByRole('textbox', { name: /^搜索/ }).last().fill('cover');
  await page.locator('.popover-panel').getByRole('button', { name: /cover/ }).click();
}

/** Fails at once, with its words, when the export does. */
async function exportEnds(page: Page): Promise<void> {
  const failure = page.getByRole('dialog').getByRole('alert');
  await expect(button(page, '完成').or(failure)).toBeVisible(FINISHED);
  await expect(failure).toHaveText([]);
}

/** Wins the sample's mini-game. The page itself lets go, since a release from here would come late on a busy machine. */
async function strikeMatch(player: Page): Promise<void> {
  await player.getByRole('button', { name: '划火柴' }).evaluate((game) => {
    const releaseInZone = () => game.matches('.striking.in-zone') && game.dispatchEvent(new Event('pointerup'));
    new MutationObserver(releaseInZone).observe(game, { attributes: true });
    game.dispatchEvent(new Event('pointerdown'));
  });
}

test('the website plays to both endings from a sub-folder, and holds nothing but the work', async ({
  page,
  studio,
  work,
}) => {
  const film = join(work, 'assets/films/lamp.mp4');
  const whole = readFileSync(film);
  writeFileSync(film, 'no film');
  await openExport(page, /Web 网页发布包/);
  await button(page, '详细参数配置').click();
  await button(page, '高级').click();
  await page.getByRole('spinbutton', { name: '质量因子 CQ' }).fill('20');
  await button(page, '开始导出构建').click();
  await expect(page.getByRole('alert')).toContainText(/lamp\.mp4[^]*灯室|灯室[^]*lamp\.mp4/, FINISHED);

  writeFileSync(film, whole);
  writeFileSync(join(work, 'build/dist/app-config.json'), '{"projectKey": "secret"}');
  await button(page, '重新设置').click();
  await button(page, '开始导出构建').click();
  await exportEnds(page);
  const archive = join(work, `build/${TITLE}-web.zip`);
  const bytes = readFileSync(archive);
  const files = unzipSync(bytes);
  const names = Object.keys(files);
  expect(names.filter((name) => name.endsWith('.mp4'))).toHaveLength(5);
  expect(names.filter((name) => /^\.|app-config/.test(name))).toEqual([]);
  expect(names).toEqual(expect.arrayContaining(['Vantoro Web Launcher.exe', '双击启动(Windows).bat']));
  expect(readFileSync(join(work, '.HV/media-recipe.json'), 'utf8')).toContain('"customVideoCq": 20');
  expect(existsSync(join(work, 'build/dist/app-config.json'))).toBe(false);
  await expect(page.getByRole('dialog')).toContainText(join(work, `build/${TITLE}-Web独立播放版`));

  await button(page, '完成').click();
  await openExport(page, /Web 网页发布包/);
  await button(page, '详细参数配置').click();
  await button(page, '720P').click();
  await button(page, '开始导出构建').click();
  await button(page, '取消导出').click();
  await expect(page.getByRole('alert')).toHaveText('导出已被用户手动取消', FINISHED);
  expect(readFileSync(archive).equals(bytes)).toBe(true);
  expect(readdirSync(join(work, 'build')).toSorted()).toEqual(['dist', `${TITLE}-Web独立播放版`, `${TITLE}-web.zip`]);

  const site = join(studio.folder, 'site');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(site, 'works/灯塔', name)), { recursive: true });
    writeFileSync(join(site, 'works/灯塔', name), content);
  }
  const server = createFileServer(site).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const browser = await chromium.launch({ executablePath: findTestBrowser() });
  const play = async (device: string, press: 'click' | 'tap', choices: string[], ending: string) => {
    const player = await browser.newPage(devices[device]);
    const troubles: string[] = [];
    player.on('pageerror', ({ message }) => troubles.push(message));
    player.on('response', (answer) => answer.status() >= 400 && troubles.push(answer.url()));
    await player.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/works/灯塔/`);
    await expect(player).toHaveTitle(TITLE);
    const onStage = (text: string) => player.locator('.stage-entity', { hasText: text });
    for (const choice of ['开始', ...choices]) await onStage(choice)[press]();
    if (choices.includes('划燃火柴')) await strikeMatch(player);
    await expect(onStage(ending)).toBeVisible(FINISHED);
    expect(troubles).toEqual([]);
  };
  try {
    await Promise.all([
      play('Desktop Chrome', 'click', ['去桌上找火柴', '抓住', '划燃火柴'], '天亮了'),
      play('Pixel 7 landscape', 'tap', ['直接跑上灯室', '敲响雾钟'], '灯没有亮'),
    ]);
  } finally {
    await browser.close();
    server.close();
  }
});

test("the Android package satisfies Android's own tools, under the author's names", async ({ page, work }) => {
  await openExport(page, /Android/);
  await button(page, '请先登录创作者账号').click();
  await page.getByRole('dialog').last().getByRole('textbox').first().fill('dev');
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${DEV_SIGN_IN.password}\n`);
  await expect(button(page, '打包 APK')).toBeVisible();

  await button(page, '详细参数配置').click();
  await page.getByRole('textbox', { name: '应用包名' }).fill('lighthouse');
  await button(page, '快速概览').click();
  await button(page, '打包 APK').click();
  await expect(page.getByRole('alert')).toContainText('格式错误');
  await page.getByRole('textbox', { name: '应用包名' }).fill('org.example.lighthouse');
  await pickIcon(page, '软件图标');
  await button(page, '计费秘钥').click();
  await page.getByText(/^正式包/).click();
  await page.getByTitle('版本名 VersionName').fill('1.2/beta');
  await page.getByTitle(/VersionCode/).fill('7');
  await button(page, '打包 APK').click();
  await exportEnds(page);

  const apk = join(work, `build/apk/${TITLE}-1.2_beta.apk`);
  execFileSync('apksigner', ['verify', apk]);
  execFileSync('zipalign', ['-c', '4', apk]);
  const badging = execFileSync('aapt', ['dump', 'badging', apk], { encoding: 'utf8' });
  expect(badging).toContain("package: name='org.example.lighthouse' versionCode='7' versionName='1.2/beta'");
  expect(badging).toContain(`application-label:'${TITLE}'`);
  expect(badging).toContain("launchable-activity: name='com.vantoro.base.MainActivity'");
  const files = unzipSync(readFileSync(apk));
  expect(Buffer.from(files[/icon='(.+?)'/.exec(badging)![1]!]!).readUInt32BE(16)).toBe(512);
  expect(JSON.parse(strFromU8(files['assets/public/app-config.json']!))).toMatchObject({
    screenOrientation: 'landscape',
    projectKey: 'project-key-of-key-1',
  });
  expect(JSON.parse(strFromU8(files['assets/public/bundle.json']!)).exportOptions.hasAppConfig).toBe(true);
  expect(Object.keys(files)).toContain('assets/public/index.html');
  expect(readdirSync(join(work, 'build'))).toEqual(['apk', 'dist']);
  expect(existsSync(join(work, 'build/dist/app-config.json'))).toBe(false);
});

test("the Windows application and its installer bear the work's name, icon and version", async ({ page, work }) => {
  await openExport(page, /Windows 桌面应用/);
  await button(page, '修改详细参数与证书配置').click();
  await pickIcon(page, '应用图标');
  await page.getByRole('checkbox', { name: /同步生成安装包/ }).check();
  await button(page, '生成签名证书').click();
  await expect(page.getByText(/^已生成自签证书：CN=com.vantoro.game.samplelighthouse/)).toBeVisible();
  await page.getByRole('textbox', { name: '版本号' }).fill('2.3.4');
  await button(page, '打包 Windows 应用').click();
  await exportEnds(page);

  const output = join(work, 'build/desktop');
  expect(readdirSync(output)).toEqual([TITLE, `${TITLE}-2.3.4-setup.exe`]);
  const program = NtExecutable.from(readFileSync(join(output, TITLE, `${TITLE}.exe`)), { ignoreCert: true });
  const { entries } = NtExecutableResource.from(program);
  expect(Resource.VersionInfo.fromEntries(entries)[0]!.getStringValues({ lang: 1033, codepage: 1200 })).toMatchObject({
    ProductName: TITLE,
    FileVersion: '2.3.4.0',
  });
  expect(Resource.IconGroupEntry.fromEntries(entries)[0]!.icons).toHaveLength(6);
  const largestIcon = entries.findLast(({ type }) => type === 3)!.bin;
  expect(readFileSync(join(output, `${TITLE}-2.3.4-setup.exe`)).includes(Buffer.from(largestIcon))).toBe(true);
  await expect(page.getByRole('log')).toContainText('签名证书: CN=');
});

test('the macOS application holds the player, the work and a program that may run', async ({ page, work }) => {
  await openExport(page, /macOS 桌面应用/);
  await button(page, '打包 macOS 应用').click();
  await exportEnds(page);
  await expect(page.getByRole('log')).toContainText('需在 macOS 构建机上重新签名与公证');

  const contents = join(work, 'build/desktop', TITLE, 'Vantoro Game.app/Contents');
  const program = join(contents, 'MacOS/Vantoro Game');
  expect(readFileSync(program).readUInt32BE(0)).toBe(0xcafebabe);
  expect(statSync(program).mode & 0o111).toBe(0o111);
  const resources = join(contents, 'Resources');
  expect(JSON.parse(readFileSync(join(resources, 'game-host.json'), 'utf8'))).toMatchObject({ title: TITLE });
  expect(readFileSync(join(resources, 'player/index.html'), 'utf8')).toContain(`<title>${TITLE}</title>`);
  expect(readdirSync(join(resources, 'game-dist/assets')).filter((name) => name.endsWith('.mp4'))).toHaveLength(5);
});
