import { expect, type StudioApp } from '../e2e/studio-app.ts';
import { openChapter } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';
import { scriptTime } from './scriptTime.ts';

const ROUNDS = 8;
/** Loaded into a main process, so that the debug server can't take its first port and gives up. */
const NO_SERVER = `import { Server } from 'node:http';
  const { listen } = Server.prototype;
  Server.prototype.listen = function (port, ...rest) {
    if (port === 5188) throw new Error('held back');
    return listen.call(this, port, ...rest);
  };`;

export const rows: BenchRow[] = [
  {
    name: 'script of an edit among 3,000 nodes with the debug server running, against none',
    limit: 1.1,
    run: async () => {
      const studios = [await openChapter(1000)];
      try {
        studios.push(await openWithoutServer());
        const servers = studios.map(({ page }) => page.evaluate(() => vantoroDesktop!.extDebugServer.getInfo()));
        expect((await Promise.all(servers)).map(Boolean)).toEqual([true, false]);
        const best = [Infinity, Infinity];
        for (let round = 0; round < ROUNDS; round++) {
          for (const [index, studio] of studios.entries()) {
            best[index] = Math.min(best[index]!, await editTime(studio, `场景 ${round}`));
          }
        }
        return best[0]! / best[1]!;
      } finally {
        await Promise.all(studios.map((studio) => studio.end()));
      }
    },
  },
];

async function openWithoutServer(): Promise<StudioApp> {
  const before = process.env.NODE_OPTIONS ?? '';
  process.env.NODE_OPTIONS = `${before} --import=data:text/javascript,${encodeURIComponent(NO_SERVER)}`;
  return openChapter(1000).finally(() => (process.env.NODE_OPTIONS = before));
}

/** Until the work is saved, so that everything which follows an edit counts. */
async function editTime({ page }: StudioApp, label: string): Promise<number> {
  await page.locator('.react-flow__node[data-id="scene-0"]').click({ position: { x: 60, y: 14 } });
  const name = page.getByTitle('编辑节点名称');
  await name.focus();
  await page.waitForTimeout(500);
  return scriptTime(page, async () => {
    await name.fill(label);
    await name.blur();
    await page.waitForTimeout(4000);
  });
}
