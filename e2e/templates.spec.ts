/*
 * Takes the sample work through the whole life of a template against a local backend: submission,
 * approval, use as a downloaded draft, use as an online draft, and the change of that draft into a
 * local one. Faults set on the backend's storage break a transfer on purpose; they stay until set
 * to null, after which the same step is repeated and must succeed. The drafts folder is read
 * beside the window to see what a step has left on disk.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DEV_TOKEN, startDevBackend } from '../tools/dev-backend/server.ts';
import { clickInFrame, shrinkFilms } from './hand.ts';
import { expect, StudioApp, test } from './studio-app.ts';

const SAMPLE = fileURLToPath(new URL('../samples/lighthouse', import.meta.url));

/** No template takes a file of such a name, but every player does. */
function renameFilm(work: string, from: string, to: string): void {
  const chapter = join(work, 'chapters/01-night.json');
  // The chapter and the file change together, or the story would point at a film that is no longer
  // there.
  writeFileSync(chapter, readFileSync(chapter, 'utf8').replaceAll(`films/${from}`, `films/${to}`));
  renameSync(join(work, 'assets/films', from), join(work, 'assets/films', to));
}

test('the sample is submitted, published and used; online it plays at once, and becomes local', async () => {
  // Both are made before the try, so that the finally block can end them wherever the walk breaks
  // off.
  const backend = await startDevBackend();
  const studio = new StudioApp();
  try {
    const drafts = join(studio.folder, 'drafts');
    mkdirSync(drafts);
    // Copied as it is, not by `copySample`, which would mark the mini-game as installed; its
    // source is looked for in the draft later.
    cpSync(SAMPLE, join(studio.folder, 'work'), { recursive: true });
    shrinkFilms(join(studio.folder, 'work/assets/films'));
    // A space, # and % have meanings of their own in addresses, so this name shows whether paths
    // are encoded on the whole way.
    renameFilm(join(studio.folder, 'work'), 'storm.mp4', '第1场#2 50%.mp4');
    // The studio has not run yet, so its user-data folder must be made before the settings can be
    // put there for the first start.
    mkdirSync(studio.userData);
    writeFileSync(join(studio.userData, 'app-settings.json'), JSON.stringify({ draftsDirectory: drafts }));
    // 'work' is relative to the studio's folder, in which the process is launched. The token's end
    // is given in seconds, one hour from now.
    const { page } = await studio.start({
      args: [
        '--project',
        'work',
        `--auth-token=${DEV_TOKEN}`,
        `--auth-token-exp=${Math.floor(Date.now() / 1000) + 3600}`,
      ],
      env: { VTS_API_BASE: backend.url },
    });
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    const dialog = page.getByRole('dialog');
    const goTo = async (tab: string) => {
      await button('首页').click();
      await page.getByRole('navigation', { name: '开始' }).getByText(tab).click();
    };
    /** Gives the address of the film that plays. */
    const play = async () => {
      await button('试玩').click();
      const frame = page.locator('iframe[title="试玩"]');
      const start = frame.contentFrame().getByRole('button', { name: '开始' });
      await expect(start).toBeVisible();
      await clickInFrame(page, frame, start);
      // A film counts as playing once it is past 0.2 seconds; a loaded but halted one would stay
      // at 0.
      const playing = () =>
        frame
          .contentFrame()
          .locator('video')
          .evaluateAll((films: HTMLVideoElement[]) => films.find((film) => film.currentTime > 0.2)?.currentSrc);
      await expect.poll(playing).toBeDefined();
      return playing();
    };

    await button('菜单').click();
    await page.getByRole('menuitem', { name: '投稿到模版' }).click();
    await dialog.getByRole('button', { name: '关闭' }).first().click();
    await page.keyboard.press('Control+Shift+S');
    // The spaces around the title must be dropped: the list shows it without them, and the draft's
    // folder is 灯塔.
    await dialog.getByLabel('确认作品标题').fill(' 灯塔 ');
    await dialog.getByRole('checkbox').check();
    backend.storage.setFault('expired');
    await button('上传并提交审核').click();
    await expect(dialog.getByRole('alert')).toHaveText('OSS 素材上传失败 (HTTP 403)', { timeout: 200_000 });
    backend.storage.setFault(null);
    await button('重试').click();
    await expect(dialog.getByRole('listitem')).toContainText('灯塔待审核');
    await page.keyboard.press('Escape');
    await expect(dialog).toHaveCount(0);
    // Once submitted, the task that was kept for a retry has to be cleared away.
    expect(readdirSync(join(studio.userData, 'templates/tasks'))).toEqual([]);

    await goTo('模版审核');
    await button('审核通过').click();
    await dialog.getByRole('button', { name: '审核通过' }).click();
    await expect(page.getByText('暂无待审核模版')).toBeVisible();

    await page.getByRole('navigation', { name: '开始' }).getByText('示例模版').click();
    backend.storage.setFault('wrong-digest');
    await button('使用模版').click();
    await button('下载并创建草稿').click();
    await expect(page.getByRole('alert')).toHaveText('模板素材 SHA-256 或精确大小校验失败');
    // A download that fails its check must not leave a half-made draft behind.
    expect(readdirSync(drafts)).toEqual([]);
    backend.storage.setFault(null);
    await button('重试').click();
    await button('下载并创建草稿').click();
    // The address of a playing film is percent-encoded, so the expected path has to be encoded as
    // well.
    expect(await play()).toContain(encodeURI('灯塔/project/assets/films/'));
    expect(existsSync(join(drafts, '灯塔/project/extensions-dev/match/MatchGame.vue'))).toBe(true);

    await goTo('示例模版');
    await button('在线打开').click();
    expect(await play()).toMatch(/^https:.*template-verified/);
    // The name 灯塔 is taken by the first draft, so the second one gets the ending -2.
    const online = join(drafts, '灯塔-2/project');
    const story = () =>
      ['main.json', 'resources.json', 'chapters/01-night.json'].map((path) => readFileSync(join(online, path), 'utf8'));
    await button('蓝图').click();
    // Taken before the download, to show at the end that fetching the films changes none of these
    // three files.
    const before = story();
    expect(existsSync(join(online, 'assets/films'))).toBe(false);
    await button('菜单').click();
    await page.getByRole('menuitem', { name: '投稿到模版' }).click();
    await dialog.getByRole('checkbox').check();
    await button('上传并提交审核').click();
    await expect(dialog.getByRole('alert')).toContainText('当前为云端草稿');
    await page.keyboard.press('Escape');
    backend.storage.setFault('expired');
    await button('下载全部素材').click();
    await expect(page.getByText('个素材下载失败：下载模版素材失败（HTTP 403）')).toBeVisible();
    backend.storage.setFault(null);
    await button('下载全部素材').click();
    // The disappearance of this file is awaited as the sign that the draft has become local; the
    // films are counted after it.
    await expect.poll(() => existsSync(join(online, 'vts-remote.json'))).toBe(false);
    await expect(page.getByText('云端草稿：')).toHaveCount(0);
    expect(readdirSync(join(online, 'assets/films'))).toHaveLength(5);
    await button('首页').click();
    // The submitted work and the two drafts made from its template.
    await expect(page.getByRole('article')).toHaveCount(3);
    expect(story()).toEqual(before);
  } finally {
    // The studio goes first, so that it does not lose its backend while still running.
    await studio.end();
    await backend.close();
  }
});
