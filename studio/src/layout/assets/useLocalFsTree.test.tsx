/*
 * Feeds a project tree from a fake desktop bridge and compares file addresses before and after one
 * film is replaced.
 */
import { expect, test, vi } from 'vitest';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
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
  // The first subscriber starts the watching and the first reading. Without it `notifyChange`
  // would stay the empty function.
  tree.subscribe(() => undefined);
  await vi.waitFor(() => expect(tree.state.get().loading).toBe(false));

  files.delete('雨.mp4');
  notifyChange();
  await vi.waitFor(() => expect(readDirTree).toHaveBeenCalledTimes(2));
  // The tree still remembers time 1 for the deleted film, so time 2 counts as a rewrite. The other
  // film stays at 1 and keeps its address.
  files.set('雨.mp4', 2);
  notifyChange();
  await vi.waitFor(() => expect(addresses()[0]).not.toBe(before[0]));
  expect(addresses()[1]).toBe(before[1]);
});
