import { expect, test } from 'vitest';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { reorderChaptersInSnapshot } from '#studio/state/edits/chapters.ts';
import { story } from '#studio/state/edits/testStory.ts';
import type { KnownWork } from '#studio/platform/desktopBridge.ts';
import { callApi } from './answers.ts';

test('a call that would change a work which the client takes for another is refused, with both names; reading is not', async () => {
  const { work } = openTestStudio(story({}));
  const before = work();
  // Another work lay in the same folder.
  const knownWork = { projectRoot: openDocument.work.projectRoot, title: '午夜列车', workKey: 'train' };
  const call = (apiId: string, params: object) => callApi(openDocument.work, { apiId, params, knownWork });
  const refused = await call('graph.createChapter', { title: '二' });
  expect(refused).toMatchObject({
    refusal: { code: 'E_WORK_CHANGED', error: expect.stringMatching(`「午夜列车」.*「${before.main.meta.title}」`) },
    knownWork: { title: before.main.meta.title },
  });
  expect(work()).toBe(before);
  expect(await call('graph.listChapters', {})).toMatchObject({ data: expect.anything(), knownWork });
});

test('a client that names a chapter by its old place is refused once, with the new list', async () => {
  const { work } = openTestStudio(story({}, {}, {}));
  const ids = () => work().chapters.map(({ unitId }) => unitId);
  let knownWork: KnownWork | undefined;
  const call = async (apiId: string, params: object = {}) => {
    const answer = await callApi(openDocument.work, { apiId, params, knownWork });
    ({ knownWork } = answer);
    return answer.refusal?.code;
  };
  await call('graph.listChapters');
  openDocument.work.edit((latest) => reorderChaptersInSnapshot(latest, 2, 1), { description: '' });
  await call('graph.getChapter', { chapterIndex: 0 });
  expect(await call('graph.updateChapter', { chapterIndex: 0, title: '甲' })).toBeUndefined();
  expect(await call('graph.deleteChapter', { chapterIndex: 2 })).toBe('E_CHAPTERS_MOVED');
  expect(ids()).toEqual(['1', '3', '2']);
  expect(await call('graph.deleteChapter', { chapterIndex: 1 })).toBeUndefined();
  // Its own changes a client knows.
  expect(await call('graph.updateChapter', { chapterIndex: 1, title: '乙' })).toBeUndefined();
  expect(ids()).toEqual(['1', '2']);
  expect(await call('graph.createChapter', { title: '丁' })).toBeUndefined();
  openDocument.work.edit((latest) => reorderChaptersInSnapshot(latest, 2, 0), { description: '' });
  expect(await call('graph.deleteChapter', { chapterIndex: 2 })).toBe('E_CHAPTERS_MOVED');
});
