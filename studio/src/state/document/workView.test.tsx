import { afterEach, expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { resolveAssetUrl } from '#schema';
import { editHistory } from '#studio/agent/history/index.ts';
import { setActiveProjectRoot } from '#studio/auth/assetResolvers.ts';
import { notifySidecarsChanged, sidecarUrls } from '#studio/auth/bundleFiles.ts';
import { setCloudDraftManifest } from '#studio/auth/cloudDrafts.ts';
import { getEffectiveCanvasSelectedIds, type SelectedNode } from '#studio/canvas-nodes/selection.ts';
import { useProjectAssetResolvers } from './useProjectAssetResolvers.ts';
import { useProjectLifecycle } from './useProjectLifecycle.ts';
import { useViewportState, useWorkbenchViewState } from './viewState.ts';

const RAIN = '/works/rain';
const node = (id: string): SelectedNode => ({ id, kind: 'scene', position: { x: 0, y: 0 }, data: {} });

afterEach(() => {
  editHistory.clear();
  setActiveProjectRoot(null);
});

test('another work is first drawn with nothing left of the last one', async () => {
  const drawn: unknown[] = [];
  const { result, rerender, act } = await renderHook(
    (projectKey: string | null = RAIN) => {
      const viewport = useViewportState(projectKey);
      const workbench = useWorkbenchViewState(projectKey);
      const selection = useProjectLifecycle(projectKey, viewport.focusMode, () => viewport.setFocusMode(false));
      drawn.push([projectKey, viewport.viewportTab, workbench.mediaEditAsset, selection.selectedChapterIndex]);
      return { ...viewport, ...workbench, ...selection };
    },
    { initialProps: RAIN as string | null },
  );
  await act(() => {
    result.current.setCanvasView('3d');
    result.current.setViewportTab('play');
    result.current.setMediaEditAsset('assets/a.png');
    result.current.setSelectedChapterIndex((index) => index + 2);
    result.current.handleSelectNode(node('sc-1'));
    editHistory.push({ label: '雨', undo: () => undefined, redo: () => undefined });
  });
  expect(drawn.at(-1)).toEqual([RAIN, 'play', 'assets/a.png', 2]);

  drawn.length = 0;
  await rerender('/works/harbour');
  expect(new Set(drawn.map((entry) => JSON.stringify(entry)))).toEqual(
    new Set([JSON.stringify(['/works/harbour', 'blueprint', null, 0])]),
  );
  expect(result.current).toMatchObject({ canvasView: '3d', selectedNode: null, selectedNodeIds: [] });
  expect([getEffectiveCanvasSelectedIds(), editHistory.getState().canUndo]).toEqual([[], false]);
});

test('focus mode hides the console and gives it back, unless a selected node ends it', async () => {
  const { result, act } = await renderHook(() => {
    const viewport = useViewportState(RAIN);
    const exitFocus = () => viewport.setFocusMode(false);
    return { ...viewport, ...useProjectLifecycle(RAIN, viewport.focusMode, exitFocus) };
  });
  const state = () => [result.current.focusMode, result.current.consoleVisible];
  await act(() => result.current.setConsoleVisible(true));
  await act(() => result.current.handleToggleFocus());
  expect(state()).toEqual([true, false]);
  await act(() => result.current.handleToggleFocus());
  expect(state()).toEqual([false, true]);

  await act(() => result.current.handleToggleFocus());
  await act(() => result.current.handleSelectNode(node('sc-1')));
  const { selectedNodeIds } = result.current;
  await act(() => result.current.setSelectedNodeIds(['sc-1']));
  await act(() => result.current.handleSelectNode(null));
  expect([state(), selectedNodeIds]).toEqual([[false, false], ['sc-1']]);
  expect(result.current.selectedNodeIds).toBe(selectedNodeIds);
});

test('references lead to the open project, to a draft’s remote media or to the open bundle', async () => {
  const resolve = () => resolveAssetUrl(undefined, 'images', 'assets/a.png');
  const projects = await renderHook(
    (root: string | null = RAIN) => useProjectAssetResolvers(true, root).assetResolverVersion,
    { initialProps: RAIN as string | null },
  );
  expect(resolve()).toBe('vantoro-local://local/works/rain/assets/a.png');
  const downloadUrl = 'https://media.example/a.png';
  const assets = { 'assets/a.png': { sha256: '', size: 1, downloadUrl, downloaded: false } };
  setCloudDraftManifest('/works/draft', { version: 1, templateId: 't', title: '', review: false, assets });
  const version = projects.result.current;
  await projects.rerender('/works/draft');
  expect([resolve(), projects.result.current > version]).toEqual([downloadUrl, true]);
  setCloudDraftManifest('/works/draft', null);
  await projects.rerender(null);
  expect(resolve()).toBe('');
  await projects.unmount();

  const bundle = await renderHook(() => useProjectAssetResolvers(false, null).assetResolverVersion);
  const before = bundle.result.current;
  sidecarUrls.set('assets/a.png', 'blob:a');
  await bundle.act(notifySidecarsChanged);
  expect([resolve(), bundle.result.current > before]).toEqual(['blob:a', true]);
  sidecarUrls.clear();
  await bundle.unmount();
});
