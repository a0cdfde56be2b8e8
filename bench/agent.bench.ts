/*
 * Measures what the agent adds to work that has to be done anyway. Each row opens a generated work
 * of fifty chapters and gets an execution context on it from withFiftyChapters, which closes the
 * document afterwards. One row sets an edit against writing the work as JSON, one sets the agent's
 * loop against the bare requests and edits, and one compares the size of packed states with that
 * of the work.
 */
import { ingestPloqEntries } from '#schema';
import { buildWork } from '#schema/testing/work-builder.ts';
import { ContextManager } from '#studio/agent/context/history.ts';
import { InputQueue } from '#studio/agent/loop/InputQueue.ts';
import type { LlmAdapter } from '#studio/agent/loop/messages.ts';
import { DEFAULT_LIMITS, runAgentLoop } from '#studio/agent/loop/runAgentLoop.ts';
import { generateAgentTools } from '#studio/agent/loop/studioTools.ts';
import { readSseStream } from '#studio/agent/models/eventStream.ts';
import { wireTools } from '#studio/agent/models/request.ts';
import { packStates } from '#studio/agent/revert/packing.ts';
import { STUDIO_BLUEPRINT_SKILL as skill } from '#studio/agent/skills/skills.ts';
import { updateNode } from '#studio/core-api/graph/editing.ts';
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { OpenDocument } from '#studio/state/document/OpenDocument.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { DEV_TOKEN, startDevBackend } from '../tools/dev-backend/server.ts';
import { placedChapter } from './large-chapter.ts';
import { type BenchRow, fastest } from './row.ts';

// The runner loads no modules once this file has been read.
await loadStudioApis();

async function withFiftyChapters(measure: (context: StudioExecutionContext) => Promise<number>) {
  const opened = new OpenDocument();
  // Index 0 is falsy, so only chapters 1 to 49 get a prefix, 'c1-' to 'c49-'. That keeps their ids
  // apart from the plain 'scene-1' that renaming addresses.
  const chapters = Array.from({ length: 50 }, (_, index) => placedChapter(10, 60, index ? `c${index}-` : ''));
  opened.open(ingestPloqEntries(buildWork({ chapters })), '/films/long');
  // Closes the document whether the measure succeeds or fails, and passes its result on. The
  // measures are async, so what they throw arrives here as a rejection.
  return measure(createStudioExecutionContext(opened.work, { caller: { source: 'agent' } })).finally(() =>
    opened.close(),
  );
}

/**
 * The label follows the count, so that an edit differs from the one before it and has something to
 * change.
 */
const renaming = (count: number) => ({ nodeId: 'scene-1', label: `${count}` });

async function twentyRounds(context: StudioExecutionContext): Promise<number> {
  const backend = await startDevBackend();
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${DEV_TOKEN}` };
  const post = (body: unknown) =>
    fetch(`${backend.url}/api/creator/agent/chat`, { method: 'POST', headers, body: JSON.stringify(body) });
  const replies = Array.from({ length: 20 }, (_, n) => ({
    text: '改名',
    calls: [{ name: 'graph_updateNode', arguments: renaming(n) }],
  }));
  const tools = await generateAgentTools(() => context, {});
  // Gathers the requests of all repetitions of the loop, for the plain side to send again.
  const bodies: unknown[] = [];
  const llm: LlmAdapter = {
    async *stream({ messages }) {
      bodies.push({ messages, tools: wireTools(tools) });
      // Sends the very body that was just recorded, so both sides post the same content.
      yield* readSseStream((await post(bodies.at(-1))).body!, {});
    },
  };
  // Drops what the loop writes. Nothing holds the controller, so the signal is never aborted.
  const sink = { write() {}, signal: new AbortController().signal };
  try {
    const loop = await fastest(5, () => {
      backend.scriptAgent(replies);
      // A new history and a new queue for each repetition: otherwise the messages of earlier runs
      // would pile up, and later runs would send longer requests.
      const history = new ContextManager([{ role: 'system', content: skill.systemPrompt }]);
      const input = { sessionId: '', taskId: '', skill, limits: DEFAULT_LIMITS, history, inputQueue: new InputQueue() };
      return runAgentLoop({ llm, tools, sink }, input);
    });
    // Must come after the loop, whose first twenty bodies it replays. It reads each reply as bare
    // text and makes the rename directly, so what the loop takes beyond this is its own work.
    const plain = await fastest(5, async () => {
      backend.scriptAgent(replies);
      for (const [index, body] of bodies.slice(0, 20).entries()) {
        await (await post(body)).text();
        updateNode(renaming(index), context);
      }
    });
    return loop / plain;
  } finally {
    await backend.close();
  }
}

export const rows: BenchRow[] = [
  {
    name: 'a tool edits one of 50 chapters, against writing the work as JSON',
    limit: 2,
    run: () =>
      withFiftyChapters(async (context) => {
        let count = 0;
        const editing = await fastest(30, () => updateNode(renaming(count++), context));
        // Writing JSON goes through all fifty chapters, which gives a measure of the whole work on
        // the same machine.
        return editing / (await fastest(30, () => JSON.stringify(context.getSnapshot())));
      }),
  },
  {
    name: '20 rounds of the agent, against the same requests and tools alone',
    limit: 1.5,
    run: () => withFiftyChapters(twentyRounds),
  },
  {
    name: 'the checkpoints of 50 edits of one of 50 chapters, against the work',
    limit: 0.1,
    run: () =>
      withFiftyChapters(async (context) => {
        const anchor = context.getSnapshot();
        const steps = new Map<string, typeof anchor>();
        for (let count = 0; count < 50; count++) {
          // Taken before the edit: call_0 holds the work as it was at the anchor, and call_49 the
          // work after 49 edits.
          steps.set(`call_${count}`, context.getSnapshot());
          updateNode(renaming(count), context);
        }
        // Compares lengths of text instead of times, so the speed of the machine has no part in
        // it. At the limit of 0.1, fifty states take a tenth of the room of one work.
        return JSON.stringify(packStates(anchor, steps)).length / JSON.stringify(anchor).length;
      }),
  },
];
