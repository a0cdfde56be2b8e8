/*
 * Takes one mounted preview controller through a remote preview, a local file, its deletion from
 * outside and a change of project. The desktop bridge is faked with a set of absolute paths, so
 * emptying the set and then calling the captured listener plays a deletion.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot } from '#schema';
import { openDocument } from '../document/openWork.ts';
import { previewFile, previewRemote, usePreviewAssetController } from './preview.ts';
import { getView } from './viewState.ts';

afterEach(() => openDocument.close());

test('a previewed file goes with its project, and when it is deleted outside', async () => {
  const files = new Set(['/rain/雨.png']);
  let notifyChange = () => undefined as void;
  const project = {
    onDirChanged: (listener: () => void) => {
      notifyChange = listener;
      return () => undefined;
    },
    pathExists: async (path: string) => files.has(path),
    readDirTreeIfExists: async (path: string) => (files.has(path) ? { isDir: false } : null),
  };
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const nothing = () => undefined;
  openDocument.open(createMinimalPloqSnapshot(), '/rain');
  const { act } = await renderHook(usePreviewAssetController);
  await act(() => previewRemote('云.png', 'https://a.example/1', nothing));
  expect(getView().previewDownload).toBe(nothing);
  // The local preview must also clear the address and the download that the remote one left. The
  // path resolves to '/rain/雨.png', which the set holds.
  await act(() => previewFile('/雨.png'));
  expect(getView()).toMatchObject({ previewAsset: '/雨.png', previewUrl: null, previewDownload: null });

  files.clear();
  notifyChange();
  await vi.waitFor(() => expect(getView().previewAsset).toBeNull());

  // This file was never in the set, but no change is announced, so only opening the other project
  // clears it.
  await act(() => previewFile('雪.png'));
  await act(() => openDocument.open(createMinimalPloqSnapshot(), '/snow'));
  expect(getView().previewAsset).toBeNull();
});
