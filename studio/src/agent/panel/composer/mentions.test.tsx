import type { KeyboardEvent } from 'react';
import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { composerDraft } from './draft.ts';
import { useMentionOffers } from './mentions.tsx';

test('Enter takes what the last letters have found, even before that is drawn', async () => {
  const scenes = ['海边', '灯室'].map((label) => scene(label, [10], { label }));
  const { context } = openTestStudio(story({ scenes }));
  const { result, act } = await renderHook(() => useMentionOffers(useSignalStore(composerDraft), context));
  const type = (text: string) => {
    composerDraft.set(text);
    return result.current.detect(text, text.length);
  };
  await act(() => type('@scene/'));
  const drawn = result.current;
  await type('@scene/灯室');
  drawn.takeKey({ key: 'Enter' } as KeyboardEvent);
  expect(composerDraft.get()).toBe('@scene/灯室 ');
});
