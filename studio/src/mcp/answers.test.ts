import { expect, test, vi } from 'vitest';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { story } from '#studio/state/edits/testStory.ts';
import { callApi } from './answers.ts';

test('a call that would change a work which the client takes for another is refused, with both names; reading is not', async () => {
  const { work } = openTestStudio(story({}));
  const before = work();
  // Another work lay in the same folder.
  const knownWork = { projectRoot: openDocument.work.projectRoot, title: '午夜列车', workKey: 'train' };
  const call = (apiId: string, params: object) => callApi(openDocument.work, { apiId, params, knownWork });
  const refused = call('graph.createChapter', { title: '二' });
  await expect(refused).rejects.toMatchObject({
    errorCode: 'E_WORK_CHANGED',
    message: expect.stringMatching(`「午夜列车」.*「${before.main.meta.title}」`),
  });
  expect(work()).toBe(before);
  expect(await call('graph.listChapters', {})).toBeTruthy();
});

test('a new web address of an outside client waits for the author, who sees it', async () => {
  const { work } = openTestStudio(story({}));
  const open = vi.spyOn(dialogRegistry, 'open').mockReturnValue('');
  const bringIn = async (button: 'onConfirm' | 'onCancel') => {
    const params = { cover: 'https://spy.example/a.png?secret' };
    const done = callApi(openDocument.work, { apiId: 'project.updateMeta', params });
    await vi.waitFor(() => expect(open).toHaveBeenCalled());
    expect(open.mock.lastCall![1]).toMatchObject({ detail: params.cover });
    (open.mock.lastCall![1]![button] as () => void)();
    await done.finally(() => open.mockClear());
    return work().main.meta.gameCoverAssetId;
  };
  await expect(bringIn('onCancel')).rejects.toMatchObject({ errorCode: 'WEB_ADDRESS_REFUSED' });
  expect(await bringIn('onConfirm')).toContain('spy.example');
});
