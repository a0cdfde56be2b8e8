import { expect, test, vi } from 'vitest';
import { bridgeSource, type Transport } from './buildBridge.ts';
import { BRIDGE, type VantoroDesktop } from './channels.ts';
import type { Member } from './members.ts';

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

test('the page sees every member of the table, and no other', () => {
  const namesIn = (members: object, path = ''): string[] =>
    Object.entries(members).flatMap(([name, member]: [string, unknown]) => {
      const isGroup = typeof member === 'object' && typeof (member as Partial<Member>).kind !== 'string';
      return isGroup ? namesIn(member as object, `${path}${name}.`) : [path + name];
    });
  expect(namesIn(openBridge().bridge)).toEqual(namesIn(BRIDGE));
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
