/*
 * Tests the debug server over real HTTP, with a small player folder made for each server. `start`
 * launches a server, has it stopped when the test finishes, and returns `ask` for raw responses
 * and `answer` for the status and body as one string. The tests cover files and byte ranges, the
 * token and the event stream, and the choice of a port.
 */
import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { PublishedStory } from '../../bridge/extensions.ts';
import { folderWith } from '../../project/testFolder.ts';
import { startExtDebugServer } from './server.ts';

/**
 * Port 0 lets the system pick a free one, so most servers here don't compete for a fixed port.
 */
async function start(getStory = async (): Promise<PublishedStory | null> => null, port = 0) {
  const root = await folderWith({ 'secret.txt': '', 'player/index.html': 'page', 'player/a.mp4': '0123456789' });
  const server = await startExtDebugServer({ distDir: join(root, 'player'), getStory, port });
  onTestFinished(() => server.stop());
  const ask = (path: string, init: { method?: string; body?: string; headers?: Record<string, string> } = {}) =>
    fetch(`http://127.0.0.1:${server.port}${path}`, {
      ...init,
      headers: { 'x-debug-token': server.token, ...init.headers },
    });
  const answer = async (...request: Parameters<typeof ask>) => {
    const response = await ask(...request);
    return `${response.status} ${await response.text()}`;
  };
  return { server, ask, answer };
}

test('serves the player, and nothing beside it', async () => {
  const { server, answer } = await start();
  // `%2F` survives URL parsing and becomes a slash only in `serveStatic`, whereas `fetch` would
  // resolve a plain `/../` itself. `%E0` is incomplete UTF-8, so decoding it throws.
  const paths = ['/?token=x', '/pages/debug', '/none.js', '/..%2Fsecret.txt', '/%E0'];
  expect(await Promise.all(paths.map((path) => answer(path)))).toEqual([
    '200 page',
    '200 page',
    '404 Not Found',
    '403 {"error":"forbidden"}',
    '400 {"error":"bad-path"}',
  ]);
  // Of ten bytes, `-4` means the last four, and `8-99` is cut to the end. `20-` starts past the
  // end and `0-1,4-5` is a list, so both get the whole file.
  const ranges = ['0-0', '-4', '8-99', '20-', '0-1,4-5'];
  expect(await Promise.all(ranges.map((range) => answer('/a.mp4', { headers: { range: `bytes=${range}` } })))).toEqual([
    '206 0',
    '206 6789',
    '206 89',
    '200 0123456789',
    '200 0123456789',
  ]);
  // The connection goes to the loopback address; only the `Host` header is foreign.
  const [foreign] = (await once(
    get(server.url, { headers: { host: 'evil.test:80' } }),
    'response',
  )) as IncomingMessage[];
  expect(foreign?.statusCode).toBe(403);
});

test('the work and the log need the token; revisions and log lines reach the stream', async () => {
  let story: PublishedStory | null = null;
  const { server, ask, answer } = await start(async () => story);
  // `ask` sends the right token as a header, but the empty one in the query takes precedence.
  expect(await answer('/api/story?token=')).toMatch(/^401/);
  expect(await answer('/api/story')).toBe('503 {"error":"no-story"}');
  story = { snapshot: { a: 1 }, revision: 'r1' };
  expect(await (await ask('/api/story')).json()).toEqual(story);

  // The stream must be open before `emitStory`, which reaches connected streams only.
  const events = (await ask('/api/events')).body!.pipeThrough(new TextDecoderStream()).getReader();
  server.emitStory('r2');
  const log = (body: string) => answer('/api/log', { method: 'POST', body });
  expect([await log('{'), await log('')]).toEqual(['400 {"error":"invalid-json"}', '400 {"error":"message-required"}']);
  await log('{"message":"雨","detail":null}');
  let heard = '';
  // Events can arrive in several pieces, so this reads on until the log line is there.
  while (!heard.includes('雨')) heard += (await events.read()).value;
  await events.cancel();
  expect(heard).toMatch(/^event: hello\n.+\n\nevent: story\ndata: {"revision":"r2"}\n\nevent: log\n/);
  expect(await (await ask('/api/events/recent')).json()).toMatchObject([
    { level: 'info', source: 'debug', detail: null },
  ]);
});

test('takes the next port when one is in use', async () => {
  // This server may itself have moved on from 5188, so the second is compared with its actual
  // port.
  const first = await start(undefined, 5188);
  expect((await start(undefined, first.server.port)).server.port).toBeGreaterThan(first.server.port);
});
