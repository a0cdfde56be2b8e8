/*
 * Checks when signal stores notify, that a start scene is consumed once, and that extension
 * patches for one project queue up. The patch test replaces the desktop bridge with an in-memory
 * record, so the real read, merge and write steps run against it.
 */
import { expect, test, vi } from 'vitest';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { patchExtensionState, readExtensionState } from './extensionState.ts';
import { consumeSandboxStartScene, requestSandboxStartScene } from './simulator.ts';

test('only a real change is heard, and late listeners wait for the next one', () => {
  // NaN === NaN is false, so Object.is is what lets a second NaN count as no change.
  const server = createSignalStore({ port: NaN }, { equals: (a, b) => Object.is(a.port, b.port) });
  const late = vi.fn<() => void>();
  // Subscribes late in the middle of a notification. The first change must therefore give counts
  // of 1 and 0, and the second, after stop, 1 and 1.
  const heard = vi.fn<() => void>(() => void server.subscribe(late));
  const stop = server.subscribe(heard);
  server.set({ port: NaN });
  server.set((current) => current);
  expect(heard).not.toHaveBeenCalled();

  server.set({ port: 5188 });
  expect([heard.mock.calls.length, late.mock.calls.length]).toEqual([1, 0]);
  stop();
  server.set(({ port }) => ({ port: port + 1 }));
  expect([heard.mock.calls.length, late.mock.calls.length]).toEqual([1, 1]);
  expect(server.get()).toEqual({ port: 5189 });
});

test('a requested start scene is taken once', () => {
  requestSandboxStartScene('rain');
  requestSandboxStartScene('harbour');
  expect([consumeSandboxStartScene(), consumeSandboxStartScene()]).toEqual(['harbour', null]);
});

test('extensions that save at the same time keep all their values, also after a failed save', async () => {
  let stored: Record<string, unknown> = { sidebarWidth: 280, extensions: { 'ext.a.notes': { font: 'serif' } } };
  // The awaited tick leaves a gap before the record is stored. Overlapping patches would merge
  // into the same old extensions, and the last write would drop the others' keys.
  const patchLocalState = vi.fn<(root: string, patch: object) => Promise<void>>(async (_, patch) => {
    await Promise.resolve();
    stored = { ...stored, ...patch };
  });
  // Only the first write fails, so lost never reaches the record, while the queued patches must
  // still run.
  patchLocalState.mockRejectedValueOnce(new Error('磁盘已满'));
  vi.stubGlobal('vantoroDesktop', { project: { readLocalState: async () => stored, patchLocalState } });

  const saves = [{ lost: 1 }, { size: 12 }, { open: true }].map((patch) =>
    patchExtensionState('/works/rain', 'ext.a.notes', patch),
  );
  await expect(saves[0]).rejects.toThrow('磁盘已满');
  // Another namespace shares the queue, because patches are chained by project root.
  await Promise.all([...saves.slice(1), patchExtensionState('/works/rain', 'ext.b.map', { zoom: 2 })]);
  expect(stored).toEqual({
    sidebarWidth: 280,
    extensions: { 'ext.a.notes': { font: 'serif', size: 12, open: true }, 'ext.b.map': { zoom: 2 } },
  });
  await expect(readExtensionState('/works/rain', 'ext.c.none')).resolves.toBeUndefined();
});
