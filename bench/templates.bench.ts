/*
 * Checks that the main process doesn't hold a template in memory while it downloads it. A local
 * backend offers two templates of very different size, a real studio downloads the smaller and
 * then the larger, and the row answers how far the peak rose in between.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { StudioApp } from '../e2e/studio-app.ts';
import { sampleTemplate } from '../tools/dev-backend/sampleTemplate.ts';
import { type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';
import type { BenchRow } from './row.ts';

const MIB = 2 ** 20;

export const rows: BenchRow[] = [
  {
    name: "the main process's peak memory in a template of 1 GB, over that in one of 250 MB",
    limit: 30,
    unit: 'MB',
    async run() {
      const backend = await startDevBackend();
      const studio = new StudioApp();
      try {
        mkdirSync(studio.userData);
        const draftsDirectory = join(studio.folder, 'drafts');
        mkdirSync(draftsDirectory);
        writeFileSync(join(studio.userData, 'app-settings.json'), JSON.stringify({ draftsDirectory }));
        await studio.start({ env: { VTS_API_BASE: backend.url } });
        // `VmHWM` is the highest resident size so far and never falls while the process lives.
        const peak = () =>
          Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${studio.main.pid}/status`, 'utf8'))![1]) / 1024;
        const peakAfter = async (filmMiB: number) => {
          const templateId = publishFilms(backend, studio.folder, filmMiB);
          await studio.page.evaluate((id) => vantoroDesktop!.templates.download({ templateId: id }), templateId);
          return peak();
        };
        // The small template has to come first: after the large one the peak would already be up
        // and the difference would say nothing.
        const small = await peakAfter(64);
        return (await peakAfter(256)) - small;
      } finally {
        await studio.end();
        await backend.close();
      }
    },
  },
];

/** Four films of zeros, which take no room until they are downloaded. */
function publishFilms({ templates }: DevBackend, folder: string, mebibytes: number): string {
  const assets = [0, 1, 2, 3].map((index) => {
    // Each film is 1 MiB longer than the one before, as zeros of equal length would share one
    // hash. 64 gives 64 + 65 + 66 + 67 = 262 MiB, and 256 gives 1030.
    const [file, size] = [join(folder, `${mebibytes}-${index}`), (mebibytes + index) * MIB];
    writeFileSync(file, '');
    truncateSync(file, size);
    const hash = createHash('sha256');
    // Hashing piece by piece avoids a buffer of the whole film; it comes out even because each
    // size is a whole number of MiB.
    for (let done = 0; done < size; done += MIB) hash.update(Buffer.alloc(MIB));
    const sha256 = hash.digest('hex');
    templates.keep(sha256, { file });
    return { relativePath: `assets/${index}.mp4`, sha256, size, contentType: 'video/mp4' };
  });
  return templates.add({ ...sampleTemplate(templates), assets });
}
