/*
 * Measures two ways into the studio's tools. The first row calls a tool directly on a document in
 * this process, against writing that document as JSON. The second starts the studio and has an
 * outside MCP client call it through the bridge, against the same client in front of a tiny server
 * with a fixed answer.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildInteraction, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { addEntity } from '#studio/core-api/stage/entities.ts';
import { OpenDocument } from '#studio/state/document/OpenDocument.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { connectMcpClient } from '../e2e/mcp-client.ts';
import { StudioApp } from '../e2e/studio-app.ts';
import { type BenchRow, fastest } from './row.ts';

export const rows: BenchRow[] = [
  {
    name: 'a tool adds a sticker in a work of 50 chapters, against JSON.stringify of it',
    limit: 2,
    run: editLargeWork,
  },
  {
    name: 'a small read by an outside client, against a bridge that answers at once',
    limit: 3,
    run: readThroughBridge,
  },
];

async function editLargeWork(): Promise<number> {
  const many = <T>(count: number, make: (index: number) => T) =>
    Array.from({ length: count }, (_, index) => make(index));
  const stage = { entities: many(3, (index) => ({ id: `button-${index}`, type: 'button' })) };
  // Fifty chapters with 40 scenes and 20 interactions each make 3,000 nodes.
  const chapters = many(50, (chapter) =>
    buildChapter({
      scenes: many(40, (index) => buildScene(`scene-${chapter}-${index}`)),
      interactions: many(20, (index) => buildInteraction(`choice-${chapter}-${index}`, { stage })),
    }),
  );
  const document = new OpenDocument();
  document.open(ingestPloqEntries(buildWork({ chapters })), null);
  const context = createStudioExecutionContext(document.work, { caller: { source: 'agent' } });
  const edit = () => addEntity.execute({ chapterIndex: 25, nodeId: 'choice-25-3', entity: {} }, context);
  // Each of the twelve edits adds a further sticker to the same interaction. The JSON is timed
  // after them, on the work as they left it.
  const ratio = (await fastest(12, edit)) / (await fastest(12, () => JSON.stringify(document.current)));
  document.close();
  return ratio;
}

async function readThroughBridge(): Promise<number> {
  const studio = await new StudioApp().start();
  const answer = JSON.stringify({ success: true, data: {}, protocolVersion: 2, appInstanceId: 'instant' });
  const instant = createServer((_, response) => response.end(answer));
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(instant.listen(0, '127.0.0.1'), 'listening');
  try {
    const info = await studio.page.evaluate(() => vantoroDesktop!.mcp.getBridgeInfo());
    const instantFile = join(studio.folder, 'instant.json');
    const { port } = instant.address() as AddressInfo;
    // The client finds its bridge through this file. Its appInstanceId matches the one in the
    // fixed answer.
    writeFileSync(instantFile, JSON.stringify({ port, token: 'instant', appInstanceId: 'instant' }));
    // The two clients differ only in their environment, so the cost of the client program and its
    // protocol is in both figures, and the ratio shows what the studio adds.
    const timeOf = async (env: Record<string, string>) => {
      const client = await connectMcpClient({ command: info.launchCommand, args: [info.serverScriptPath], env });
      // Gives the real studio a project whose chapters can be listed.
      await client.call('workspace_createProject');
      const time = await fastest(300, () => client.call('graph_listChapters'));
      await client.close();
      return time;
    };
    // The client of the studio is closed before the other one starts. With 5 ms against 2 ms the
    // row reads 2.50.
    return (await timeOf(info.launchEnv)) / (await timeOf({ VANTORO_BRIDGE_FILE: instantFile }));
  } finally {
    instant.close();
    await studio.end();
  }
}
