/*
 * Checks, with a mocked clock and a stubbed desktop bridge, how long a look without findings may
 * stand in for a new one.
 */
import { expect, test, vi } from 'vitest';
import { markNewerStory, markNewerStoryInPassing } from './knownWork.ts';

test('edits in a row share a look at the story files, but none from before a change was found', async () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(1000);
  const markOutsideChanges = vi.fn<(root: string) => Promise<string | null>>(async () => null);
  vi.stubGlobal('vantoroDesktop', { project: { markOutsideChanges } });
  for (const root of ['a', 'a', 'b', 'b']) expect(await markNewerStoryInPassing(root)).toBeNull();
  expect(markOutsideChanges.mock.calls).toEqual([['a'], ['b']]);

  markOutsideChanges.mockResolvedValue('pulled');
  expect(await markNewerStoryInPassing('b')).toBeNull();
  // Exactly 500 ms after the look at 1000, which is no longer fresh.
  now.mockReturnValue(1500);
  expect(await markNewerStoryInPassing('b')).toBe('pulled');
  markOutsideChanges.mockResolvedValueOnce(null);
  await markNewerStory('b');
  // As after a command of the assistant.
  await markNewerStory('b');
  // The clock hasn't moved, but the last look found a change and so cleared the clean one before
  // it.
  expect(await markNewerStoryInPassing('b')).toBe('pulled');
});
