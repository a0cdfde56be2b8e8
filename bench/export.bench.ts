/*
 * Measures exports in a running studio and answers ratios, or seconds in the rows on frames.
 * `withWork` starts a studio of its own for each call, lays an empty project into its folder and
 * ends it afterwards. The functions given to `evaluate` run in the page, so they reach Node's
 * values only through their argument; paths and file names travel that way. `measure` joins both
 * sides: it fills the work, lets the page export it, then reads the main process's memory while
 * that process is still alive.
 */
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { appendFileSync, cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { StudioApp } from '../e2e/studio-app.ts';
import { resolveVideoTranscodeOptions } from '../studio/desktop/pipeline/videoOptions.ts';
import { buildArgs } from '../studio/desktop/pipeline/videoTranscode.ts';
import { type BenchRow, fastest } from './row.ts';

const TARGETS = ['web', 'android', 'desktop'] as const;
type Target = (typeof TARGETS)[number];

export const rows: BenchRow[] = [
  {
    name: 'exporting a film, against the same ffmpeg command by hand',
    limit: 1.05,
    run: () =>
      withWork(async (studio, root) => {
        const film = join(root, 'film.mp4');
        const source = ['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=30:d=30', '-preset', 'ultrafast'];
        execFileSync('ffmpeg', ['-v', 'error', ...source, '-pix_fmt', 'yuv420p', film]);
        // The app's own probe picks encoder and decoder for the command by hand, and `buildArgs`
        // its arguments, so no codec is fixed here.
        const probe = await studio.page.evaluate(() => vantoroDesktop!.project.probeHardware());
        const encoder = { encoder: probe.recommendedEncoder, decoder: probe.recommendedHwaccel };
        const args = buildArgs(film, { width: 1920, height: 1080, fps: 30 }, resolveVideoTranscodeOptions(), encoder);
        const byHand = await fastest(2, () => execFileSync('ffmpeg', ['-v', 'error', ...args, join(root, 'hand.mp4')]));
        const exported = await fastest(2, () => {
          // Clearing happens inside the timed work, before each round; otherwise the second round
          // could take up what the first left. `force` lets the first round pass when the folders
          // do not exist yet.
          for (const cache of ['build', '.HV/cache']) rmSync(join(root, cache), { recursive: true, force: true });
          return studio.page.evaluate(
            (path) => vantoroDesktop!.project.exportBuildDistAssets(path, ['film.mp4']),
            root,
          );
        });
        return exported / byHand;
      }),
  },
  {
    name: 'second web export of an unchanged 1 GB work, against copying its result',
    limit: 1.5,
    run: () =>
      withWork(async (studio, root) => {
        const files = addMedia(root, 1000);
        const run = () => studio.page.evaluate(exportInPage, { root, files, target: 'web' as Target });
        // This first export is not timed: it leaves the results that the timed ones find. The copy
        // below is made once beforehand for the same reason.
        await run();
        const copy = () => cpSync(join(root, 'out'), join(root, 'copy'), { recursive: true });
        copy();
        // Each replaces its last result, and none waits for what another has left to be written.
        const timed = async (work: () => unknown) => {
          let best = Infinity;
          for (let round = 0; round < 3; round++) {
            // Flushes the file system that holds the work, outside the clock.
            execFileSync('sync', ['-f', root]);
            best = Math.min(best, await fastest(1, work));
          }
          return best;
        };
        return (await timed(run)) / (await timed(copy));
      }),
  },
  ...TARGETS.flatMap((target): BenchRow[] => {
    // Holds the promise, not its result, so the memory row and the frame row of one target share a
    // single 2 GB export, whichever asks first.
    let large: ReturnType<typeof measure> | undefined;
    return [
      {
        name: `memory of the main process in a ${target} export of 2 GB, against one of 20 MB`,
        limit: 1.5,
        run: async () => (await (large ??= measure(target, 2000))).peakKb / (await measure(target, 20)).peakKb,
      },
      {
        name: `longest 30 frames of the page during that ${target} export`,
        limit: 1,
        unit: 's',
        run: async () => (await (large ??= measure(target, 2000))).seconds,
      },
    ];
  }),
];

async function withWork<T>(work: (studio: StudioApp, root: string) => Promise<T>): Promise<T> {
  const studio = await new StudioApp().start();
  const root = join(studio.folder, 'work');
  mkdirSync(join(root, '.HV'), { recursive: true });
  writeFileSync(join(root, '.HV/project.json'), '{}');
  try {
    // The `await` matters: without it `finally` would end the studio while the work is still
    // running.
    return await work(studio, root);
  } finally {
    await studio.end();
  }
}

/** Ten files of a kind that is neither converted nor compressed. */
function addMedia(root: string, megabytes: number): string[] {
  const piece = randomBytes(2 ** 20);
  return Array.from({ length: 10 }, (_, index) => {
    const file = join(root, `${index}.pag`);
    // Starts each file with a digest of its own path, since the random piece after it is the same
    // in all ten.
    writeFileSync(file, createHash('sha256').update(file).digest());
    // For 2000 megabytes this appends 200 pieces of 1 MiB to each file, with only one piece in
    // memory.
    for (let written = 0; written < megabytes / 10; written++) appendFileSync(file, piece);
    return `${index}.pag`;
  });
}

const measure = (target: Target, megabytes: number) =>
  withWork(async (studio, root) => {
    const seconds = await studio.page.evaluate(exportInPage, { root, files: addMedia(root, megabytes), target });
    // `VmHWM` is the highest resident memory since the process started, in kB, as Linux reports
    // it.
    const peakKb = Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${studio.main.pid}/status`, 'utf8'))![1]);
    return { seconds, peakKb };
  });

/** In the page: the main process's part of an export. Answers how long the slowest 30 frames took, in seconds. */
async function exportInPage({ root, files, target }: { root: string; files: string[]; target: Target }) {
  const { project } = vantoroDesktop!;
  const frames: number[] = [];
  let frame = requestAnimationFrame(function count(time) {
    frames.push(time);
    // `frame` is renewed on each call, so cancelling it at the end stops the counting.
    frame = requestAnimationFrame(count);
  });
  const dist = `${root}/build/dist`;
  const { entries } = await project.exportBuildDistAssets(root, files);
  const index = Object.fromEntries(entries.map((entry) => [entry.resourceId, entry]));
  await project.writeTextFile(`${dist}/index.json`, JSON.stringify(index));
  for (const name of ['bundle.ploq', 'bundle.json', 'loading-screen.json']) {
    await project.writeTextFile(`${dist}/${name}`, '{"resources": {}}');
  }
  await project.installWebPlayerShell(dist, 'Work');
  const names = {
    title: 'Work',
    appName: 'Work',
    packageName: 'org.example.work',
    versionName: '1',
    versionCode: 1,
    appConfig: {},
  };
  // Functions, so that only the chosen target is packaged.
  const packagers = {
    web: () => project.packageWebZip(root, dist, 'Work', `${root}/out`),
    android: () => project.packageAndroidApk(root, dist, names),
    desktop: () => project.packageDesktopApp(root, dist, { ...names, platform: 'win32', makeInstaller: false }, ''),
  };
  const result = await packagers[target]();
  cancelAnimationFrame(frame);
  if (!result.success) throw new Error(JSON.stringify(result));
  // Compares each frame with the one 30 before it. At a steady 60 Hz that gives 0.5 s; a single
  // stall of 400 ms lifts the windows around it to about 0.88 s.
  return Math.max(...frames.slice(30).map((time, position) => time - frames[position]!)) / 1000;
}
