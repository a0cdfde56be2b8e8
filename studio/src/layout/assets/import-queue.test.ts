/*
 * Tests the import queue against a fake desktop bridge whose copies end only when a test says so.
 * Each call of `importPaths` adds an entry to `running`, and its `end` settles the promise that
 * the queue waits for. Progress events are sent by hand through `tell`. Fake timers let the delay
 * before hiding pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ImportProgress, ImportResult, VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { AssetImportQueue } from './import-queue.ts';

/** Imports wait until the test ends them. */
const running: { paths: string[]; end: (error?: Error) => void }[] = [];
/**
 * Set when the queue subscribes, so a test must call `listen` before it sends progress.
 */
let tell: (progress: ImportProgress) => void;
const cancelImport = vi.fn(async () => undefined);
const project = {
  importPaths: (paths: string[], targetDir: string) =>
    new Promise<ImportResult>((resolve, reject) => {
      const copies = paths.map((path) => `${targetDir}/${path}`);
      // Without an error, every path counts as copied: 'a' into '/work' gives '/work/a'.
      const end = (error?: Error) =>
        error ? reject(error) : resolve({ paths: copies, failures: [], cancelled: false });
      running.push({ paths, end });
    }),
  onImportProgress: (listener: typeof tell) => {
    tell = listener;
    return () => undefined;
  },
  cancelImport,
};
const progress = (phase: ImportProgress['phase'], failedCount = 0): ImportProgress => ({
  phase,
  failedCount,
  current: 1,
  total: 1,
  currentFile: '',
  percent: 100,
  importedCount: 1,
});

beforeEach(() => {
  vi.useFakeTimers();
  // Index 0 is thus the first import of the current test.
  running.length = 0;
  globalThis.vantoroDesktop = { project } as unknown as VantoroDesktop;
});
afterEach(() => {
  vi.useRealTimers();
  globalThis.vantoroDesktop = undefined;
});

test('batches follow each other, even when one fails and the list cannot be read again', async () => {
  // Only the refresh after the first batch fails; the second one succeeds.
  const refresh = vi.fn().mockRejectedValueOnce(new Error('gone'));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const queue = new AssetImportQueue(refresh);
  expect(await queue.importFiles(['  '], '/work')).toEqual([]);
  expect(queue.state.get().visible).toBe(false);

  const first = queue.importFiles(['a', ''], '/work');
  // The second batch must wait, so the bridge has seen only the first, without its empty path.
  const second = queue.importFiles(['x/b', 'c'], '/work');
  expect(running).toMatchObject([{ paths: ['a'] }]);
  running[0]!.end();
  expect(await first).toEqual(['/work/a']);
  await vi.waitFor(() => expect(running).toHaveLength(2));
  // The total counts the paths of this batch alone, and 'x/b' is shown by its file name.
  expect(queue.state.get()).toMatchObject({ phase: 'copying', total: 2, currentFile: 'b' });

  running[1]!.end(new Error('导入目标 越出允许的作品目录'));
  await expect(second).rejects.toThrow('越出');
  // A rejected batch counts each of its paths as failed, here 2.
  expect(queue.state.get()).toMatchObject({ phase: 'error', isImporting: false, visible: true, failedCount: 2 });
  expect(refresh).toHaveBeenCalledTimes(2);
  warn.mockRestore();
});

test('cancelling drops what waits and stops what runs', async () => {
  const queue = new AssetImportQueue();
  const first = queue.importFiles(['a'], '/work');
  const waiting = [queue.importFiles(['b'], '/work'), queue.importFiles(['c'], '/work')];
  await queue.cancelImport();
  expect(await Promise.all(waiting)).toEqual([[], []]);
  expect(cancelImport).toHaveBeenCalledOnce();
  // The fake `cancelImport` doesn't end the running copy, so the test does.
  running[0]!.end();
  expect(await first).toEqual(['/work/a']);
  expect(running).toHaveLength(1);
});

test('only a complete success goes by itself, unless more is being copied', () => {
  const queue = new AssetImportQueue();
  const stop = queue.listen();
  // Waits exactly as long as the queue's delay. The state carries over from one call to the next.
  const isShownAfter = (...events: ImportProgress[]) => {
    for (const event of events) tell(event);
    vi.advanceTimersByTime(3500);
    return queue.state.get().visible;
  };
  expect(isShownAfter(progress('done'))).toBe(false);
  expect(isShownAfter(progress('done', 1))).toBe(true);
  expect(isShownAfter(progress('cancelled'))).toBe(true);
  // The later copying event clears the timer that 'done' started.
  expect(isShownAfter(progress('done'), progress('copying'))).toBe(true);
  stop();
});
