/*
 * Renders `useExportedWork` in a browser and checks which work it returns, first after an edit of
 * the open work and then after another work was opened in its place.
 */
import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { useExportedWork } from './usePackagingConfig.ts';

test('an export dialog follows edits of its work, and never takes up another work', async () => {
  const snapshot = createMinimalPloqSnapshot();
  openTestWork(snapshot, '/works/rain');
  const props = { projectRoot: '/works/rain', snapshot, onCancel: () => {} };
  const { result, act } = await renderHook(() => useExportedWork(props));

  await act(() => void openDocument.work.edit((work) => ({ ...work, markdown: 'mended' })));
  // Polled, because the edit may reach the hook only after `act` has returned.
  await expect.poll(() => result.current.markdown).toBe('mended');
  await act(() => openDocument.open(createMinimalPloqSnapshot(), '/works/snow'));
  // `toBe` compares identity, so the hook must return the very snapshot from its props, neither
  // the mended work nor the new one.
  expect(result.current).toBe(snapshot);
});
