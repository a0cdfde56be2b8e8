/*
 * Runs the preview hook against a stubbed desktop bridge, in which a set of paths stands for the
 * disk and `notifyChange` for the signal that a folder changed. One hook instance is kept
 * throughout, so each step starts from the preview the last one left.
 */
import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { usePreviewAssetController } from './preview.ts';

test('a previewed file goes with its project, and when it is deleted outside', async () => {
  const files = new Set(['/rain/雨.png']);
  let notifyChange = () => undefined as void;
  const project = {
    onDirChanged: (listener: () => void) => {
      notifyChange = listener;
      return () => undefined;
    },
    pathExists: async (path: string) => files.has(path),
  };
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const nothing = () => undefined;
  const { result, rerender, act } = await renderHook(
    (projectRoot = '/rain') =>
      usePreviewAssetController({
        projectRoot,
        selectedChapterIndex: 0,
        chapterTitle: '',
        setStageContext: nothing,
        setForceViewportTab: nothing,
      }),
    { initialProps: '/rain' },
  );
  await act(() => result.current.handlePreviewRemote('云.png', 'https://a.example/1', nothing));
  expect(result.current.previewDownload).toBe(nothing);
  await act(() => result.current.handlePreviewFile('/雨.png'));
  expect(result.current).toMatchObject({ previewAsset: '/雨.png', previewUrl: null, previewDownload: null });

  // This check asks while the file still exists, so it must not clear the preview. Only the second
  // one finds it gone.
  notifyChange();
  files.clear();
  notifyChange();
  await vi.waitFor(() => expect(result.current.previewAsset).toBeNull());

  // Shown although the set is empty, since existence is checked only on a change.
  await act(() => result.current.handlePreviewFile('雪.png'));
  await rerender('/snow');
  expect(result.current.previewAsset).toBeNull();
});
