import { expect, test, vi } from 'vitest';
import { bridgeSource, type Transport } from './buildBridge.ts';
import type { VantoroDesktop } from './channels.ts';

function openBridge() {
  const transport = {
    constants: { isPackaged: false },
    call: vi.fn<Transport['call']>(async () => 'answer'),
    post: vi.fn<Transport['post']>(),
    on: vi.fn<Transport['on']>(),
    pathsOf: (files: unknown[]) => files.map((file) => `/films/${(file as File).name}`),
  } satisfies Transport;
  // As in the page: from its text alone.
  // oxlint-disable-next-line typescript/no-implied-eval
  const build = new Function('transport', `return (${bridgeSource()})(transport)`) as (
    from: Transport,
  ) => VantoroDesktop;
  return { transport, bridge: build(transport) };
}

test('the page sees 194 members, each of the 193 channels behind one of them', () => {
  const { bridge } = openBridge();
  const count = (members: object): number =>
    Object.values(members).reduce<number>(
      (sum, member) => sum + (typeof member === 'object' ? count(member as object) : 1),
      0,
    );
  expect(count(bridge)).toBe(194);
  const channels = bridgeSource().match(/"(channel|name)":"[^"]+"/g);
  expect(new Set(channels).size).toBe(193);
});

test('arguments go through unchanged but for the few that handlers want in another form', async () => {
  const { transport, bridge } = openBridge();
  await expect(bridge.project.renamePath('/a', 'b')).resolves.toBe('answer');
  await bridge.project.pickSingleFile(null);
  await bridge.extensions.readDir('rain');
  await bridge.capturePreviewScreenshot(null);
  await bridge.capturePreviewScreenshot({ window: 'auto' });
  expect(transport.call.mock.calls).toEqual([
    ['project:rename-path', ['/a', 'b']],
    ['project:pick-single-file', [{}]],
    ['extensions:read-dir', ['rain', '']],
    ['preview:capture-screenshot', []],
    ['preview:capture-screenshot', [{ window: 'auto' }]],
  ]);
  bridge.project.ackFlushBeforeClose(3, false);
  bridge.updateCrashContext({ view: 'canvas' });
  expect(transport.post.mock.calls).toEqual([
    ['project:flush-ack', { id: 3, ok: false }],
    ['app:crash-context', { view: 'canvas' }],
  ]);
  expect(bridge.isPackaged).toBe(false);
  expect(bridge.project.getPathForFile({ name: 'rain.mp4' } as File)).toBe('/films/rain.mp4');
});
