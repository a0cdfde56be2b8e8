/*
 * Checks what `callTool` makes of a single bridge answer, which a stub connection gives to every
 * call.
 */
import { expect, test } from 'vitest';
import { NO_PROJECT } from '#desktop/bridge/mcp.ts';
import type { BridgeAnswer, StudioConnection } from './studio.ts';
import { callTool } from './tools.ts';

const resultOf = (answer: BridgeAnswer) =>
  callTool({ call: async () => answer } as unknown as StudioConnection, 'vantoro_fs_readTextFile');

test('what a client can’t take in, and a call without an open work, become errors that name the way on', async () => {
  // Each quote is escaped twice and so takes four bytes in the result: 3 MiB become 12 MiB, over
  // the limit, while the 2 MiB tried next become 8 MiB and pass.
  const quotes = '"'.repeat(3 * 1024 * 1024);
  expect(await resultOf({ success: true, data: quotes })).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('缩小范围') }],
  });
  expect(await resultOf({ success: true, data: quotes.slice(1024 * 1024) })).not.toHaveProperty('isError');
  expect(await resultOf({ success: false, error: NO_PROJECT })).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('vantoro_projects_listRecent') }],
  });
});
