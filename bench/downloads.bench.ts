import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { cpSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { openInBestQuality } from '../e2e/hand.ts';
import { expect, StudioApp } from '../e2e/studio-app.ts';
import { DEV_ASSET_KEY, type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';
import { type BenchRow, fastest } from './row.ts';

const FILES = 2000;
const ASSETS = '/dev/assets/api/v1/canvases/harbour/assets';
/** What each request takes on a good line to a nearby service. */
const ROUND_TRIP_MS = 10;

export const rows: BenchRow[] = [
  {
    name: `2,000 small cloud files, against three plain parallel fetches to disk (${ROUND_TRIP_MS} ms a request)`,
    limit: 1.5,
    run: () => studioAgainstPlain(ROUND_TRIP_MS),
  },
];

async function studioAgainstPlain(roundTripMs: number): Promise<number> {
  const backend = await startDevBackend();
  const studio = new StudioApp();
  serveSmallFiles(backend, roundTripMs);
  try {
    const plain = await fastest(1, () => fetchPlainly(backend, join(studio.folder, 'plain')));
    return (await timeInStudio(studio, backend)) / plain;
  } finally {
    await studio.end();
    await backend.close();
  }
}

function serveSmallFiles(backend: DevBackend, roundTripMs: number): void {
  const bytes = randomBytes(20_000);
  const items = Array.from({ length: FILES }, (_, id) => ({ id: String(id), name: `shot-${id}.jpg`, type: 'image' }));
  backend.answer(`GET ${ASSETS}`, () => ({ body: { items } }));
  backend.answer(`GET ${ASSETS}/*`, () =>
    sleep(roundTripMs, { status: 302, headers: { location: '/dev/file' }, body: '' }),
  );
  backend.answer('GET /dev/file', () => sleep(roundTripMs, { body: bytes }));
}

/** In a process of its own, like the studio: within the backend's there would be no waiting for each other. */
async function fetchPlainly({ url }: DevBackend, folder: string): Promise<void> {
  mkdirSync(folder);
  const script = `let next = 0;
    const work = async () => {
      for (let id = next++; id < ${FILES}; id = next++) {
        const { body } = await fetch('${url}${ASSETS}/' + id + '/download');
        await stream.promises.pipeline(body, fs.createWriteStream(id + '.jpg'));
      }
    };
    work(), work(), work();`;
  await promisify(execFile)(process.execPath, ['-e', script], { cwd: folder });
}

/** From the confirmation until the badge is gone, with the list of downloads on show. */
async function timeInStudio(studio: StudioApp, { url }: DevBackend): Promise<number> {
  const work = join(studio.folder, 'work');
  cpSync(new URL('../samples/lighthouse', import.meta.url), work, { recursive: true });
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
  const downloads = page.getByTitle('下载', { exact: true });
  const time = await fastest(1, async () => {
    await page.getByRole('button', { name: '开始下载' }).click();
    await downloads.click();
    await page.waitForFunction(() => !document.querySelector('.asset-sources .asset-badge'), null, {
      polling: 50,
      timeout: 300_000,
    });
  });
  expect(readdirSync(join(work, 'assets/key/画布素材/海港/图片'))).toHaveLength(FILES);
  return time;
}
