import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DEV_SIGN_IN, DEV_TOKEN } from '../tools/dev-backend/server.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

/** Each user has a user-data folder and a work of their own. */
const test = base.extend<{ startUser: () => Promise<StudioApp> }>({
  startUser: async ({ backend }, provide) => {
    const studios: StudioApp[] = [];
    await provide(async () => {
      const studio = new StudioApp();
      studios.push(studio);
      studio.copySample();
      const { page } = await studio.start({ args: ['--project', 'work'], env: { VTS_API_BASE: backend.url } });
      await page.getByRole('button', { name: '登录' }).first().click();
      await page.getByRole('dialog').getByRole('textbox').first().fill('dev');
      await page.locator('input[type=password]').fill(DEV_SIGN_IN.password);
      await page.keyboard.press('Enter');
      await expect(page.getByRole('dialog')).toHaveCount(0);
      await page.getByRole('button', { name: '扩展', exact: true }).click();
      return studio;
    });
    await Promise.all(studios.map((studio) => studio.end()));
  },
});

const button = ({ page }: StudioApp, name: string) => page.getByRole('button', { name }).last();
const row = ({ page }: StudioApp, name: string) => page.getByRole('listitem', { name });

test('one user publishes a starter, another finds and installs it, and a bad package changes nothing', async ({
  backend,
  startUser,
}) => {
  test.slow();
  const post = async (path: string, body: object) => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${DEV_TOKEN}` };
    return (await fetch(backend.url + path, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  const author = await startUser();
  await expect(author.page.getByText('扩展商城正在等第一位作者')).toBeVisible();
  await button(author, '查看已安装').click();
  await button(author, '创建扩展…').click();
  await author.page.getByLabel('扩展名称').fill('jump');
  await author.page.getByText('Vue 互动小游戏').click();
  await author.page.getByRole('button', { name: '创建', exact: true }).click();
  await expect(row(author, 'jump')).toBeVisible();

  await button(author, '我的发布').click();
  await expect(author.page.locator('.extension-chips [aria-pressed=true]')).toHaveCount(4);
  await author.page.getByLabel('一句话简介').fill('按住蓄力，松手起跳');
  const history = author.page.getByRole('region', { name: '我的投稿' });
  backend.storage.setFault('expired');
  await button(author, '打包并提交审核').click();
  await history.getByRole('button', { name: '撤回' }).click();
  await expect(history).toContainText('已撤回');
  backend.storage.setFault(null);
  await button(author, '打包并提交审核').click();
  await expect(history).toContainText('待审核');

  // The same package once more, under the name of another extension.
  const { json } = backend.calls.findLast(({ path }) => path === '/api/extensions/submissions')!;
  const impostor = { ...(json as object), extensionId: 'ext.other.dice', name: '骰子', slotTags: ['popup'] };
  const { id } = (await post('/api/extensions/submissions', impostor)) as { id: string };
  backend.storage.objects.set(`extensions/${id}.zip`, [...backend.storage.objects.values()][0]!);
  await post(`/api/extensions/submissions/${id}/complete`, {});
  await post('/dev/review', { status: 'approved' });
  await history.getByRole('button', { name: '撤回' }).click();
  await expect(history).toContainText('已上架');

  const user = await startUser();
  const get = (name: string) => user.page.getByRole('article', { name }).getByRole('button', { name: '获取' }).click();
  const notices = user.page.locator('.notice');
  const store = join(user.userData, 'extensions');
  const listStore = () => (existsSync(store) ? readdirSync(store) : []);
  await get('骰子');
  await expect(notices).toContainText('ext.other.dice');
  await button(user, '交互游戏层').click();
  await expect(user.page.getByRole('article')).toHaveCount(1);
  backend.storage.setFault('wrong-digest');
  await get('jump');
  await expect(notices.filter({ hasText: 'SHA-256 与商城记录不一致' })).toBeVisible();
  expect(listStore()).toEqual([]);

  backend.storage.setFault(null);
  await get('jump');
  // The notice waits for the first compile, which also starts the bundler.
  await expect(notices.filter({ hasText: '已安装「jump」v0.0.1' })).toBeVisible();
  const carried = () => readFileSync(join(user.folder, 'work/runtime-extensions.json'), 'utf8');
  await expect.poll(carried).toContain('ext.dev.jump');

  await button(user, '已安装').click();
  writeFileSync(join(user.folder, 'broken.zip'), 'no archive');
  user.choose(join(user.folder, 'broken.zip'));
  await button(user, '安装扩展（zip）…').click();
  await expect(user.page.locator('.extension-error')).toContainText('扩展包已损坏');
  expect(listStore()).toEqual(['ext.dev.jump']);
  const remove = async () => {
    await row(user, 'jump').getByRole('button', { name: '删除' }).click();
    await button(user, '删除').click();
  };
  await remove();
  await expect(user.page.getByRole('region', { name: '仅在本作品中' })).toContainText('jump');
  expect(listStore()).toEqual([]);
  await remove();
  await expect(row(user, 'jump')).toHaveCount(0);
  await expect.poll(carried).not.toContain('ext.dev.jump');

  await button(user, '工作台').click();
  await expect(user.page.getByRole('heading', { name: '探案工作台' })).toBeVisible();
});
