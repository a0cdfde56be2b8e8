/*
 * Checks what the stage inspector and the variable monitor cost: the script of a field's edit, the
 * frames of a running simulator, and the code added to the first load. The first two open a
 * generated stage through `withStage`, which ends the studio whatever happens; the third builds
 * the studio in memory and adds up module sizes. All three answer a ratio, so 1 means no extra
 * cost.
 */
import { fileURLToPath } from 'node:url';
import type { Page } from '@playwright/test';
import { build, type Rolldown } from 'vite';
import { StageWork } from '../e2e/stage-work.ts';
import { frameTime } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';
import { scriptTime } from './scriptTime.ts';

export const rows: BenchRow[] = [
  {
    name: 'script of one field’s edit among 200 stickers, against five',
    limit: 2,
    run: async () => (await withStage(200, editTime)) / (await withStage(5, editTime)),
  },
  {
    name: 'frames of the simulator while 200 variables change, with the monitor against without',
    limit: 1.2,
    run: () => withStage(0, monitorCost),
  },
  {
    name: 'script of the first load, against that without the stage tab',
    limit: 1.05,
    run: firstLoadGrowth,
  },
];

async function withStage(stickers: number, measure: (page: Page, work: StageWork) => Promise<number>): Promise<number> {
  const entities = Array.from({ length: stickers }, (_, index) => ({
    id: `sticker-${index}`,
    transform: { x: (index % 20) / 22 - 0.45, y: Math.floor(index / 20) / 12 - 0.4, w: 0.04 },
    visual: { text: String(index) },
    emitters: [{ signalName: `signal-${index}` }],
  }));
  const work = new StageWork();
  try {
    return await measure(await work.open({ entities }), work);
  } finally {
    await work.studio.end();
  }
}

async function editTime(page: Page, work: StageWork): Promise<number> {
  await work.showStage();
  await page.locator('[data-sticker-row="sticker-0"] .uc-title').click();
  const sizes = page.getByRole('group', { name: '字号' });
  const times: number[] = [];
  // The sizes 16 and 12 alternate, so no click picks the size that the round before has set.
  for (let round = 0; round < 12; round++) {
    // Found and pointed at beforehand, so that only the click counts.
    await sizes.getByRole('button', { name: round % 2 ? '12' : '16' }).hover();
    times.push(
      await scriptTime(page, async () => {
        await page.mouse.down();
        await page.mouse.up();
      }),
    );
  }
  // Of twelve sorted times this is the seventh, the upper of the two in the middle, so a few slow
  // rounds don't decide.
  return times.toSorted((a, b) => a - b)[times.length / 2]!;
}

async function monitorCost(page: Page): Promise<number> {
  await page.locator('.react-flow__node').first().waitFor();
  // Listening starts before the click, or the player's first message could be missed. That message
  // is kept as the envelope for those sent later.
  const heard = page.evaluate(
    () =>
      new Promise<object>((resolve) =>
        addEventListener(
          'message',
          ({ data }: MessageEvent<{ sessionId?: string }>) => data.sessionId && resolve(data),
        ),
      ),
  );
  const [envelope] = await Promise.all([heard, page.getByRole('button', { name: '试玩', exact: true }).click()]);
  const player = (await (await page.locator('iframe[title="试玩"]').elementHandle()).contentFrame())!;
  // In each of 120 frames all 200 variables take the frame's number, so every message changes all
  // of them. It is posted from inside the player's frame and carries its session, with only type
  // and variables replaced.
  const changeVariables = () =>
    player.evaluate(async (message) => {
      for (let frame = 0; frame < 120; frame++) {
        const variables = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`local:v${index}`, frame]));
        parent.postMessage({ ...message, type: 'VARIABLES_CHANGE', variables }, '*');
        await new Promise(requestAnimationFrame);
      }
    }, envelope);

  const open = await frameTime(page, changeVariables);
  // Proves that the monitor was really listing the variables during the first measurement, before
  // the click changes the view for the second.
  await page.getByText('[临时] v0').waitFor();
  await page.getByRole('button', { name: '数值与道具' }).click();
  return open / (await frameTime(page, changeVariables));
}

const OF_STAGE_TAB = /src\/(layout\/(stage|stage-inspector|work-screens)|state\/stages|drawing)\//;

/** What is loaded until a work shows: the entry, the workbench, and all that they import at once. */
async function firstLoadGrowth(): Promise<number> {
  const configFile = fileURLToPath(new URL('../studio/vite.config.ts', import.meta.url));
  const { output } = (await build({
    configFile,
    logLevel: 'silent',
    build: { write: false },
  })) as Rolldown.RolldownOutput;
  const chunks = output.filter((file) => file.type === 'chunk');
  const loaded = new Set(chunks.filter(({ isEntry, name }) => isEntry || name === 'entry' || name === 'Workbench'));
  // A `Set` also visits what is added during the loop, so imports of imports are followed to the
  // end. A chunk already present isn't added twice, so circles stop. Dynamic imports aren't in
  // `imports` and stay out.
  for (const { imports } of loaded)
    chunks.filter(({ fileName }) => imports.includes(fileName)).forEach((chunk) => loaded.add(chunk));
  const modules = [...loaded].flatMap((chunk) => Object.entries(chunk.modules));
  const sizeOf = (some: typeof modules) => some.reduce((sum, [, { renderedLength }]) => sum + renderedLength, 0);
  // With 1050 kB in all, 50 of them from the stage tab, this gives 1050 / 1000 = 1.05. Backslashes
  // are turned so that the pattern fits Windows paths too.
  return sizeOf(modules) / sizeOf(modules.filter(([id]) => !OF_STAGE_TAB.test(id.replaceAll('\\', '/'))));
}
