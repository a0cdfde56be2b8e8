import { expect, test, vi } from 'vitest';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { reorderChaptersInSnapshot } from '#studio/state/edits/chapters.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import type { KnownWork } from '#studio/platform/desktopBridge.ts';
import type { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { selectChapter } from '#studio/state/view/viewState.ts';
import { callApi } from './answers.ts';

test('a call that would change a work which the client takes for another is refused, with both names; reading is not', async () => {
  const { work } = openTestStudio(story({}));
  const before = work();
  // Another work lay in the same folder.
  const knownWork = { projectRoot: openDocument.work.projectRoot, title: '午夜列车', workKey: 'train' };
  const call = (apiId: string, params: object) => callApi(openDocument.work, { apiId, params, knownWork });
  await expect(call('graph.createChapter', { title: '二' })).rejects.toMatchObject({
    errorCode: 'E_WORK_CHANGED',
    message: expect.stringMatching(`「午夜列车」.*「${before.main.meta.title}」`),
  });
  expect(work()).toBe(before);
  expect(await call('graph.listChapters', {})).toMatchObject({ data: expect.anything(), knownWork });
});

test('a plain program gets records whole; a model gets a long chapter in parts that it can hold', async () => {
  openTestStudio(story({ scenes: Array.from({ length: 567 }, (_, index) => scene(`s${index}`)) }));
  const read = async (startNode: number, isWhole?: boolean) => {
    const call = { apiId: 'graph.getChapter', params: { startNode }, knownWork: null, isWhole };
    const { data } = await callApi(openDocument.work, call);
    return data as { scenes: { id: string; endingType?: string }[]; hint?: string };
  };
  const whole = await read(0, true);
  expect(whole.scenes[0]).toMatchObject({ isEntry: expect.any(Boolean), endingType: 'failure' });
  const ids: string[] = [];
  while (ids.length < 567) {
    const part = await read(ids.length);
    expect(JSON.stringify(part).length).toBeLessThan(30_000);
    ids.push(...part.scenes.map(({ id }) => id));
  }
  expect(ids).toEqual(whole.scenes.map(({ id }) => id));
});

/** Calls as one client, which keeps what it knows, and answers how the studio refuses. */
function newClient() {
  let knownWork: KnownWork | null = null;
  return async (apiId: string, params: object = {}) => {
    try {
      ({ knownWork } = await callApi(openDocument.work, { apiId, params, knownWork }));
      return undefined;
    } catch (error) {
      return (error as StudioApiError).errorCode;
    }
  };
}

test('a client that names a chapter by its old place is refused until it has read the new list', async () => {
  const { work } = openTestStudio(story({}, {}, {}));
  const ids = () => work().chapters.map(({ unitId }) => unitId);
  const call = newClient();
  await call('graph.listChapters');
  openDocument.work.edit((latest) => reorderChaptersInSnapshot(latest, 2, 1), { description: '' });
  await call('graph.getChapter', { chapterIndex: 0 });
  expect(await call('graph.updateChapter', { chapterIndex: 0, title: '甲' })).toBeUndefined();
  for (let count = 0; count < 2; count++)
    expect(await call('graph.deleteChapter', { chapterIndex: 2 })).toBe('E_CHAPTERS_MOVED');
  expect(ids()).toEqual(['1', '3', '2']);
  await call('graph.listChapters');
  expect(await call('graph.deleteChapter', { chapterIndex: 1 })).toBeUndefined();
  // Its own changes a client knows.
  expect(await call('graph.updateChapter', { chapterIndex: 1, title: '乙' })).toBeUndefined();
  expect(ids()).toEqual(['1', '2']);
  expect(await call('graph.createChapter', { title: '丁' })).toBeUndefined();
  openDocument.work.edit((latest) => reorderChaptersInSnapshot(latest, 2, 0), { description: '' });
  expect(await call('graph.deleteChapter', { chapterIndex: 2 })).toBe('E_CHAPTERS_MOVED');
});

test('a client that has read nothing of the work, or that names no chapter while the author shows another, looks first', async () => {
  const { work } = openTestStudio(story({}, {}));
  const call = newClient();
  const sceneCounts = () => work().chapters.map(({ scenes }) => scenes.length);
  await call('variables.listAll');
  for (let count = 0; count < 2; count++)
    expect(await call('graph.createScene', { label: '雨' })).toBe('E_WORK_CHANGED');
  await call('graph.listChapters');
  expect(await call('graph.createScene', { label: '雨' })).toBeUndefined();
  selectChapter(1);
  expect(await call('graph.createScene', { label: '雾' })).toBe('E_CHAPTERS_MOVED');
  expect(await call('graph.createScene', { label: '雾', chapterIndex: 0 })).toBeUndefined();
  expect(await call('variables.createVariable', { key: 'rain', displayName: '雨', type: 'number' })).toBeUndefined();
  expect(sceneCounts()).toEqual([2, 0]);
  await call('graph.listChapters');
  expect(await call('graph.createScene', { label: '雪' })).toBeUndefined();
  expect(sceneCounts()).toEqual([2, 1]);
});

test('a client hears that the story on the disk is newer before it changes the open one', async () => {
  openTestStudio(story({}));
  const markOutsideChanges = vi.fn(async (): Promise<string | null> => null);
  vi.stubGlobal('vantoroDesktop', { project: { markOutsideChanges } });
  const call = newClient();
  await call('graph.listChapters');
  expect(await call('graph.createScene', { label: '雨' })).toBeUndefined();
  markOutsideChanges.mockResolvedValue('pulled');
  for (let count = 0; count < 2; count++)
    expect(await call('graph.createScene', { label: '雾' })).toBe('E_STORY_CHANGED');
  await call('graph.listChapters');
  expect(await call('graph.createScene', { label: '雾' })).toBeUndefined();
  markOutsideChanges.mockResolvedValue('pulled again');
  expect(await call('graph.createScene', { label: '雪' })).toBe('E_STORY_CHANGED');
});
