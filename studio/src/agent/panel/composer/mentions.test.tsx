/*
 * Tests what Enter does in the mention list when a search has just finished but isn't drawn, and
 * when one is still running. The draft lives in a shared store, so the helper writes the text
 * there first and then tells the hook to search.
 */
import type { KeyboardEvent } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { composerDraft } from './draft.ts';
import { useMentionOffers } from './mentions.tsx';

async function openComposer() {
  const scenes = ['海边', '灯室'].map((label) => scene(label, [10], { label }));
  const { context } = openTestStudio(story({ scenes }));
  const { result, act } = await renderHook(() => useMentionOffers(useSignalStore(composerDraft), context));
  // The store outlives each test, so the draft is emptied for the next one.
  onTestFinished(() => composerDraft.set(''));
  const type = (text: string) => {
    composerDraft.set(text);
    return result.current.detect(text, text.length);
  };
  return { result, act, type };
}

const enter = { key: 'Enter' } as KeyboardEvent;

test('Enter takes what the last letters have found, even before that is drawn', async () => {
  const { result, act, type } = await openComposer();
  await act(() => type('@scene/'));
  // Keeps the key handler of the older drawing, which must still insert the result of the later
  // search.
  const drawn = result.current;
  await type('@scene/灯室');
  drawn.takeKey(enter, vi.fn());
  expect(composerDraft.get()).toBe('@scene/灯室 ');
});

test('Enter sends the draft when the letters after an "@" turn out to name nothing', async () => {
  const { result, type } = await openComposer();
  const send = vi.fn();
  // Not awaited, so the key arrives during the search and is held until that ends.
  const searched = type('灯@nowhere.example');
  expect(result.current.takeKey(enter, send)).toBe(true);
  expect(send).not.toHaveBeenCalled();
  await searched;
  expect(send).toHaveBeenCalledOnce();
});
