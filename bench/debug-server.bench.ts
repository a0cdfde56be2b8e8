import type { Page } from '@playwright/test';
import { expect } from '../e2e/studio-app.ts';
import { openChapter } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';

const EDITS = 12;
/** Called by the code that tells the debug server of an edit, and nowhere else. */
const ANNOUNCEMENT = 'announceStory';
/** How much of the built script around it belongs to that code, in characters. */
const [BEFORE, AFTER] = [150, 220];

/** How the profiler calls what the thread does beside. */
const NO_SCRIPT = new Set(['(root)', '(idle)', '(program)', '(garbage collector)']);

/** Both figures come from the same edits: two studios differ by more than the limit. */
export const rows: BenchRow[] = [
  {
    name: 'script of an edit among 3,000 nodes with what it tells the debug server, against without',
    limit: 1.1,
    run: async () => {
      const studio = await openChapter(1000);
      try {
        const { page } = studio;
        expect(await page.evaluate(() => vantoroDesktop!.extDebugServer.getInfo())).toBeTruthy();
        const { all, told } = await profile(page, async () => {
          for (let edit = 0; edit < EDITS; edit++) await rename(page, `场景 ${edit}`);
        });
        expect(told).toBeGreaterThan(0);
        return all / (all - told);
      } finally {
        await studio.end();
      }
    },
  },
];

async function rename(page: Page, label: string): Promise<void> {
  const card = page.locator('.react-flow__node[data-id="scene-0"]');
  await card.click({ position: { x: 60, y: 14 } });
  await page.getByTitle('编辑节点名称').fill(label);
  await page.getByTitle('编辑节点名称').blur();
  await expect(card).toContainText(label);
  // By the page's own clock: on a busy machine the announcement is late as well.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 700)));
}

/** The time of all scripts, and of those that the announcement has called. */
async function profile(page: Page, action: () => Promise<void>) {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Profiler.enable');
  await devtools.send('Profiler.setSamplingInterval', { interval: 100 });
  await devtools.send('Profiler.start');
  await action();
  const { nodes, samples = [], timeDeltas = [] } = (await devtools.send('Profiler.stop')).profile;
  await devtools.detach();

  const isPublishing = await findPublishing(page, new Set(nodes.map(({ callFrame }) => callFrame.url)));
  const times = new Map<number, number>();
  samples.forEach((id, index) => times.set(id, (times.get(id) ?? 0) + timeDeltas[index]!));
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const sum = { all: 0, told: 0 };
  const visit = (id: number, isTold: boolean) => {
    const { callFrame, children = [] } = byId.get(id)!;
    const isOfIt = isTold || isPublishing(callFrame);
    const time = NO_SCRIPT.has(callFrame.functionName) ? 0 : (times.get(id) ?? 0);
    sum.all += time;
    if (isOfIt) sum.told += time;
    for (const child of children) visit(child, isOfIt);
  };
  visit(nodes[0]!.id, false);
  return sum;
}

async function findPublishing(page: Page, urls: Set<string>) {
  for (const url of urls) {
    if (!url.endsWith('.js')) continue;
    const text = await page.evaluate(async (address) => (await fetch(address)).text(), url);
    const lines = text.split('\n');
    const line = lines.findIndex((other) => other.includes(ANNOUNCEMENT));
    if (line === -1) continue;
    const place = lines[line]!.indexOf(ANNOUNCEMENT);
    return (frame: { url: string; lineNumber: number; columnNumber: number }) =>
      frame.url === url &&
      frame.lineNumber === line &&
      frame.columnNumber > place - BEFORE &&
      frame.columnNumber < place + AFTER;
  }
  throw new Error(`No script calls ${ANNOUNCEMENT}`);
}
