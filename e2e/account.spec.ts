import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';
import { expect, StudioApp, test as base } from './studio-app.ts';

/** A studio with a backend of its own, not yet started. */
const test = base.extend<{ backend: DevBackend }>({
  backend: async ({}, provide) => {
    const backend = await startDevBackend();
    await provide(backend);
    await backend.close();
  },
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
  await studio.page.keyboard.type('wrong\n');
  await expect(studio.page.getByRole('alert')).toHaveText('用户名或密码错误');
  await studio.page.keyboard.press('Control+A');
  await studio.page.keyboard.type('dev-password\n');
  await expect(studio.page.getByText('@dev')).toBeVisible();

  await studio.page.getByRole('button', { name: '开始创作' }).click();
  await studio.page.getByRole('button', { name: /可用积分/ }).click();
  await expect(studio.page.getByRole('dialog').getByRole('listitem')).toHaveCount(20);

  studio.main.kill('SIGTERM');
  await once(studio.main, 'exit');
  rmSync(join(studio.userData, 'browser/DevToolsActivePort'), { force: true });
  await start();
  const { page } = studio;
  await expect(page.getByText('@dev')).toBeVisible();

  backend.setFault('401', '/api/auth/me');
  await page.evaluate(() => fetch('/api/auth/me'));
  await expect(page.getByText('账号已在其他设备登录，当前设备已下线，请重新登录')).toBeVisible();
  backend.setFault(null, '/api/auth/me');
  await page.getByRole('button', { name: '微信扫码登录' }).click();
  const pages = () => studio.browser.contexts().flatMap((context) => context.pages());
  const findScan = () => pages().find((other) => other.url() === `${backend.url}/dev/wechat`);
  await expect.poll(findScan).toBeDefined();
  await findScan()!.getByRole('link').click();
  await expect(page.getByText('@dev')).toBeVisible();
  await expect.poll(() => pages()).toEqual([page]);

  await page.getByRole('button', { name: '更多' }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.reload();
  await expect(page.getByRole('button', { name: '立即登录' })).toBeVisible();
});

test('what is new is told after an update; the next one is fetched and installed', async ({ studio, backend }) => {
  const installer = 'installer';
  const sha256 = createHash('sha256').update(installer).digest('hex');
  const release = { platform: 'win', channel: 'stable', version: '99.0.0', storedName: 'setup.exe', sha256 };
  backend.answer('GET /dev/installers/manifest.json', () => ({ body: { items: [release] } }));
  backend.answer('GET /dev/setup.exe', () => ({ body: installer }));
  backend.answer('GET /api/app/update/notes', () => ({ body: { releaseNotes: '## 更快的画布' } }));
  mkdirSync(studio.userData, { recursive: true });
  writeFileSync(join(studio.userData, 'update-notice-state.json'), '{"lastSeenVersion":"0.0.1"}');
  await studio.start({
    env: { VTS_API_BASE: backend.url, VTS_OSS_BASE_URL: `${backend.url}/dev`, TMPDIR: studio.folder },
  });
  const { page, main } = studio;
  await expect(page.getByRole('heading', { name: '更快的画布' })).toBeVisible();
  await page.getByRole('button', { name: '知道了' }).press('Enter');

  await page.getByRole('button', { name: '关于与更新' }).click();
  await page.getByRole('button', { name: '检查更新' }).click();
  const ended = once(main, 'exit');
  await page.getByRole('button', { name: '立即安装更新' }).click();
  await ended;
  expect(studio.opened).toEqual([join(studio.folder, 'Vantoro.AI-Studio-99.0.0-setup.exe')]);
});
