/*
 * Runs a StudioConnection against a stubbed fetch and records the knownWork that each call sends
 * along.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { PROTOCOL_VERSION } from '#desktop/mcp/runtimeFile.ts';
import { folderWith } from '#desktop/project/testFolder.ts';
import { StudioConnection } from './studio.ts';

test('after a refusal the other calls of the turn still say what the model has taken the work for', async () => {
  // Serves both as the runtime file and as the answer to the health check, so the two agree and
  // find accepts the studio.
  const info = { protocolVersion: PROTOCOL_VERSION, appInstanceId: 'studio', token: 'token', port: 1 };
  const folder = await folderWith({ 'studio.json': JSON.stringify(info) });
  const sent: unknown[] = [];
  vi.stubGlobal('fetch', async (address: string, { body }: { body?: string }) => {
    // Asked by find before the first call, and without a body, so it must be answered before the
    // body is parsed.
    if (address.endsWith('/health')) return Response.json(info);
    sent.push((JSON.parse(body!) as { knownWork?: unknown }).knownWork);
    // The push comes first, so the length is this call's number: the first and fifth succeed, the
    // others are refused.
    return Response.json({ success: [1, 5].includes(sent.length), knownWork: sent.length });
  });
  vi.useFakeTimers();
  const studio = new StudioConnection(join(folder, 'studio.json'));
  for (let count = 0; count < 3; count++) await studio.call('/api/call-core-api');
  vi.advanceTimersByTime(1000);
  // The next refusal is followed by a success, which tells more.
  for (let count = 0; count < 2; count++) await studio.call('/api/call-core-api');
  vi.advanceTimersByTime(1000);
  await studio.call('/api/call-core-api');
  expect(sent).toEqual([undefined, 1, 1, 2, 2, 5]);
});
