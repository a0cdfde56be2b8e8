import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { openDocument } from '../document/openWork.ts';
import { editHistory } from '../history/editHistory.ts';
import { clampSaveDelay, createProjectSaveController, projectSaveController } from './saveController.ts';
import { getSaveStatus, registerSaveRetryHandler, setSaveStatus, triggerSaveRetry } from './saveStatus.ts';

const ROOT = '/works/rain';
const edit = () => createMinimalPloqSnapshot();
type Commit = (projectRoot: string, snapshot: PloqSnapshot) => Promise<void>;

/** A disk that takes its time, or refuses. */
function createDisk() {
  const written: PloqSnapshot[] = [];
  const commit = vi.fn<Commit>(async (_, snapshot) => void written.push(snapshot));
  return { written, commit, controller: createProjectSaveController({ commit }) };
}

function slowWrite() {
  let finish = () => {};
  const writing = new Promise<void>((resolve) => void (finish = resolve));
  return { write: () => writing, finish: () => finish() };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => registerSaveRetryHandler(() => projectSaveController.flush()));

test('a burst of edits is written once, after a pause in typing and in composing', async () => {
  const { written, controller } = createDisk();
  const edits = Array.from({ length: 10 }, edit);
  for (const snapshot of edits) {
    controller.schedule(ROOT, snapshot);
    await vi.advanceTimersByTimeAsync(100);
  }
  await vi.advanceTimersByTimeAsync(2800);
  controller.noteInput(ROOT);
  await vi.advanceTimersByTimeAsync(2900);
  controller.noteInput(ROOT, true);
  await vi.advanceTimersByTimeAsync(30_000);
  controller.noteInput(ROOT);
  await vi.advanceTimersByTimeAsync(2999);
  expect(written).toEqual([]);
  expect(getSaveStatus().status).toBe('pending');

  await vi.advanceTimersByTimeAsync(1);
  expect(written).toEqual([edits.at(-1)]);
  expect(getSaveStatus().status).toBe('saved');
});

test('work without a pause is written once a minute', async () => {
  const { written, controller } = createDisk();
  const edits = Array.from({ length: 125 }, edit);
  for (const snapshot of edits) {
    controller.schedule(ROOT, snapshot);
    controller.noteInput(ROOT);
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(written).toEqual([edits[59], edits[119]]);
});

test('what is undone while its edit is being written is undone on the disk too', async () => {
  const { written, commit, controller } = createDisk();
  const [before, after] = [edit(), edit()];
  controller.schedule(ROOT, before);
  await controller.flush();

  const { write, finish } = slowWrite();
  commit.mockImplementationOnce(async (_, snapshot) => {
    await write();
    written.push(snapshot);
  });
  controller.schedule(ROOT, after);
  await vi.advanceTimersByTimeAsync(3000);
  controller.schedule(ROOT, before);
  finish();
  await vi.advanceTimersByTimeAsync(3000);
  expect(written).toEqual([before, after, before]);
});

test('a failing write is tried again after 3, 10 and 30 s, then with the next edit', async () => {
  const { written, commit, controller } = createDisk();
  const [first, second] = [edit(), edit()];
  commit.mockRejectedValue(new Error("Error invoking remote method 'project:commit-snapshot': Error: 磁盘已满"));
  controller.schedule(ROOT, first);
  const tries: number[] = [];
  for (const wait of [3000, 3000, 10_000, 30_000, 600_000]) {
    await vi.advanceTimersByTimeAsync(wait - 1);
    tries.push(commit.mock.calls.length);
    await vi.advanceTimersByTimeAsync(1);
  }
  expect(tries).toEqual([0, 1, 2, 3, 4]);
  expect(commit).toHaveBeenCalledTimes(4);
  expect(getSaveStatus()).toMatchObject({ status: 'error', errorMessage: '磁盘已满' });

  commit.mockImplementation(async (_, snapshot) => void written.push(snapshot));
  controller.schedule(ROOT, second);
  await vi.advanceTimersByTimeAsync(3000);
  expect([written, getSaveStatus().status]).toEqual([[second], 'saved']);
});

test('of two states that wait after a failure only the newer one is written', async () => {
  const { written, commit, controller } = createDisk();
  const [older, newer] = [edit(), edit()];
  commit.mockImplementationOnce(async () => {
    controller.schedule(ROOT, newer);
    throw new Error('磁盘已满');
  });
  controller.schedule(ROOT, older);
  await expect(controller.flush()).rejects.toThrow('磁盘已满');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(written).toEqual([newer]);
});

test('a flush writes everything at once and stops at the first project that fails', async () => {
  const { written, commit, controller } = createDisk();
  const [gone, open, newer] = [edit(), edit(), edit()];
  commit.mockRejectedValueOnce(new Error('作品文件夹不存在'));
  controller.schedule('/works/gone', gone);
  controller.schedule(ROOT, open);
  controller.noteInput(ROOT, true);
  await expect(controller.flush()).rejects.toThrow('作品文件夹不存在');
  expect(written).toEqual([]);

  commit.mockImplementationOnce(async (_, snapshot) => {
    controller.schedule(ROOT, newer);
    written.push(snapshot);
  });
  await controller.flush(ROOT);
  expect(written).toEqual([open, newer]);
  await controller.flush();
  expect(written).toEqual([open, newer, gone]);
});

test('a write of a work that its author gave up meanwhile fails without a word, and is not tried again', async () => {
  const { commit, controller } = createDisk();
  const { write, finish } = slowWrite();
  commit.mockImplementationOnce(async () => {
    await write();
    throw new Error('网络驱动器无响应');
  });
  controller.schedule(ROOT, edit());
  await vi.advanceTimersByTimeAsync(3000);
  controller.giveUp(ROOT);
  finish();
  await vi.advanceTimersByTimeAsync(60_000);
  await controller.flush();
  expect(commit).toHaveBeenCalledOnce();
  expect(getSaveStatus().status).not.toBe('error');
});

test('every edit of the open work, and its undo, waits for the disk of that work at once', () => {
  const schedule = vi.spyOn(projectSaveController, 'schedule').mockReturnValue();
  const opened = edit();
  openDocument.open(opened, ROOT);
  expect(schedule).not.toHaveBeenCalled();
  openDocument.work.edit((work) => ({ ...work, markdown: '雨' }));
  expect(schedule.mock.lastCall).toEqual([ROOT, openDocument.current, true]);
  editHistory.undo();
  expect(schedule.mock.lastCall).toEqual([ROOT, opened, true]);
  // A hot reload.
  openDocument.work.edit((work) => ({ ...work, markdown: '雾' }), { undo: 'lasting', save: 'yields' });
  expect(schedule.mock.lastCall).toEqual([ROOT, openDocument.current, false]);
  openDocument.open(edit(), '/works/harbour');
  openDocument.work.edit((work) => ({ ...work, markdown: '港' }));
  expect(schedule.mock.lastCall).toEqual(['/works/harbour', openDocument.current, true]);
  openDocument.load(edit());
  openDocument.work.edit((work) => ({ ...work, markdown: '雪' }));
  openDocument.open(edit(), ROOT);
  openDocument.work.edit((work) => ({ ...work, markdown: '霜' }), { undo: 'lasting', save: 'waits' });
  expect(schedule).toHaveBeenCalledTimes(4);
  openDocument.close();
});

test('the retry of the author says "saved" only when nothing waits any more', async () => {
  const retry = slowWrite();
  registerSaveRetryHandler(retry.write);
  const retried = triggerSaveRetry();
  expect(getSaveStatus().status).toBe('saving');
  setSaveStatus('saving'); // an edit made meanwhile, which is stored a second later
  retry.finish();
  await retried;
  expect(getSaveStatus().status).toBe('saving');

  registerSaveRetryHandler(() => Promise.resolve());
  await triggerSaveRetry();
  expect(getSaveStatus().status).toBe('saved');

  registerSaveRetryHandler(() => Promise.reject(new Error('磁盘已满')));
  await triggerSaveRetry();
  expect(getSaveStatus()).toMatchObject({ status: 'error', errorMessage: '磁盘已满' });
});

test('the quiet period stays between 2 and 30 s', () => {
  expect([1000, 45_000, 2500.6, Number.NaN].map(clampSaveDelay)).toEqual([2000, 30_000, 2501, 3000]);
});
