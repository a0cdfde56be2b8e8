import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { openInBestQuality } from '../e2e/hand.ts';
import { expect, StudioApp } from '../e2e/studio-app.ts';
import { DEV_ASSET_KEY, type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';
import { type BenchRow, fastest } from './row.ts';

const FILES = 2000;
const ASSETS = '/dev/assets/api/v1/canvases/harbour/assets';

export const rows: BenchRow[] = [
  {
    name: '2,000 small cloud files, against three plain parallel fetches to disk',
    limit: 1.5,
    run: studioAgainstPlain,
  },
];

/** The plain fetches run before and after the studio's, so that both sides meet the same machine. */
async function studioAgainstPlain(): Promise<number> {
  const backend = await startDevBackend();
  const studio = new StudioApp();
  serveSmallFiles(backend);
  try {
    const folder = await offerFolder(studio, backend);
    const before = await timePlainly(backend, join(studio.folder, 'before'));
    const inStudio = await timeInStudio(studio, folder);
    const after = await timePlainly(backend, join(studio.folder, 'after'));
    return inStudio / ((before + after) / 2);
  } finally {
    await studio.end();
    await backend.close();
  }
}

function serveSmallFiles(backend: DevBackend): void {
  const bytes = randomBytes(20_000);
  const items = Array.from({ length: FILES }, (_, id) => ({ id: String(id), name: `shot-${id}.jpg`, type: 'image' }));
  backend.answer(`GET ${ASSETS}`, () => ({ body: { items } }));
  backend.answer(`GET ${ASSETS}/*`, () => ({ status: 302, headers: { location: '/dev/file' }, body: '' }));
  backend.answer('GET /dev/file', () => ({ body: bytes }));
}

/** In a process of its own, like the studio: within the backend's there would be no waiting for each other. */
async function timePlainly({ url }: DevBackend, folder: string): Promise<number> {
  mkdirSync(folder);
  const script = `let next = 0;
    const work = async () => {
      for (let id = next++; id < ${FILES}; id = next++) {
        const { body } = await fetch('${url}${ASSETS}/' + id + '/download');
        await stream.promises.pipeline(body, fs.createWriteStream(id + '.jpg'));
      }
    };
    const start = performance.now();
    Promise.all([work(), work(), work()]).then(() => console.log(String(performance.now() - start)));`;
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', script], { cwd: folder });
  return Number(stdout);
}

/** Goes as far as the question before a folder's download. Gives the folder that the files will come into. */
async function offerFolder(studio: StudioApp, { url }: DevBackend): Promise<string> {
  const work = studio.copySample();
  const { page } = await studio.start({ env: { VTS_API_BASE: url } });
  const binding = { name: 'key', baseUrl: `${url}/dev/assets`, key: DEV_ASSET_KEY };
  await page.evaluate((input) => globalThis.vantoroDesktop!.canvasAssetKeys.add(input), binding);
  // A weak machine's profile would download one file at a time.
  await openInBestQuality(studio, work);
  await page.getByRole('button', { name: '云素材' }).click();
  for (const name of ['key', '海港']) await page.getByRole('treeitem', { name }).click();
  await page.getByRole('treeitem', { name: '海港' }).getByRole('button').click();
  // The work's own thumbnails are made first.
  await page.waitForTimeout(3000);
  return join(work, 'assets/key/画布素材/海港/图片');
}

/** From the confirmation until the last file lies in the folder, with the list of downloads on show. */
async function timeInStudio({ page, browser }: StudioApp, folder: string): Promise<number> {
  const confirm = await page.getByRole('button', { name: '开始下载' }).elementHandle();
  const showList = await page.getByTitle('下载', { exact: true }).elementHandle();
  return fastest(1, async () => {
    await page.evaluate((buttons) => buttons.forEach((button) => (button as HTMLElement).click()), [confirm, showList]);
    // The studio goes on. While Playwright is attached, the browser copies every message of the bridge to it.
    await browser.close();
    const last = join(folder, `shot-${FILES - 1}.jpg`);
    const isWhole = () => existsSync(last) && readdirSync(folder).length === FILES;
    await expect.poll(isWhole, { intervals: [20], timeout: 300_000 }).toBe(true);
  });
}
