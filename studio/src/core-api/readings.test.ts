import { expect, test } from 'vitest';
import { story } from '#studio/state/edits/testStory.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { openTestStudio } from './testStudio.ts';

const LOADING = { targetType: 'loading' };
const ENDING = { themeId: 'basic-ending' };
const asked = { entities: [{ id: 'title' }] };

test.each([
  ['project.updateMeta', { loadingScreen: { stage: asked } }, 'stage.getStageData', LOADING],
  ['themes.setDefaultEndingStage', { variant: 'victory', stage: asked }, 'themes.getTheme', ENDING],
])(
  '%s refuses once to replace a stage that the author has changed since it was read',
  async (id, request, read, what) => {
    const { call, refusal } = openTestStudio(story({}));
    const { current: before } = openDocument;
    await call(read, what);
    await call(id, request);
    const { current: written } = openDocument;
    expect(written).not.toBe(before);
    openDocument.work.edit(() => ({ ...written!, main: structuredClone(written!.main) }));
    expect(await refusal(id, request)).toMatch('CHANGED_SINCE_READ');
    expect(await refusal(id, request)).toBe('succeeded');
    openDocument.work.edit(() => ({ ...written!, main: structuredClone(written!.main) }));
    await call(read, what);
    expect(await refusal(id, request)).toBe('succeeded');
  },
);
