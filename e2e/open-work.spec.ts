/*
 * Runs the desktop studio as a real process and checks that a typed title reaches the disk when
 * the work is closed, on SIGINT and on an uncaught exception. Neither test waits for a save: each
 * ends things right after typing, then reads the project files. The steps of the first test build
 * on one another, since the second title replaces the first.
 */
import { once } from 'node:events';
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@playwright/test';
import { expect, StudioApp, test } from './studio-app.ts';

/**
 * Presses no Enter, so the edit is still open when this returns. The click has to leave the old
 * title selected, or the new text would be added to it.
 */
const typeTitle = async (page: Page, title: string) => {
  await page.getByTitle('点击可重命名作品').click();
  await page.keyboard.type(title);
};

test('what was typed last is there again, however soon the work is closed or the studio ends', async ({
  page,
  studio,
}) => {
  const project = join(studio.folder, 'documents/Vantoro Projects/未命名作品');
  const titles = () => [
    (JSON.parse(readFileSync(join(project, 'main.json'), 'utf8')) as { meta: { title: string } }).meta.title,
    (JSON.parse(readFileSync(join(project, '.HV/project.json'), 'utf8')) as { title: string }).title,
  ];
  await page.getByRole('button', { name: '开始创作' }).click();
  await typeTitle(page, '雨夜');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+w');
  await expect(page.getByRole('article')).toHaveAccessibleName('雨夜');
  expect(titles()).toEqual(['雨夜', '雨夜']);

  await page.getByRole('button', { name: '雨夜' }).first().click();
  await typeTitle(page, '雨夜再临');
  // A long film is being read for its card.
  writeFileSync(join(project, 'film.mp4'), 'film');
  truncateSync(join(project, 'film.mp4'), 2 ** 34);
  // `void` drops the promise, which `evaluate` would otherwise wait for, so the signals arrive
  // while the 16 GiB file is being read.
  await page.evaluate((root) => void vantoroDesktop!.project.getOrGenerateThumbnail(root, 'film.mp4'), project);
  const ended = once(studio.main, 'exit');
  // Ctrl+C comes from the terminal, and from `npm start` as well.
  studio.main.kill('SIGINT');
  await sleep(20);
  studio.main.kill('SIGINT');
  expect(await ended).toEqual([0, null]);
  expect(titles()).toEqual(['雨夜再临', '雨夜再临']);
});

test('an exception of the main process takes no edit along', async () => {
  const studio = new StudioApp();
  const work = studio.copySample();
  // Preloaded through NODE_OPTIONS; a throw in a signal handler is an uncaught exception, hence
  // exit code 1.
  const script = encodeURIComponent(`process.once('SIGUSR2', () => { throw new Error('simulated'); })`);
  const env = { NODE_OPTIONS: `--import data:text/javascript,${script}` };
  const { page, main } = await studio.start({ args: ['--project', work], env });
  await typeTitle(page, '雨夜');
  const ended = once(main, 'exit');
  main.kill('SIGUSR2');
  expect(await ended).toEqual([1, null]);
  expect(readFileSync(join(work, 'main.json'), 'utf8')).toContain('雨夜');
  await studio.end();
});
