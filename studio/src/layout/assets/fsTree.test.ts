/*
 * Checks the pure functions on the project tree: filtering, resolving the rows a command means,
 * finding folders, converting scoped paths and merging files that are still in the cloud. Most
 * tests read one shared tree, so no function may change it; the test of the cloud files checks
 * this for merging. Results are mostly compared as lists of relative paths, which makes the order
 * of the entries part of what is tested.
 */
import { expect, test } from 'vitest';
import {
  filterTree,
  flattenFiles,
  type FsFolder,
  type FsTreeNode,
  meantBy,
  mergeCloudPendingNodes,
  scopedAssetValue,
  subtreeAt,
  workRelativeAssetValue,
} from './fsTree.ts';

/**
 * Passing `children`, even an empty list, makes a folder; leaving it out makes a file of size 1.
 * The name is the last segment of the path, so the root, with the path '', has an empty name.
 */
const node = (relativePath: string, children?: FsTreeNode[], more = {}): FsTreeNode => {
  const entry = { name: relativePath.split('/').at(-1)!, path: `/rain/${relativePath}`, relativePath, ...more };
  return children ? { ...entry, isDir: true, children } : { ...entry, isDir: false, size: 1 };
};
/**
 * `main.json` stands both at the top and in `clips`, and `chapters` lies inside `season`, to show
 * that the studio's own data is recognised by its whole path and not by its name alone.
 */
const tree = node('', [
  node('clips', [
    node('clips/intro', [node('clips/intro/a.mp4')]),
    node('clips/b.webm', undefined, { mediaKind: 'audios' }),
    node('clips/main.json'),
  ]),
  node('temp_audio', [node('temp_audio/v.webm')]),
  node('season', [node('season/chapters', [node('season/chapters/one.mp4')])]),
  node('build', [node('build/a.mp4')]),
  node('main.json'),
]) as FsFolder;
const paths = (folder: FsFolder) => flattenFiles(folder).map(({ relativePath }) => relativePath);

// Even the empty filter drops `build` and the top `main.json`. `clips/b.webm` counts as sound
// through its `mediaKind`, `temp_audio/v.webm` through its path alone. The last row needs the
// search text trimmed and its case ignored.
test.each([
  [{}, ['clips/intro/a.mp4', 'clips/b.webm', 'clips/main.json', 'temp_audio/v.webm', 'season/chapters/one.mp4']],
  [{ kind: 'videos' }, ['clips/intro/a.mp4', 'season/chapters/one.mp4']],
  [{ kind: 'audios' }, ['clips/b.webm', 'temp_audio/v.webm']],
  [{ searchQuery: ' INTRO ' }, ['clips/intro/a.mp4']],
])('the filter %o leaves %o', (filter, left) => {
  expect(paths(filterTree(tree, filter))).toEqual(left);
});

test('a search finds names that a disk lists in another spelling', () => {
  const name = 'Tempête-한글.mp4';
  // NFD splits "ê" and the Hangul syllables into several code points, so a plain comparison with
  // the typed text would fail.
  const listed = node('', [node(name.normalize('NFD'))]) as FsFolder;
  expect(paths(filterTree(listed, { searchQuery: 'tempête-한글' }))).toHaveLength(1);
});

test('a folder of which a search or a category hides something stands for what it shows, and nothing counts twice', () => {
  const shown = filterTree(tree, { searchQuery: 'intro' });
  const clips = shown.children[0] as FsFolder;
  const [intro] = clips.children as [FsFolder];
  const meant = (...rows: FsTreeNode[]) => meantBy(rows).map(({ relativePath }) => relativePath);
  // `clips` is partial and resolves to `clips/intro`, which is also passed itself; the film inside
  // it is covered by that folder. Three rows leave one path.
  expect(meant(intro.children[0]!, clips, intro)).toEqual(['clips/intro']);
  // Without its sound and JSON files `clips` is partial, so only `intro` stands for it. `season`
  // lost nothing and stays whole.
  expect(meant(...filterTree(tree, { kind: 'videos' }).children)).toEqual(['clips/intro', 'season']);
  expect(meant(...tree.children.slice(0, 2))).toEqual(['clips', 'temp_audio']);
});

test('of the JSON files only those that may be Lottie count as animations', () => {
  // These three mustn't count as animations. `win.pag` lies beside the first of them and does
  // count, so the folder alone doesn't rule a file out.
  const data = ['extensions-dev/match/levels.json', 'match/package.json', 'temp_audio/analysis/v.analysis.json'];
  const files = [...data, 'extensions-dev/match/win.pag', 'rain.json'].map((path) => node(path));
  const found = filterTree(node('', files) as FsFolder, { kind: 'animation' });
  expect(paths(found)).toEqual(['extensions-dev/match/win.pag', 'rain.json']);
});

test('folders are found however they are written, and values follow their scope', () => {
  expect(subtreeAt(tree, 'clips\\intro\\')?.relativePath).toBe('clips/intro');
  expect([scopedAssetValue('ext/a/i.png', 'ext/a/'), scopedAssetValue('other/i.png', 'ext/a')]).toEqual([
    'i.png',
    'other/i.png',
  ]);
  // A value that already starts with the scope isn't prefixed twice, and an empty value stays
  // empty instead of becoming the folder.
  expect(['i.png', 'ext/a/i.png', ''].map((value) => workRelativeAssetValue(value, 'ext\\a'))).toEqual([
    'ext/a/i.png',
    'ext/a/i.png',
    '',
  ]);
});

test('files that are still in the cloud stand in their folders, the tree itself stays as it is', () => {
  const before = JSON.stringify(tree);
  // The first two share a folder that must be made just once, the third is already on the disk,
  // and "/" has no name; the last two add nothing.
  const pending = ['clips/new/v.mp4', 'clips/new/w.mp4', 'clips/b.webm', '/'].map(
    (path) => [path, { size: 5 }] as const,
  );
  const merged = mergeCloudPendingNodes(tree, '/rain', new Map(pending));
  expect(paths(subtreeAt(merged, 'clips')!)).toEqual([
    ...paths(subtreeAt(tree, 'clips')!),
    'clips/new/v.mp4',
    'clips/new/w.mp4',
  ]);
  expect(JSON.stringify(tree)).toBe(before);
});

test('an empty folder is listed until a kind or a search is chosen; the marker of a cloud draft never is', () => {
  const top = node('', [node('new', []), node('vts-remote.json')]) as FsFolder;
  // Both names contain "e", so the search finds nothing because the folder is empty and the marker
  // is left out, not because the text differs.
  const names = [{}, { kind: 'animation' }, { searchQuery: 'e' }].map((filter) =>
    filterTree(top, filter).children.map(({ name }) => name),
  );
  expect(names).toEqual([['new'], [], []]);
});
