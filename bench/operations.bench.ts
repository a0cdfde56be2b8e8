/*
 * Measures tools of the studio on large works. Three rows run in this Node process: withWork opens
 * a generated chapter as a document, hands the measure an execution context with the agent as
 * caller, and closes the document afterwards. The row about a hundred renames goes through a real
 * page instead, with a scripted backend in place of a model. The ratios compare a tool with a
 * plain operation on the same data, so they depend little on the speed of the machine.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { ingestPloqEntries } from '#schema';
import { buildWork } from '#schema/testing/work-builder.ts';
import { updateNode } from '#studio/core-api/graph/editing.ts';
import { getChapter } from '#studio/core-api/graph/reading.ts';
import { MentionRegistry } from '#studio/core-api/mentions/registry.ts';
import { OpenDocument } from '#studio/state/document/OpenDocument.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import * as projectFs from '../studio/desktop/project/projectFs.ts';
import { connectOwnModel } from '../e2e/agent-panel.ts';
import { startDevBackend } from '../tools/dev-backend/server.ts';
import { openChapter } from './canvas.bench.ts';
import { placedChapter } from './large-chapter.ts';
import { type BenchRow, fastest } from './row.ts';
import { startThreadClock } from './scriptTime.ts';

const RUNS = 15;

async function withWork(
  interactions: number,
  root: string,
  measure: (context: StudioExecutionContext) => Promise<number>,
) {
  const opened = new OpenDocument();
  opened.open(ingestPloqEntries(buildWork({ chapters: [placedChapter(interactions)] })), root);
  try {
    // The await keeps the document open until the measure is done; a bare return would run the
    // finally block first.
    return await measure(createStudioExecutionContext(opened.work, { caller: { source: 'agent' } }));
  } finally {
    opened.close();
  }
}

export const rows: BenchRow[] = [
  {
    name: 'a tool renames one node among 3,000, against a structured clone of the work',
    limit: 1,
    run: () =>
      withWork(1000, '/films/long', async (context) => {
        let count = 0;
        // The label goes "0", "1", "2" and so on, so that each run is a real change and not a
        // rename to the same name.
        const renaming = await fastest(RUNS, () => updateNode({ nodeId: 'scene-900', label: `${count++}` }, context));
        return renaming / (await fastest(RUNS, () => structuredClone(context.getSnapshot())));
      }),
  },
  {
    name: 'an answer of the agent that renames a hundred of 1,000 nodes, over one that renames a single one',
    limit: 500,
    unit: 'ms',
    run: renameHundred,
  },
  {
    name: 'a tool reads a chapter of 3,000 nodes, against writing the chapter as JSON',
    limit: 2,
    run: () =>
      withWork(1000, '/films/long', async (context) => {
        // Reads and reference concern the same chapter, so both grow with its nodes.
        const reading = await fastest(RUNS, () => getChapter(0, context));
        return reading / (await fastest(RUNS, () => JSON.stringify(context.getSnapshot().chapters[0])));
      }),
  },
  {
    name: 'the second "@" search over 2,000 files and 20 Word files, against one read of their tree',
    limit: 2,
    run: async () => {
      const root = await mkdtemp(join(tmpdir(), 'studio-bench-'));
      const { readDirTreeIfExists, readBinaryFileIfExists } = projectFs;
      // Bytes become text, and a file that yields undefined stays undefined.
      const readTextFileIfExists = async (path: string) => (await projectFs.readFileBytesIfExists(path))?.toString();
      // The search runs outside the page here, so the desktop bridge that it reads files through
      // is replaced by the real file functions.
      Object.assign(globalThis, {
        vantoroDesktop: { project: { readDirTreeIfExists, readBinaryFileIfExists, readTextFileIfExists } },
      });
      try {
        await fillProject(root);
        return await withWork(10, root, async (context) => {
          // Not measured: whatever the first search keeps from the tree and the Word files is
          // there for the timed ones.
          await MentionRegistry.search('@', context);
          const searching = await fastest(RUNS, () => MentionRegistry.search('@', context));
          return searching / (await fastest(RUNS, () => readDirTreeIfExists(root)));
        });
      } finally {
        // Later rows run in the same process and should not find this bridge.
        globalThis.vantoroDesktop = undefined;
        await rm(root, { recursive: true });
      }
    },
  },
];

/** Processor time of the whole page, with the panel's steps, the canvas and the checkpoints. */
async function renameHundred(): Promise<number> {
  const backend = await startDevBackend();
  const studio = await openChapter(333);
  const { page } = studio;
  const timeOf = async (count: number) => {
    // All the calls come in a single answer. The time as label makes the names differ from those
    // of the run before.
    const calls = Array.from({ length: count }, (_, index) => ({
      name: 'graph_updateNode',
      arguments: { nodeId: `scene-${index}`, label: `${Date.now()}` },
    }));
    backend.scriptAgent([{ calls }, { text: '改好了' }]);
    const clock = await startThreadClock(page, 'TaskDuration');
    const before = await clock.read();
    await page.locator('.agent-composer textarea').fill('go');
    await page.keyboard.press('Enter');
    const status = page.locator('.agent-msg').last().getByRole('status');
    // Waiting for the status to appear comes first, as its absence before the task starts would
    // otherwise pass for the end of the task.
    await status.waitFor();
    await status.waitFor({ state: 'detached' });
    // Work that follows the answer still belongs to the figure.
    await page.waitForTimeout(1000);
    const time = (await clock.read()) - before;
    await clock.stop();
    return time;
  };
  try {
    // The panel has to be open before the model can be connected in it.
    await page.getByRole('button', { name: 'AI 助手' }).click();
    await connectOwnModel(page, backend);
    const times = { single: [] as number[], hundred: [] as number[] };
    // Single and hundred alternate, so a page that slows down over time burdens both alike.
    for (let run = 0; run < 3; run++) {
      times.single.push(await timeOf(1));
      times.hundred.push(await timeOf(100));
    }
    // The difference takes out what a message costs in itself. With 900 ms and 500 ms, the 99
    // further renames cost 400 ms, which is within the limit.
    return Math.min(...times.hundred) - Math.min(...times.single);
  } finally {
    await studio.end();
    await backend.close();
  }
}

async function fillProject(root: string): Promise<void> {
  const endings = ['mp4', 'png', 'ts', 'md'];
  for (let index = 0; index < 2000; index++) {
    // Fifty folders get forty files each, and the four endings take turns: index 53 becomes
    // 文件53.png in folder-3.
    await projectFs.writeTextFile(join(root, `folder-${index % 50}`, `文件${index}.${endings[index % 4]}`), 'x');
  }
  // A Word file is a zip archive whose text lies in word/document.xml. These bytes are made once
  // and written twenty times.
  const script = zipSync({ 'word/document.xml': strToU8('<w:p><w:r><w:t>雨一直下。</w:t></w:r></w:p>'.repeat(5000)) });
  for (let index = 0; index < 20; index++) {
    await projectFs.writeTextFile(join(root, 'docs', `剧本${index}.docx`), script);
  }
}
