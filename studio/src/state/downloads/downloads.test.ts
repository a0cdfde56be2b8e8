import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import type { CloudDownloadProgress, CloudDownloadRequest } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '../document/openWork.ts';
import { openTestWork } from '../saving/testWork.ts';
import { beginExternalDownload, updateExternalDownload } from './external.ts';
import {
  abortTask,
  cancelAllDownloads,
  clearFinishedDownloads,
  enqueueDownloads,
  onDownloadSettled,
  retryTask,
  waitForTask,
} from './queue.ts';
import { restoreDownloads } from './queueFile.ts';
import { getDownloadTask, listTasks, removeTasks, setCloudDownloadConcurrency } from './store.ts';

const transfers: { request: CloudDownloadRequest; finish: () => void; fail: (error: Error) => void }[] = [];
/**
 * Neither this map nor the set of removed folders is emptied between tests, so tests that depend
 * on a queue file use folders of their own.
 */
const files = new Map<string, string>();
const removed = new Set<string>();
let report: (progress: Partial<CloudDownloadProgress>) => void;

const item = (baseName: string, projectRoot = '/work') => ({
  keyId: 'key',
  downloadPath: `/${baseName}`,
  baseName,
  ext: '.png',
  destFolder: 'cloud',
  label: baseName,
  projectRoot,
});
const phases = () => listTasks().map(({ label, phase }) => `${label} ${phase}`);
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const queueFile = (root: string) => `${root}/.HV/cloud-download-queue.json`;

beforeEach(() => {
  vi.useFakeTimers();
  setCloudDownloadConcurrency(3);
  removeTasks(listTasks());
  vi.stubGlobal('vantoroDesktop', {
    canvasAssetKeys: {
      download: (request: CloudDownloadRequest) =>
        new Promise((resolve, fail) => {
          transfers.push({ request, fail, finish: () => resolve({ bytes: 9, relativePath: request.baseName }) });
        }),
      // The transfer fails a little later, as the main process answers.
      abortDownload: (id: string) => {
        // A task that is tried again may have several transfers under one id, so the search starts
        // from the newest.
        const transfer = transfers.findLast(({ request }) => request.requestId === id);
        setTimeout(() => transfer?.fail(new Error()));
      },
      onDownloadProgress: (listener: typeof report) => void (report = listener),
    },
    project: {
      readTextFileIfExists: async (path: string) => files.get(path) ?? null,
      writeTextFile: async (path: string, text: string) => void files.set(path, text),
      pathExists: async (path: string) => !removed.has(path),
    },
  });
});

afterEach(async () => {
  cancelAllDownloads();
  clearFinishedDownloads();
  // Lets the failures of the aborted transfers arrive while the fake clock and the bridge still
  // exist.
  await pass(1000);
  transfers.length = 0;
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('three run at once, also those that come later; a failure gets one more attempt', async () => {
  const settled = vi.fn<() => void>();
  const stop = onDownloadSettled(settled);
  // The second item has no key id and never shows up in the list.
  const [first = ''] = enqueueDownloads([item('a'), { ...item('x'), keyId: '' }]);
  await pass();
  enqueueDownloads([item('b'), item('c'), item('d')]);
  await pass();
  expect(phases()).toEqual(['b downloading', 'c downloading', 'd queued', 'a downloading']);

  report({ requestId: first, completedBytes: 0, totalBytes: 900 });
  await pass(500);
  // 300 bytes in 500 ms make 600 bytes per second. The total of 0 in this report must not replace
  // the 900 that is already known.
  report({ requestId: first, completedBytes: 300, totalBytes: 0 });
  expect(getDownloadTask(first)).toMatchObject({ totalBytes: 900, speedBps: 600 });

  // Outcomes in the order in which the transfers began. Four files need six transfers, because the
  // two that fail with "once" get another attempt. The one that fails with "twice" has used up its
  // attempts and ends in error. The check at the top of each round shows that the queue doesn't
  // count as settled while a transfer is still open.
  for (const [index, outcome] of ['once', 'once', null, null, 'twice', null].entries()) {
    expect(settled).not.toHaveBeenCalled();
    if (outcome) transfers[index]!.fail(new Error(outcome));
    else transfers[index]!.finish();
    await pass();
  }
  expect(phases()).toEqual(['b error', 'c done', 'd done', 'a done']);
  expect(settled).toHaveBeenCalledOnce();
  const failed = await waitForTask(listTasks()[0]!.requestId);
  expect(failed.error).toBe('twice');

  // Clearing takes away the finished tasks but keeps the failed one, so it can still be retried.
  clearFinishedDownloads('/work');
  retryTask(failed.requestId);
  expect(phases()).toEqual(['b downloading']);
  stop();
});

test('of a long queue the main process has some in hand, which show as queued until their turn', async () => {
  const ids = enqueueDownloads(Array.from({ length: 40 }, (_, index) => item(String(index))));
  const running = () => phases().filter((line) => line.endsWith('downloading'));
  // The bridge gets 15 requests at once, each saying that only three may run, so the other twelve
  // must still show as queued.
  expect(transfers.map(({ request }) => request.atOnce)).toEqual(Array(15).fill(3));
  abortTask(ids[3]!);
  transfers[0]!.fail(new Error('once'));
  transfers[1]!.finish();
  await pass();
  // Tasks 0 and 1 give up their places, which go to 4 and 5, since 3 is cancelled. After its
  // failure, 0 goes back to queued and doesn't keep its place.
  expect(running()).toEqual(['2 downloading', '4 downloading', '5 downloading']);
  expect(phases().slice(0, 4)).toEqual(['0 queued', '1 done', '2 downloading', '3 cancelled']);
});

test('a cancelled task is tried again only when the author wants it, and once', async () => {
  const ids = enqueueDownloads([item('a'), item('b'), item('c', '/other'), item('d')]);
  abortTask(ids[3]!);
  cancelAllDownloads('/work');
  expect(phases()).toEqual(['a cancelled', 'b cancelled', 'c downloading', 'd cancelled']);
  clearFinishedDownloads('/work');
  await pass();
  // No transfer begins for d, which was cancelled while it waited. The aborted transfers of a and
  // b fail a moment later, and that failure must not earn them another attempt.
  expect(transfers.map(({ request }) => request.baseName)).toEqual(['a', 'b', 'c']);

  const [again = ''] = enqueueDownloads([item('e')]);
  await pass();
  abortTask(again);
  // Retried before the failure of the aborted transfer arrives. That late failure belongs to the
  // old attempt and must not start a third one, so e appears exactly twice below.
  retryTask(again);
  const waiting = enqueueDownloads([item('f'), item('g')]).at(-1)!;
  abortTask(waiting);
  for (let round = 0; round < 3; round++) {
    await pass();
    // Also calls finish on transfers that have already ended, which does nothing, as a promise
    // settles only once.
    for (const { finish } of transfers) finish();
  }
  expect(transfers.slice(3).map(({ request }) => request.baseName)).toEqual(['e', 'e', 'f']);
});

test('an outside download is only marked as cancelled, and keeps what a report leaves out', () => {
  beginExternalDownload('layer', { label: 'layer', totalBytes: 50 });
  cancelAllDownloads(null);
  expect(phases()).toEqual(['layer cancelled']);
  updateExternalDownload('layer', { phase: 'done', completedBytes: 50 });
  expect(getDownloadTask('layer')).toMatchObject({ phase: 'done', totalBytes: 50, speedBps: 0 });
});

test('downloads of a work end when another one is opened in its place', async () => {
  const text = JSON.stringify({ version: 1, tasks: [{ requestId: 'own', name: 'own', phase: 'done' }] });
  openTestWork(createMinimalPloqSnapshot(), '/stick');
  await restoreDownloads('/stick');
  enqueueDownloads([item('a', '/stick'), item('b')]);
  await pass(400);
  // Written after the wait, so that a delayed write of the first work's list can't replace it. The
  // text must then survive the switch to the other work unchanged.
  files.set(queueFile('/stick'), text);
  openDocument.open(createMinimalPloqSnapshot(), '/stick');
  await restoreDownloads('/stick');
  await pass(400);
  expect(phases()).toEqual(['b downloading', 'own done']);
  expect(files.get(queueFile('/stick'))).toBe(text);
});

test('the list goes on in the folder in which it is found, and is written only where it changed', async () => {
  const stored = (name: string, phase: string) => ({ requestId: name, name, phase, item: item(name, '/old') });
  // Only a and b can be restored: c has no item to download from, and the last entry is null.
  // Restoring the same folder twice must not double its tasks.
  const tasks = [stored('a', 'done'), stored('b', 'downloading'), { ...stored('c', 'queued'), item: undefined }, null];
  const text = JSON.stringify({ version: 1, tasks });
  for (const root of ['/moved', '/copy']) files.set(queueFile(root), text);
  for (const root of ['/moved', '/moved', '/copy', '/plain']) await restoreDownloads(root);
  expect(phases()).toEqual(['a done', 'b downloading', 'a done', 'b downloading']);
  expect(transfers.map(({ request }) => request.projectRoot)).toEqual(['/moved', '/copy']);

  // With its folder gone, the copy's finished download must not be written, so its file keeps the
  // old text.
  removed.add('/copy');
  for (const { finish } of transfers) finish();
  await pass(1000);
  expect(JSON.parse(files.get(queueFile('/moved'))!).tasks[1]).toMatchObject({ phase: 'done', projectRoot: '/moved' });
  expect([files.get(queueFile('/copy')), files.get(queueFile('/plain'))]).toEqual([text, undefined]);

  clearFinishedDownloads('/moved');
  await pass(400);
  expect(files.get(queueFile('/moved'))).toBe('{"version":1,"tasks":[]}');
});
