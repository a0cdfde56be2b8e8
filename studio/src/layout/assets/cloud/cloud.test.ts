/*
 * Runs the cloud asset code against a fake desktop bridge, from naming and caching up to the rows
 * of the tree. `serve` puts the bridge in place, and a test then calls the real functions and
 * checks their results or the requests that arrived. The caches belong to the modules and outlive
 * a test, so every `serve` hands out new key ids. The last test drives CloudAssetsData and
 * cloudRows together without rendering anything.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { translate } from '#studio/i18n/language.tsx';
import type { AssetServiceRequest } from '#studio/platform/desktopBridge.ts';
import { canvasSource, type CloudAssetItem, listCloudAssets } from './client.ts';
import { CloudAssetsData } from './cloudAssetsData.ts';
import { buildDownloadItem, collectFolderDownloadItems } from './destinations.ts';
import { buildCloudAssetDisplayNames, type CloudFilter } from './listing.ts';
import { fetchPreviewUrls, getCachedPreviewUrl } from './previews.ts';
import { cloudRows } from './rows.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * extFor looks at the MIME type first, so these assets are saved as .png whatever their name says.
 */
const image = (id: string, name: string): CloudAssetItem => ({ id, name, type: 'image', mimeType: 'image/png' });

/**
 * This is never reset: with a repeated id, the listings cache could answer from an earlier test
 * and no request would be made.
 */
let keyCount = 0;

/** A service behind two keys that no cache knows yet. A text is sent as it is, an error as a refusal. */
function serve(answer: (path: string, body: unknown) => unknown) {
  // The two keys get the same answers, which lets the tree test check that nodes of one key don't
  // open those of the other.
  const keys = ['主号', '副号'].map((name) => ({ id: `key-${++keyCount}`, name }));
  const request = vi.fn<(request: AssetServiceRequest) => Promise<unknown>>(async ({ path, body }) => {
    const said = answer(path.replace('/api/v1', ''), body);
    // cloudApiJson throws for a status of 400 or more and takes its message from the `error`
    // field, so tests can expect this very text.
    if (said instanceof Error) return { status: 403, bodyText: JSON.stringify({ error: said.message }) };
    return { status: 200, bodyText: typeof said === 'string' ? said : JSON.stringify(said) };
  });
  vi.stubGlobal('vantoroDesktop', { canvasAssetKeys: { request, list: async () => keys } });
  return { key: keys[0]!, request };
}

test('names that repeat are told apart, and no file gets its ending twice', () => {
  // Months count from 0, so this is 3 March, 14:05 local time, which the file names show as
  // 0303-1405.
  const time = new Date(2026, 2, 3, 14, 5).getTime();
  const items = [
    image('a', 'cat.PNG'),
    image('b', 'cat.PNG'),
    image(`c${time}`, '角色'),
    image(`d${time}`, '角色'),
    image('e', 'owl.png'),
  ];
  // buildDownloadItem needs a label that is the full name plus a suffix. For "cat.PNG" it cuts the
  // ending to get "cat", appends what follows the name's seven characters, "-01", and adds ".png"
  // separately.
  const names = buildCloudAssetDisplayNames(items);
  const place = { destFolder: '', projectRoot: '/work' };
  const files = items.map((item) =>
    buildDownloadItem(canvasSource('k', 'c'), item, { ...place, label: names.get(item.id) }),
  );
  expect(files.map(({ baseName, ext }) => baseName + ext)).toEqual([
    'cat-01.png',
    'cat-02.png',
    '角色-0303-1405.png',
    '角色-0303-1405-2.png',
    'owl.png',
  ]);
});

test('a listing is shared and kept for a minute; a refusal or a page of HTML is not kept', async () => {
  // The cache compares Date.now() with its expiry, so the clock has to be under the test's
  // control.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers = [new Error('秘钥无效'), '<html>'];
  const { key, request } = serve(() => answers.shift() ?? { items: [] });
  const list = () => listCloudAssets(canvasSource(key.id, 'c'));
  await expect(list()).rejects.toThrow('秘钥无效');
  await expect(list()).rejects.toThrow('无法识别');
  // The second call finds the first one's running request and shares it. The call after that is
  // answered from the cache, so with the two failures before, three requests were made.
  await Promise.all([list(), list()]);
  await list();
  expect(request).toHaveBeenCalledTimes(3);
  // This passes the limit of 60,000 ms, which counts from the arrival of the answer.
  vi.advanceTimersByTime(61_000);
  await list();
  expect(request).toHaveBeenCalledTimes(4);
});

test('previews are signed fifty at a time, and each only once', async () => {
  const batches: string[][] = [];
  const { key } = serve((_, body) => {
    const { assetIds } = body as { assetIds: string[] };
    batches.push(assetIds);
    return { urls: Object.fromEntries(assetIds.map((id) => [id, id === '0' ? null : `https://files/${id}`])) };
  });
  const source = canvasSource(key.id, 'c');
  const ids = Array.from({ length: 70 }, (_, index) => String(index));
  await Promise.all([fetchPreviewUrls(source, ids), fetchPreviewUrls(source, ['7'])]);
  await fetchPreviewUrls(source, ids);
  // The second batch has 21 ids: 50 to 69, and "0" again because its first answer was null. "7"
  // was wanted by both simultaneous calls but is asked for once.
  expect(batches).toEqual([ids.slice(0, 50), ['0', ...ids.slice(50)]]);
  // "0" never got an address, and "7" was fetched without the "preview" argument, so a lookup with
  // it finds nothing.
  expect([getCachedPreviewUrl(source, '0'), getCachedPreviewUrl(source, '7', 'preview')]).toEqual([null, null]);
});

const FOLDERS = [
  { id: 'a', name: 'A', projectCount: 2 },
  { id: 'b', name: '.草稿', parentId: 'a' },
];
/**
 * The keys must match the query exactly as listCloudCanvases builds it: folderId, cursor, limit.
 * The second page of folder "a" names its own cursor again, which would trap a walk that doesn't
 * remember cursors.
 */
const LIBRARY: Record<string, unknown> = {
  '/canvases?limit=50': {
    folders: FOLDERS,
    canvases: [{ id: 'top', name: '海港', itemCount: 3, itemCounts: { image: 2, video: 1 } }],
    libraryAccess: { enterprise: false },
  },
  '/canvases?folderId=a&limit=50': { canvases: [{ id: 'one', name: '等等...' }], nextCursor: 'next' },
  '/canvases?folderId=a&cursor=next&limit=50': { canvases: [{ id: 'two', name: '?' }], nextCursor: 'next' },
  '/canvases?folderId=b&limit=50': { canvases: [{ id: 'three', name: 'a/b' }] },
  '/canvases/top/assets': { items: [image('1', '角色'), image('2', '角色'), { id: '3', name: '靠岸', type: 'video' }] },
};

test('a folder is collected with all its pages and folders, under names that the project can show', async () => {
  // A path that LIBRARY lacks gets one image whose `ossKey` is the path itself, so each item shows
  // which canvas it came from.
  const { key } = serve((path) => LIBRARY[path] ?? { items: [{ ...image('1', 'x'), ossKey: path }] });
  const items = await collectFolderDownloadItems(key, FOLDERS, { id: 'a', names: ['A'] }, '/work');
  // Both pages of A come before its subfolder. "?" has no usable character and gets the fallback
  // name, ".草稿" loses its dot and "a/b" its slash.
  expect(items.map(({ destFolder }) => destFolder)).toEqual(
    ['等等', '未命名', '草稿/ab'].map((path) => `主号/画布素材/A/${path}/图片`),
  );
  expect(items[0]).toMatchObject({
    downloadPath: '/api/v1/canvases/one/assets/1/download',
    ossKey: '/canvases/one/assets',
  });
});

test('the tree opens each key apart, counts through the filter, and tries a failed load again', async () => {
  let isDown = true;
  serve((path) => (isDown ? new Error('秘钥无效') : (LIBRARY[path] ?? {})));
  const data = new CloudAssetsData();
  const rows = (filter: Partial<CloudFilter> = {}) =>
    cloudRows({
      state: data.state.get(),
      data,
      filter: { kind: undefined, searchQuery: '', ...filter },
      projectRoot: '/work',
      t: translate,
    });
  // Writes each row as its label and count, such as "A2". A row without a label, the one that
  // loads more, becomes "…".
  const shown = (filter?: Partial<CloudFilter>) =>
    rows(filter)
      .map((row) => ['label' in row ? row.label : '…', 'count' in row ? (row.count ?? '') : ''].join(''))
      .join(' ');
  // A row's `toggle` gives no promise to wait for, so the end of its loads is read from `busyIds`.
  const idle = () => expect.poll(() => data.state.get().busyIds.size).toBe(0);
  // Takes the first row with this label in the unfiltered tree, so "A" is the folder of the first
  // key even when both keys are open.
  const toggle = (label: string) => {
    rows()
      .filter((row) => 'toggle' in row)
      .find((row) => row.label === label)!
      .toggle();
    return idle();
  };

  await data.loadKeys();
  await toggle('主号');
  isDown = false;
  // The node stayed open when its load failed, so the retry fills it without another toggle.
  data.state.get().error!.retry();
  await idle();
  for (const label of ['副号', 'A']) await toggle(label);
  // Folder A is open below the first key only. The enterprise library is absent since
  // `libraryAccess` denies it, and "…" stands for A's next page.
  expect(shown()).toBe('主号 素材库 A2 .草稿 等等... … 海港3 副号 素材库 A2 海港3');
  for (const label of ['副号', 'A']) await toggle(label);
  // The canvas now shows 1, the video number from its `itemCounts`, although its assets aren't
  // loaded yet.
  expect(shown({ kind: 'videos' })).toBe('主号 素材库 A 海港1 副号');
  for (const label of ['海港', '图片']) await toggle(label);
  expect(shown({ searchQuery: ' 角色' })).toBe('主号 素材库 A 海港2 图片2 角色-01 角色-02 副号');
  // The suffix "-01" is only added for display, so a search for it matches no asset.
  expect(shown({ searchQuery: '-01' })).toBe('主号 素材库 A 海港0 未匹配到相关素材 副号');

  // Another window has removed the keys: what was open below them is no longer asked for.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 61_000);
  // These keys have new ids, and any listing would now be refused. With the clock past the cache's
  // limit, a request for an old node couldn't be hidden by a kept answer, so a null error shows
  // that none was made.
  serve(() => new Error('秘钥无效'));
  await data.refresh();
  await idle();
  expect(data.state.get().error).toBeNull();
});
