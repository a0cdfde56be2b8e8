/*
 * Measures how the agent panel slows down as a conversation grows. withTurns writes a saved
 * conversation into a copy of the sample work, starts a dev backend and a studio on it, waits for
 * the canvas, and hands the page to a measure. Three rows divide the time of a long conversation
 * by that of a short one, each in a studio of its own; the last compares streaming with idling
 * inside one studio.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { StudioApp } from '../e2e/studio-app.ts';
import { DEV_SIGN_IN, type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';
import { frameTime } from './canvas.bench.ts';
import type { BenchRow } from './row.ts';
import { scriptTime } from './scriptTime.ts';

type Measure = (page: Page, backend: DevBackend) => Promise<number>;

function writeConversation(work: string, turns: number): void {
  const folder = join(work, '.HV/agent-sessions');
  // A turn makes two messages, so 100 turns are the 200 messages that the last row names. With 0
  // turns the list is empty, and both files are written all the same.
  const messages = Array.from({ length: turns }, (_, turn) => [
    { role: 'user', text: `第 ${turn} 个问题` },
    { role: 'assistant', text: `**第 ${turn} 个回答**\n\n- 灯塔\n- 暗礁\n\n${'海浪很大。'.repeat(30)}` },
  ]).flat();
  const meta = { id: 'long', title: '长对话', createdAt: 1, updatedAt: 1, messageCount: messages.length };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'index.json'), JSON.stringify([{ ...meta, totalCostCredits: 0 }]));
  writeFileSync(join(folder, 'long.json'), JSON.stringify(messages));
}

async function withTurns(turns: number, measure: Measure): Promise<number> {
  const backend = await startDevBackend();
  const studio = new StudioApp();
  try {
    studio.copySample();
    // Has to be on disk before the studio starts, so that the work is opened with the conversation
    // already in it.
    writeConversation(join(studio.folder, 'work'), turns);
    await studio.start({ args: ['--project', 'work'], env: { VTS_API_BASE: backend.url } });
    await studio.page.locator('.react-flow__node').first().waitFor();
    // Leaves the focus in the composer. The row that times keys and signIn both type without
    // looking for the field first.
    await studio.page.locator('.agent-composer textarea').click();
    return await measure(studio.page, backend);
  } finally {
    await studio.end();
    await backend.close();
  }
}

/**
 * Gives a function, so that no studio starts before the row is run. The long side is over and
 * closed before the short one begins.
 */
const against = (long: number, short: number, measure: Measure) => async () =>
  (await withTurns(long, measure)) / (await withTurns(short, measure));

const togglePanel = (page: Page) => page.getByRole('button', { name: 'AI 助手' }).click();

/** Sending asks for the sign-in. */
async function signIn(page: Page) {
  // The newline is typed as Enter, which sends the text.
  await page.keyboard.type('go\n');
  await page.getByRole('dialog').getByRole('textbox').first().fill('dev');
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${DEV_SIGN_IN.password}\n`);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

async function stream(page: Page, backend: DevBackend, chunks: number, pieceMs: number) {
  backend.scriptAgent([{ text: '浪很大'.repeat(chunks), pieceMs }]);
  await page.locator('.agent-composer textarea').fill('go');
  await page.keyboard.press('Enter');
  // Both waits are needed: without the first, the second would pass at once while no status is
  // there yet, and the time would end before the reply.
  const status = page.locator('.agent-msg').last().getByRole('status');
  await status.waitFor();
  await status.waitFor({ state: 'detached' });
}

export const rows: BenchRow[] = [
  {
    name: 'open a conversation of 500 turns, against one of 5',
    limit: 2,
    run: against(500, 5, async (page) => {
      // The panel is open by now, since withTurns has clicked in it. This closes it untimed, and
      // the timed click opens it again.
      await togglePanel(page);
      return scriptTime(page, async () => {
        await togglePanel(page);
        await page.locator('.agent-msg').last().waitFor();
      });
    }),
  },
  {
    name: 'keys in the composer under 200 turns, against none',
    limit: 1.3,
    run: against(200, 0, (page) => scriptTime(page, () => page.keyboard.type('lighthouse'.repeat(10)))),
  },
  {
    name: 'stream 2,000 chunks into 200 turns, against 2',
    limit: 1.5,
    run: against(200, 2, async (page, backend) => {
      await signIn(page);
      return scriptTime(page, () => stream(page, backend, 2000, 1));
    }),
  },
  {
    name: 'frames while streaming into 200 messages, against idle',
    limit: 1.2,
    run: () =>
      withTurns(100, async (page, backend) => {
        await signIn(page);
        // frameTime repeats its gesture, so several replies are streamed into the same
        // conversation, and the best run counts.
        const idle = await frameTime(page, () => page.waitForTimeout(2000));
        return (await frameTime(page, () => stream(page, backend, 200, 10))) / idle;
      }),
  },
];
