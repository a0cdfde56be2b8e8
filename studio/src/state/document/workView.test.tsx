/*
 * Checks in a rendered hook that view state, edit history and asset references follow the work
 * that is open. The hooks push what each render sees into an array, so a render that mixes old and
 * new state leaves a trace there. The tests change module state directly, and that state outlives
 * a test, so the document is closed and the active root cleared after each one.
 */
import { afterEach, expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot, resolveAssetUrl } from '#schema';
import { notifySidecarsChanged, sidecarUrls } from '../bundle/sidecars.ts';
import { setCloudDraftManifest } from '../downloads/cloudDrafts.ts';
import { setActiveProjectRoot } from '../files/assetResolvers.ts';
import { editHistory } from '../history/editHistory.ts';
import { getView, selectNodes, setView, toggleConsole, toggleFocusMode, useView } from '../view/viewState.ts';
import { openDocument, useOpenWork } from './openWork.ts';
import { useProjectAssetResolvers } from './useProjectAssetResolvers.ts';

const RAIN = '/works/rain';

afterEach(() => {
  openDocument.close();
  setActiveProjectRoot(null);
});

test('another work is first drawn with nothing left of the last one', async () => {
  const drawn: unknown[] = [];
  openDocument.open(createMinimalPloqSnapshot(), RAIN);
  const { act } = await renderHook(() => {
    const { viewportTab, mediaEditAsset, selectedChapterIndex } = useView((view) => view);
    drawn.push([useOpenWork().projectRoot, viewportTab, mediaEditAsset, selectedChapterIndex]);
  });
  await act(() => {
    setView({ viewportTab: 'play', mediaEditAsset: 'assets/a.png', selectedChapterIndex: 2 });
    selectNodes(['sc-1']);
    editHistory.push({ label: '雨', undo: () => undefined, redo: () => undefined });
  });
  expect(drawn.at(-1)).toEqual([RAIN, 'play', 'assets/a.png', 2]);

  // Emptied in place, because the hook goes on pushing to this same array. The poll wants exactly
  // one entry: a first render with the new root but the old tab or chapter would stay in the
  // array, and the poll could never match.
  drawn.length = 0;
  openDocument.open(createMinimalPloqSnapshot(), '/works/harbour');
  await expect.poll(() => drawn).toEqual([['/works/harbour', 'blueprint', null, 0]]);
  expect([getView().selectedNodeIds, editHistory.getState().canUndo]).toEqual([[], false]);
});

test('focus mode hides the console and gives it back, unless a selected node ends it', () => {
  const work = createMinimalPloqSnapshot();
  const [chapter, scene] = [work.chapters[0]!, work.chapters[0]!.scenes[0]!];
  const scenes = ['sc-1', 'sc-2'].map((id) => ({ ...scene, id }));
  openDocument.open({ ...work, chapters: [{ ...chapter, scenes }] }, RAIN);
  const state = () => [getView().focusMode, getView().consoleVisible];
  toggleConsole();
  toggleFocusMode();
  expect(state()).toEqual([true, false]);
  toggleFocusMode();
  expect(state()).toEqual([false, true]);

  // Two selected nodes leave focus mode on, and a single one ends it. This way out doesn't give
  // the console back, although it was open before: the result is false, false, where the toggle
  // above gave false, true.
  toggleFocusMode();
  selectNodes(['sc-1', 'sc-2']);
  expect(state()).toEqual([true, false]);
  selectNodes(['sc-1']);
  expect(state()).toEqual([false, false]);
});

test('references lead to the open project, to a draft’s remote media or to the open bundle', async () => {
  const resolve = () => resolveAssetUrl(undefined, 'images', 'assets/a.png');
  const drawn: string[] = [];
  const projects = await renderHook(
    (root: string | null = RAIN) => {
      const { assetResolverVersion } = useProjectAssetResolvers(true, root);
      // Resolves during the render itself, so an entry shows the address that a component would
      // draw at that moment. One entry for each root means that no render used the resolver of the
      // previous root.
      if (assetResolverVersion !== null) drawn.push(resolve());
      return assetResolverVersion;
    },
    { initialProps: RAIN as string | null },
  );
  expect(drawn).toEqual(['vantoro-local://local/works/rain/assets/a.png']);
  const downloadUrl = 'https://media.example/a.png';
  const assets = { 'assets/a.png': { sha256: '', size: 1, downloadUrl, downloaded: false } };
  // The asset isn't downloaded yet, so its https address wins over the address of the project's
  // own file.
  setCloudDraftManifest('/works/draft', { version: 1, templateId: 't', title: '', review: false, assets });
  await projects.rerender('/works/draft');
  expect(drawn.slice(1)).toEqual([downloadUrl]);
  setCloudDraftManifest('/works/draft', null);
  await projects.rerender(null);
  expect(resolve()).toBe('');
  await projects.unmount();

  const bundle = await renderHook(() => useProjectAssetResolvers(false, null).assetResolverVersion);
  const before = bundle.result.current;
  sidecarUrls.set('assets/a.png', 'blob:a');
  await bundle.act(notifySidecarsChanged);
  expect([resolve(), bundle.result.current !== before]).toEqual(['blob:a', true]);
  sidecarUrls.clear();
  await bundle.unmount();
});
