import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { StudioApp } from '../e2e/studio-app.ts';
import type { BenchRow } from './row.ts';

const FILMS = 500;

export const rows: BenchRow[] = [
  {
    name: `longest 30 frames of a page while ${FILMS} thumbnails arrive`,
    limit: 1,
    unit: 's',
    run: async () => {
      const projectRoot = makeWork();
      const studio = await new StudioApp().start();
      try {
        return await studio.page.evaluate(showThumbnails, { projectRoot, count: FILMS });
      } finally {
        await studio.end();
        rmSync(projectRoot, { recursive: true, force: true });
      }
    },
  },
];

/** Films of the same picture, each with other bytes at its end. */
function makeWork(): string {
  const root = mkdtempSync(join(tmpdir(), 'thumbnails-'));
  mkdirSync(join(root, '.HV'));
  writeFileSync(join(root, '.HV/project.json'), '{}');
  const film = join(root, 'film.mp4');
  const source = ['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=30:d=2'];
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-c:v', 'libx264', '-pix_fmt', 'yuv420p', film]);
  const bytes = readFileSync(film);
  for (let index = 0; index < FILMS; index++) {
    const unused = Buffer.from(`\0\0\0\u0010free${String(index).padStart(8)}`, 'latin1');
    writeFileSync(join(root, `${index}.mp4`), Buffer.concat([bytes, unused]));
  }
  return root;
}

/** In the page: shows each thumbnail as it comes, and answers how long the slowest 30 frames took, in seconds. */
async function showThumbnails({ projectRoot, count }: { projectRoot: string; count: number }): Promise<number> {
  const { project, performance: media, getHardwareProfile } = vantoroDesktop!;
  // The page has its own idea of the machine as soon as it knows it.
  await getHardwareProfile();
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await media.apply({ thumbnailConcurrency: 4, transcodeThreads: 0 });
  // Pages see the files of the projects that they have open.
  await project.watchDir(projectRoot);
  const grid = document.createElement('div');
  grid.style.cssText = 'position:fixed;inset:0;z-index:9999;display:flex;flex-wrap:wrap';
  document.body.append(grid);

  const frames: number[] = [];
  let isDone = false;
  const countFrame = (time: number) => {
    frames.push(time);
    if (!isDone) requestAnimationFrame(countFrame);
  };
  requestAnimationFrame(countFrame);
  const show = async (index: number) => {
    const made = await project.getOrGenerateThumbnail(projectRoot, `${index}.mp4`, { width: 360, quality: 80 });
    if (!made.success) throw new Error(JSON.stringify(made));
    const image = new Image(50, 28);
    image.src = `vantoro-local://local${projectRoot}/${made.thumbnailRelativePath}`;
    grid.append(image);
    await image.decode();
  };
  await Promise.all(Array.from({ length: count }, (_, index) => show(index)));
  isDone = true;
  return Math.max(...frames.slice(30).map((time, index) => time - frames[index]!)) / 1000;
}
