/*
 * Drives the studio through Playwright against a development backend: sign-in and its loss, the
 * notice and installer of an update, and account upkeep, credits and cloud downloads. The fixture
 * hands over a studio that is not running, and a test starts it itself, since the launch takes
 * values such as the backend's address or the copied work. A fault or canned answer is set on the
 * backend first, then the page acts, and the result is read on the page or on the disk. After a
 * restart the page has to be taken from the studio again, because the earlier one went with its
 * process.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DEV_ASSET_KEY, DEV_TOKEN } from '../tools/dev-backend/server.ts';
import { expect, StudioApp, test as base } from './studio-app.ts';

/** A studio with a backend of its own, not yet started. */
const test = base.extend({
  // Handing the studio over before it starts leaves a test time to copy a work or write into the
  // user data folder. What follows provide runs once the test is over.
  studio: async ({}, provide) => {
    const studio = new StudioApp();
    await provide(studio);
    await studio.end();
  },
});

test('an author signs in, stays signed in over a restart, and loses the session to another device', async ({
  studio,
  backend,
}) => {
  test.slow();
  const start = () => studio.start({ env: { VTS_API_BASE: backend.url } });
  await start();
  await studio.page.getByRole('button', { name: '立即登录' }).press('Enter');
  await studio.page.keyboard.type('dev');
  await studio.page.keyboard.press('Tab');
  // The newline is typed as Enter and submits the form.
  await studio.page.keyboard.type('wrong\n');
  await expect(studio.page.getByRole('alert')).toHaveText('用户名或密码错误');
  await expect(studio.page.getByPlaceholder('请输入密码')).toBeFocused();
  // The focus is back in the password field, so selecting all replaces the wrong password instead
  // of adding to it.
  await studio.page.keyboard.press('Control+A');
  await studio.page.keyboard.type('dev-password\n');
  await expect(studio.page.getByText('@dev')).toBeVisible();

  await studio.page.getByRole('button', { name: '开始创作' }).click();
  await studio.page.getByRole('button', { name: /可用积分/ }).click();
  await expect(studio.page.getByRole('dialog').getByRole('listitem')).toHaveCount(20);

  studio.main.kill('SIGTERM');
  await once(studio.main, 'exit');
  // Chromium writes its debugging port into this file. One left behind would name the port of the
  // ended process.
  rmSync(join(studio.userData, 'browser/DevToolsActivePort'), { force: true });
  await start();
  const { page } = studio;
  await expect(page.getByText('@dev')).toBeVisible();

  backend.setFault('401', '/api/auth/me');
  // The page sends the request itself, so the 401 arrives now and not whenever the studio next
  // asks for the account.
  await page.evaluate(() => fetch('/api/auth/me'));
  await expect(page.getByText('账号已在其他设备登录，当前设备已下线，请重新登录')).toBeVisible();
  // Lifted before the next sign-in, which would otherwise meet the same 401.
  backend.setFault(null, '/api/auth/me');
  await page.getByRole('button', { name: '微信扫码登录' }).click();
  // Looks through all contexts, since the scan window need not share the context of the main page.
  const pages = () => studio.browser.contexts().flatMap((context) => context.pages());
  const findScan = () => pages().find((other) => other.url() === `${backend.url}/dev/wechat`);
  await expect.poll(findScan).toBeDefined();
  await findScan()!.getByRole('link').click();
  await expect(page.getByText('@dev')).toBeVisible();
  // The scan window has to close by itself, which leaves the main page alone in the list.
  await expect.poll(() => pages()).toEqual([page]);

  // A sign-out holds although the backend never answers.
  let isAsked = false;
  backend.answer('POST /api/auth/logout', () => {
    isAsked = true;
    // A promise that never settles keeps the request open for the rest of the test.
    return new Promise(() => {});
  });
  await page.getByRole('button', { name: '更多' }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  // The reload waits until the request has reached the backend, so the sign-out is known to be
  // under way.
  await expect.poll(() => isAsked).toBe(true);
  await page.reload();
  await expect(page.getByRole('button', { name: '立即登录' })).toBeVisible();
});

test('what is new is told after an update; the next one is fetched and installed', async ({ studio, backend }) => {
  const installer = 'installer';
  // Taken from the same bytes that the backend serves as setup.exe, so the download agrees with
  // the manifest.
  const sha256 = createHash('sha256').update(installer).digest('hex');
  const release = { platform: 'win', channel: 'stable', version: '99.0.0', storedName: 'setup.exe', sha256 };
  backend.answer('GET /dev/installers/manifest.json', () => ({ body: { items: [release] } }));
  backend.answer('GET /dev/setup.exe', () => ({ body: installer }));
  backend.answer('GET /api/app/update/notes', () => ({ body: { releaseNotes: '## 更快的画布' } }));
  mkdirSync(studio.userData, { recursive: true });
  // An older version recorded as last seen makes this start count as the first one after an
  // update. The folder is made by hand because the studio has not run yet.
  writeFileSync(join(studio.userData, 'update-notice-state.json'), '{"lastSeenVersion":"0.0.1"}');
  await studio.start({
    env: { VTS_API_BASE: backend.url, VTS_OSS_BASE_URL: `${backend.url}/dev`, TMPDIR: studio.folder },
  });
  const { page, main } = studio;
  await expect(page.getByRole('heading', { name: '更快的画布' })).toBeVisible();
  await page.getByRole('button', { name: '知道了' }).press('Enter');

  await page.getByRole('button', { name: '关于与更新' }).click();
  await page.getByRole('button', { name: '检查更新' }).click();
  // Listening begins before the click: the process may exit while the click is still awaited, and
  // an event that has passed is not repeated.
  const ended = once(main, 'exit');
  await page.getByRole('button', { name: '立即安装更新' }).click();
  await ended;
  expect(studio.opened).toEqual([join(studio.folder, 'Vantoro.AI-Studio-99.0.0-setup.exe')]);
});

test('an author looks after the account, buys credits, and gets a cloud folder whole in spite of a kill', async ({
  studio,
  backend,
}) => {
  test.slow();
  const work = studio.copySample();
  const start = () =>
    studio.start({ args: ['--project', work, `--auth-token=${DEV_TOKEN}`], env: { VTS_API_BASE: backend.url } });
  // The helpers read studio.page at each call, so they go on working after the restart. With
  // several matches the last in page order is taken.
  const press = (name: string) => studio.page.getByRole('button', { name, exact: true }).last().click();
  const fill = (placeholder: string, text: string) => studio.page.getByPlaceholder(placeholder).fill(text);
  const sees = (text: string) => expect(studio.page.getByText(text).first()).toBeVisible();
  const { page } = await start();

  await page.getByRole('button', { name: '本地作者' }).click();
  await page.getByRole('menuitem', { name: '账号与安全' }).click();
  await press('登录与安全');
  await fill('当前密码', 'dev-password');
  await fill('新密码', 'lighthouse 1871');
  await press('确认修改');
  await sees('密码已修改');

  await press('计费秘钥');
  await fill('秘钥名称', '试玩包');
  await press('创建');
  const key = page.getByRole('group', { name: '试玩包' });
  await key.getByRole('button', { name: '划入' }).click();
  // The double click must move the credits once. The key later gives back 100, so 1100 becomes
  // 1200, and the purchase brings it to 2200.
  await page.getByRole('button', { name: '确认划入' }).dblclick();
  await sees('可用积分 1100.00');
  await key.getByRole('button', { name: '删除' }).click();
  await page.getByRole('dialog', { name: '确认操作' }).getByRole('button', { name: '删除' }).click();
  await sees('秘钥已吊销，退回 100 积分');

  await press('账号与积分');
  await press('购买积分');
  await press('立即支付 ¥98');
  await press('完成');
  await sees('可用积分 2200.00');
  await page.keyboard.press('Escape');

  await press('云素材');
  await press('去配置秘钥');
  await fill('秘钥名称', '主号');
  await fill('粘贴画布端生成的秘钥', DEV_ASSET_KEY);
  await press('添加秘钥');
  await sees('秘钥已添加');
  await page.keyboard.press('Escape');
  await page.getByRole('treeitem', { name: '主号' }).click();
  await page.getByRole('treeitem', { name: '第一季' }).getByRole('button').click();
  // Four of the six files lie in the draft folder and hang, while the other two finish: 4 in
  // progress, 2 done.
  backend.storage.setFault('stall', 'assets/draft');
  await press('开始下载');
  await page.getByTitle('下载', { exact: true }).click();
  await sees('4 个进行中');
  // The queue file has to exist before the next poll reads it, because reading a missing file
  // throws.
  await expect.poll(() => readdirSync(join(work, '.HV'))).toContain('cloud-download-queue.json');
  await expect
    .poll(() => readFileSync(join(work, '.HV/cloud-download-queue.json'), 'utf8').match(/"done"/g)?.length)
    .toBe(2);

  studio.main.kill('SIGKILL');
  await expect.poll(() => studio.browser.isConnected()).toBe(false);
  rmSync(join(studio.userData, 'browser/DevToolsActivePort'), { force: true });
  // Lifted before the start, so that the four files cut off can be completed.
  backend.storage.setFault(null, 'assets/draft');
  await start();
  await studio.page.getByTitle('下载', { exact: true }).click();
  await expect(studio.page.getByRole('listitem').filter({ hasText: '已完成' })).toHaveCount(6);
  const arrived = readdirSync(join(work, 'assets/主号/画布素材/第一季'), { recursive: true, encoding: 'utf8' });
  // A dot in the path tells files from folders here. Sorting makes the order of the listing
  // irrelevant, and "-" sorts before ".", which puts 分镜-1.jpg first.
  expect(arrived.filter((path) => path.includes('.')).toSorted()).toEqual([
    '第 1 集/草稿/图片/分镜-1.jpg',
    '第 1 集/草稿/图片/分镜.jpg',
    '第 1 集/草稿/视频/开场.mp4',
    '第 1 集/草稿/音频/旁白.m4a',
    '等等/图片/封面.jpg',
    '等等/视频/预告.mp4',
  ]);
  // What the kill has cut off may belong to another computer that has the folder too, and goes after a day.
  const left = readdirSync(join(work, '.HV/downloading'));
  expect(left.filter((name) => !name.startsWith('.tmp-'))).toEqual([]);
  await press('在资源池中打开');
  await expect(studio.page.getByRole('option', { selected: true })).toContainText('旁白.m4a');
});
