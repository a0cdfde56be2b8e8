import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from './studio-app.ts';

test('a project folder is made, watched and shown; a studio killed while it saves loses no finished save', async ({
  studio,
}) => {
  mkdirSync(join(studio.folder, 'drafts'));
  studio.choose(join(studio.folder, 'drafts'));
  const root = await studio.page.evaluate(async () => {
    const { project } = vantoroDesktop!;
    const drafts = await project.setDraftsDirectory((await project.pickDraftsDirectory())!);
    const path = await project.createFolder(drafts, 'Harbour: night', { title: 'Harbour' });
    await project.touchRecent(path, 'Harbour');
    return path;
  });
  expect(root).toBe(join(studio.folder, 'drafts/Harbour night'));

  const changed = studio.page.evaluate(async (folder) => {
    const { project } = vantoroDesktop!;
    const change = new Promise<void>((resolve) => project.onDirChanged(resolve));
    await project.watchDir(folder);
    await project.writeTextFile(`${folder}/assets/a.txt`, 'rain');
    await change;
    const tree = await project.readDirTree(folder);
    const text = await (await fetch(`vantoro-local://local${encodeURI(folder)}/assets/a.txt`)).text();
    return [tree.isDir && tree.children.map(({ name }) => name), text];
  }, root);
  expect(await changed).toEqual([['assets'], 'rain']);

  const saves: number[] = [];
  await studio.page.exposeFunction('finished', (n: number) => saves.push(n));
  const saving = studio.page.evaluate(async (folder) => {
    for (let n = 1; ; n++) {
      const chapters = [n, n + 1, n + 2].map((index) => `chapters/${index % 5}.json`);
      const main = JSON.stringify({ n, chapters: chapters.map((path) => ({ path })) });
      const texts = chapters.map((path) => [path, `${n} ${'x'.repeat(100_000)}`]);
      const story = { 'main.json': main, ...Object.fromEntries(texts) };
      await vantoroDesktop!.project.commitSnapshot(folder, story, Object.keys(story));
      await (globalThis as unknown as { finished(n: number): Promise<void> }).finished(n);
    }
  }, root);
  await expect.poll(() => saves.length).toBeGreaterThan(5);
  studio.main.kill('SIGKILL');
  await Promise.all([once(studio.main, 'exit'), saving.catch(() => undefined)]);

  rmSync(join(studio.userData, 'browser/DevToolsActivePort'));
  await studio.start();
  const [n, chapters] = await studio.page.evaluate(async (folder) => {
    const { project } = vantoroDesktop!;
    await project.recoverSnapshot(folder);
    const main = JSON.parse(await project.readTextFile(`${folder}/main.json`));
    const paths = main.chapters.map(({ path }: { path: string }) => path);
    const texts = await Promise.all(paths.map((path: string) => project.readTextFile(`${folder}/${path}`)));
    return [main.n, texts.map((text) => Number(text.split(' ')[0]))] as const;
  }, root);
  expect(n).toBeGreaterThanOrEqual(saves.at(-1)!);
  expect(chapters).toEqual([n, n, n]);

  writeFileSync(join(root, 'main.json'), '{"half');
  const { action, recent } = await studio.page.evaluate(async (folder) => {
    const { project } = vantoroDesktop!;
    return { ...(await project.recoverSnapshot(folder)), recent: await project.getRecent() };
  }, root);
  expect([action, recent.map(({ title }) => title)]).toEqual(['restore-last-good', ['Harbour']]);
});
