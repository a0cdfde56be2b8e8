/** What an author's hand does in the studio that takes more than a click. */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from '@playwright/test';
import type { StudioApp } from './studio-app.ts';

type Point = [x: number, y: number];

/** Films of 1, 2, 3 … seconds. */
export function makeClips(folder: string, names = ['雨夜', '车站', '海边']): string[] {
  return names.map((name, index) => {
    const file = join(folder, `${name}.mp4`);
    const film = `testsrc2=size=320x180:rate=10:duration=${index + 1}`;
    execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', film, '-pix_fmt', 'yuv420p', file]);
    return file;
  });
}

/** Of the same length. At their own size, converting them would be most of a test's time, and minutes on a busy machine. */
export function shrinkFilms(folder: string): void {
  for (const name of readdirSync(folder)) {
    const input = readFileSync(join(folder, name));
    const smaller = ['-vf', 'scale=160:-2,fps=5', '-threads', '1', '-c:a', 'copy'];
    execFileSync('ffmpeg', ['-v', 'error', '-y', '-i', '-', ...smaller, join(folder, name)], { input });
  }
}

/** A busy machine would miss the sample's choices. */
export function lengthenCountdowns(work: string): void {
  const chapter = join(work, 'chapters/01-night.json');
  writeFileSync(chapter, readFileSync(chapter, 'utf8').replace(/(?<="timeoutSeconds": )\d+/g, '60'));
}

export async function dropFiles(page: Page, files: string[], x: number, y: number): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x, y, data });
  }
}

/** Chooses a file in the chooser that `open` brings up. Playwright's own way hands over the content alone, without a path. */
export async function chooseFile(page: Page, file: string, open: () => Promise<void>): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await open();
  await (await chooser).element().evaluate((input) => (input as Element).setAttribute('data-asked', ''));
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.querySelector("[data-asked]")' });
  await session.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId! });
}

/** On a machine without a graphics card the studio makes do with smaller pictures, and plays no previews. */
export async function openInBestQuality(studio: StudioApp, work: string): Promise<void> {
  const { page } = studio;
  await page.evaluate(() => localStorage.setItem('vantoro.perf-profile.v1', '{"mode":"quality"}'));
  await page.reload();
  studio.choose(work);
  await page.getByText('打开本地已有文件夹').click();
}

export async function centreOf(element: Locator): Promise<Point> {
  const { x, y, width, height } = (await element.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

export async function drag(page: Page, from: Point, to: Point): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move((from[0] + to[0]) / 2, (from[1] + to[1]) / 2, { steps: 4 });
  await page.mouse.move(...to, { steps: 4 });
  await page.mouse.up();
}

interface Shown {
  evaluate<Result>(read: (element: HTMLElement) => Result): Promise<Result>;
}

/** Clicks in a frame that is shown at another scale, where Playwright's own clicks miss. */
export async function clickInFrame(page: Page, frame: Locator, element: Shown): Promise<void> {
  const [across, down] = await element.evaluate((target) => {
    const { x, y, width, height } = target.getBoundingClientRect();
    return [(x + width / 2) / innerWidth, (y + height / 2) / innerHeight] as const;
  });
  const { x, y, width, height } = (await frame.boundingBox())!;
  await page.mouse.click(x + across * width, y + down * height);
}

/** Gives the middle of the window the room of the agent's panel. */
export async function foldAgentPanel(page: Page): Promise<void> {
  const panel = page.getByRole('button', { name: 'AI 助手' });
  if ((await panel.getAttribute('aria-pressed')) === 'true') await panel.click();
}
