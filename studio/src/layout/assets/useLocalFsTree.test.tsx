import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { page } from 'vitest/browser';
import { createEmptyPloqResources } from '#schema';
import { Notices } from '#studio/components/notice.tsx';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { TEST_VIDEO } from '#studio/state/media/testVideo.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { treeOf } from './useLocalFsTree.ts';

test('a film that another program replaces has another address, also when the old one was deleted first', async () => {
  const files = new Map([
    ['雨.mp4', 1],
    ['风.mp4', 1],
  ]);
  const readDirTree = vi.fn(async () => ({
    isDir: true,
    path: '/film',
    children: [...files].map(([name, mtimeMs]) => ({
      name,
      path: `/film/${name}`,
      relativePath: name,
      isDir: false,
      mtimeMs,
    })),
  }));
  let notifyChange = () => undefined as void;
  const onDirChanged = (listener: () => void) => {
    notifyChange = listener;
    return () => undefined;
  };
  vi.stubGlobal('vantoroDesktop', { project: { readDirTree, onDirChanged, cancelThumbnails: async () => 0 } });
  const addresses = () => ['雨.mp4', '风.mp4'].map((name) => toProjectFileUrl('/film', name));
  const before = addresses();
  const tree = treeOf('/film');
  tree.subscribe(() => undefined);
  await vi.waitFor(() => expect(tree.state.get().loading).toBe(false));

  files.delete('雨.mp4');
  notifyChange();
  await vi.waitFor(() => expect(readDirTree).toHaveBeenCalledTimes(2));
  files.set('雨.mp4', 2);
  notifyChange();
  await vi.waitFor(() => expect(addresses()[0]).not.toBe(before[0]));
  expect(addresses()[1]).toBe(before[1]);
});

test('a recording that an earlier version took for 15 seconds is offered its own length', async () => {
  const resources = createEmptyPloqResources();
  const films = ['guess.webm', 'film.mp4'];
  for (const id of films) resources.videos.assets.push({ id, name: id, ossKey: '', url: TEST_VIDEO, createdAt: 0 });
  const scenes = films.map((videoAssetId) => scene(videoAssetId, [15], { videoAssetId, totalDuration: 15 }));
  openTestWork({ ...story({ scenes }), resources }, '/guess');
  const children = films.map((name) => ({
    name,
    path: `/guess/${name}`,
    relativePath: name,
    isDir: false,
    mtimeMs: 1,
  }));
  const story1 = { name: 'main.json', path: '/guess/main.json', relativePath: 'main.json', isDir: false, mtimeMs: 2 };
  const readDirTree = async () => ({ isDir: true, path: '/guess', children: [...children, story1] });
  vi.stubGlobal('vantoroDesktop', { project: { readDirTree, onDirChanged: () => () => undefined } });
  await render(<Notices />);
  treeOf('/guess').subscribe(() => undefined);
  await expect.element(page.getByText('「guess.webm」的视频现在长 2s')).toBeVisible();
  expect(page.getByText('film.mp4').elements()).toEqual([]);
});
