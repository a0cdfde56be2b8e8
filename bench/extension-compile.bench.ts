/*
 * Times three stretches of an extension's way into a work: compiling, saving, and reaching the
 * running player. The first two rows run in this process on the starter's texts in `FILES`, with
 * `compile` as their common measure. The third opens a studio on a real folder and times inside
 * its page, once with bulky notes beside the sources and once without.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild-wasm';
import { createMinimalPloqSnapshot } from '#schema';
import { compileRuntimeSfc } from '#studio/extensibility/compile/components.ts';
import { compileRuntimeExtension } from '#studio/extensibility/compile/runtimeBundle.ts';
import { getRuntimeExtensionWorkspaceContext } from '#studio/extensibility/workspace/registry.ts';
import { createRuntimeArtifactSink } from '#studio/player-extensibility/saving/sink.ts';
import { starterFiles } from '#studio/player-extensibility/saving/testStarter.ts';
import { startRuntimeArtifactWorkspace } from '#studio/player-extensibility/saving/workspace.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { readRuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import { folderInMemory } from '#studio/state/operations/testFolder.ts';
import { StageWork } from '../e2e/stage-work.ts';
import { expect } from '../e2e/studio-app.ts';
import { type BenchRow, fastest } from './row.ts';

const RUNS = 20;
const ID = 'ext.dev.game';
const FILES = starterFiles('runtime-minigame', ID);

export const rows: BenchRow[] = [
  {
    name: 'a warm compile of the mini-game starter, against the bare bundler',
    limit: 2,
    run: async () => (await fastest(RUNS, compile)) / (await bareBundlerTime()),
  },
  {
    name: 'saving the mini-game starter, against one compile of it',
    limit: 2.5,
    run: async () => (await saveTime()) / (await fastest(RUNS, compile)),
  },
  {
    name: 'an edit reaches the simulator with 20 MB of extension sources in the work, against without',
    limit: 1.2,
    run: async () => (await timeToSimulator(20)) / (await timeToSimulator(0)),
  },
];

/**
 * Paths outside `FILES` answer null instead of undefined.
 */
const compile = () => compileRuntimeExtension('index.ts', async (path) => FILES[path] ?? null);

/** The same modules, with their components compiled beforehand. */
function bareBundlerTime(): Promise<number> {
  const asModule = (path: string, text: string) =>
    path.endsWith('.vue') ? compileRuntimeSfc(text, path, path, { resolveAssetUrl: () => undefined }).code : text;
  // Components are compiled here, before the clock starts, so the bundler is timed alone. The keys
  // carry `./` because the plugin looks modules up by the import's text as written: `index.ts` is
  // stored as `./index.ts`.
  const modules = new Map(Object.entries(FILES).map(([path, text]) => [`./${path}`, asModule(path, text)]));
  return fastest(RUNS, () =>
    build({
      entryPoints: ['./index.ts'],
      bundle: true,
      write: false,
      format: 'cjs',
      sourcemap: 'inline',
      plugins: [
        {
          name: 'memory',
          setup(plugin) {
            // Keeps paths untouched and leaves `vue` out of the bundle.
            plugin.onResolve({ filter: /./ }, ({ path }) => ({ path, namespace: 'memory', external: path === 'vue' }));
            // Without a named loader esbuild would read a plugin's modules as plain JavaScript and
            // stumble over types.
            plugin.onLoad({ filter: /./ }, ({ path }) => ({ contents: modules.get(path), loader: 'ts' }));
          },
        },
      ],
    }),
  );
}

/** Up to the story files' texts, without the disk's own time. Every save has a change to write. */
async function saveTime(): Promise<number> {
  // Stands in for the desktop's side of a commit and answers at once. It has to be there before
  // the first save.
  Object.assign(globalThis, { vantoroDesktop: { project: { commitSnapshot: async () => ({}) } } });
  openDocument.open(createMinimalPloqSnapshot(), '/work');
  const endWorkspace = startRuntimeArtifactWorkspace();
  const folder = Object.fromEntries(Object.entries(FILES).map(([path, text]) => [`extensions-dev/game/${path}`, text]));
  // Taken after the document is open and the workspace has started; only its file system is
  // swapped for the one in memory.
  const context = { ...getRuntimeExtensionWorkspaceContext()!, fs: folderInMemory(folder) };
  const save = createRuntimeArtifactSink({ getContext: () => context });
  const manifest = readRuntimeManifest(JSON.parse(FILES['manifest.json']!));
  // Compiled once ahead of the rounds, so its time is not part of a save's.
  const artifact = await compile();
  try {
    return await fastest(RUNS, () => {
      // A new text in each round, as the clock has moved on.
      folder['extensions-dev/game/README.md'] = String(performance.now());
      return save({ extensionId: ID, manifest, artifact, source: 'dev' });
    });
  } finally {
    endWorkspace();
    openDocument.close();
    globalThis.vantoroDesktop = undefined;
  }
}

/** From the click that adds a variable until the player has taken up the work anew. */
async function timeToSimulator(megabytes: number): Promise<number> {
  const work = new StageWork();
  const folder = join(work.folder, 'extensions-dev/hud');
  mkdirSync(folder, { recursive: true });
  // With 0 megabytes this list is empty and the rest runs alike, so the notes are the only
  // difference between the two measurements.
  const notes = Array.from({ length: megabytes }, (_, index) => [`${index}.txt`, 'x'.repeat(2 ** 20)] as const);
  for (const [path, text] of [...Object.entries(starterFiles('runtime-overlay', ID)), ...notes]) {
    writeFileSync(join(folder, path), text);
  }
  try {
    const page = await work.open();
    const records = join(work.folder, 'runtime-extensions.json');
    const stored = () => existsSync(records) && readFileSync(records, 'utf8').includes(ID);
    // Waits until the extension has been recorded in the work, so that its first compile does not
    // fall into the measured rounds.
    await expect.poll(stored, { timeout: 60_000 }).toBe(true);
    await page.getByRole('button', { name: '试玩', exact: true }).click();
    await page.locator('iframe[title="试玩"]').contentFrame().getByText('开始', { exact: true }).waitFor();
    await page.getByRole('button', { name: '数值与道具' }).click();
    // The handle keeps `found` in the page; the listeners go on filling the same array that is
    // polled below.
    const times = await page.evaluateHandle(() => {
      const found: number[] = [];
      let clickedAt = 0;
      // Listens in the capture phase, so the clock starts before the button's own handlers run.
      addEventListener('click', () => (clickedAt = performance.now()), true);
      addEventListener('message', ({ data }) => {
        // Zero means that no click is waiting. Messages from the player's first start, or a second
        // one after the same click, are passed over.
        if (data.type !== 'STORY_READY' || !clickedAt) return;
        found.push(performance.now() - clickedAt);
        clickedAt = 0;
      });
      return found;
    });
    for (let round = 1; round <= 5; round++) {
      // Lets the previous round's work settle before the next click.
      await page.waitForTimeout(1000);
      await page.getByRole('button', { name: '新增变量' }).first().click();
      await page.waitForFunction(([found, count]) => found.length === count, [times, round] as const);
    }
    return Math.min(...(await times.jsonValue()));
  } finally {
    await work.studio.end();
  }
}
