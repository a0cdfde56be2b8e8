/*
 * Checks the way of a work from a snapshot to a zipped bundle and back. Packing is tested for
 * stable texts, reuse of cached ones and distinct chapter paths; opening is tested for unsafe
 * names, damaged entries and the sibling product's format. The works and archives are built in
 * memory. Object URLs live in the module-wide `sidecarUrls`, so the order of the loads matters in
 * the test that reads them.
 */
import { strFromU8, strToU8, unzipSync, type Zippable, zipSync } from 'fflate';
import { toast } from 'sonner';
import { expect, test, vi } from 'vitest';
import {
  createMinimalPloqSnapshot,
  ingestPloqEntries,
  type PloqChapter,
  type PloqLoadWarning,
  type PloqSnapshot,
} from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { mimeForPloqSidecar, sidecarUrls } from './sidecars.ts';
import { prepareChapterTexts } from './chapterText.ts';
import { packPloq } from './archive.ts';
import { packPloqEntries } from './pack.ts';
import { adaptKestrinPloqEntries } from './siblingAdapter.ts';
import { loadPloqBundle, unzipPloqZip } from './unpack.ts';

const toFile = (entries: Zippable) => new Blob([zipSync(entries)]);
const toBytes = (texts: Record<string, string>): Zippable =>
  Object.fromEntries(Object.entries(texts).map(([path, text]) => [path, strToU8(text)]));

/**
 * Each chapter copies the first one of the minimal work, `index` included, so the file names share
 * the number 01 and differ by label alone.
 */
function withChapters(labels: string[]): PloqSnapshot {
  const snapshot = createMinimalPloqSnapshot({ bundleId: 'rain', title: '雨夜' });
  const chapters = labels.map((label): PloqChapter => ({ ...snapshot.chapters[0]!, label, title: label }));
  return { ...snapshot, chapters };
}

test('a packed work opens again as it was, with valid checksums for its extensions', async () => {
  const official = { id: 'ext.vantoro.voice', version: '1.0.0', enabled: true, bindings: [] };
  const snapshot = { ...withChapters(['Intro Part!']), markdown: '# 提纲', officialExtensions: [official] };
  const entries = packPloqEntries(snapshot);
  expect([...entries.keys()]).toEqual([
    'main.json',
    'variables.json',
    'interactive.md',
    'runtime-extensions.json',
    'official-extensions.json',
    'resources.json',
    'chapters/01-intro-part.json',
  ]);

  const warnings: PloqLoadWarning[] = [];
  const reopened = ingestPloqEntries(Object.fromEntries(entries), { onWarning: (warning) => warnings.push(warning) });
  expect(warnings).toEqual([]);
  expect(reopened).toMatchObject({ ...snapshot, main: { meta: { title: '雨夜' } } });
  // The first opening writes the manifest's records in one order for good.
  const settled = packPloqEntries(reopened);
  expect(packPloqEntries(ingestPloqEntries(Object.fromEntries(settled)))).toEqual(settled);

  // Chapters that were written ahead of the packing have the same texts and checksums.
  const chapters = snapshot.chapters.map((chapter) => ({
    ...chapter,
    label: 'Intro Part!\n“雨”',
    conditions: [undefined, []],
    coverTextColor: undefined as unknown as string,
  }));
  // The caches go by object identity, so the clone misses them and is serialized inside
  // `packPloqEntries`, while `chapters` uses the texts stored by `prepareChapterTexts`.
  const copy = structuredClone(chapters);
  await prepareChapterTexts(chapters);
  expect(packPloqEntries({ ...snapshot, chapters })).toEqual(packPloqEntries({ ...snapshot, chapters: copy }));

  const { officialExtensions: _, ...without } = snapshot;
  // `reopened.main` comes from a work with the extension. Packing has to overwrite any reference
  // left there, and `undefined` drops out of the JSON.
  const plain = packPloqEntries({ ...without, main: reopened.main });
  expect(plain.has('official-extensions.json')).toBe(false);
  expect(JSON.parse(plain.get('main.json')!)).not.toHaveProperty('officialExtensions');
});

test('an edit in one chapter writes that chapter and the manifest anew, no other text', () => {
  const snapshot = withChapters(['a', 'b', 'c']);
  const before = packPloqEntries(snapshot);
  // The spy starts after the first packing has filled the caches, so it counts the second one
  // alone: the manifest and the edited chapter.
  const stringify = vi.spyOn(JSON, 'stringify');
  const edited = { ...snapshot.chapters[1]!, title: '雨停了' };
  const after = packPloqEntries({ ...snapshot, chapters: snapshot.chapters.with(1, edited) });
  expect(stringify).toHaveBeenCalledTimes(2);
  const changed = [...after].filter(([path, text]) => before.get(path) !== text).map(([path]) => path);
  expect(changed).toEqual(['main.json', 'chapters/01-b.json']);
});

test('chapters that would share a file name each keep a file', () => {
  // The second `a` finds `01-a` taken and gets `-2`. That is the natural name of the chapter
  // `a-2`, which becomes `a-2-2`, and the last `a` passes over two taken names to `a-3`.
  const snapshot = withChapters(['a', 'a', 'a-2', 'a']);
  const entries = packPloqEntries(snapshot);
  const paths = ['a', 'a-2', 'a-2-2', 'a-3'].map((name) => `chapters/01-${name}.json`);
  expect([...entries.keys()].slice(-4)).toEqual(paths);
  const { chapters } = JSON.parse(entries.get('main.json')!) as { chapters: { path: string }[] };
  expect(chapters.map(({ path }) => path)).toEqual(paths);
});

test('a bundle is written with progress, unless players could not get past its loading screen', async () => {
  const snapshot = withChapters(['a']);
  const seen: (string | null)[] = [];
  let last = 0;
  // The character takes three bytes in UTF-8, so this text has 3,000,000 bytes and is reported
  // more than once.
  const bundle = await packPloq({ ...snapshot, markdown: '雨'.repeat(1_000_000) }, ({ percent, currentFile }) => {
    expect(percent).toBeGreaterThanOrEqual(last);
    last = percent;
    seen.push(currentFile);
  });
  expect(last).toBe(100);
  expect(seen.filter((path) => path === 'interactive.md')).toHaveLength(3);
  const files = unzipSync(new Uint8Array(await bundle.arrayBuffer()));
  expect(strFromU8(files['interactive.md']!)).toBe('雨'.repeat(1_000_000));

  const loadingScreen = structuredClone(snapshot.main.loadingScreen!);
  loadingScreen.stage.entities = [];
  await expect(packPloq({ ...snapshot, main: { ...snapshot.main, loadingScreen } })).rejects.toThrow(
    /^加载画面配置无法导出：\n.*待开始/,
  );
});

test('what a bundle may bring: story files by their true names, media, and nothing outside the work', async () => {
  const names = [
    './main.json',
    'chapters\\01-a.json',
    'chapters/sub/x.json',
    '/media//a.png',
    'empty/',
    '../evil.png',
    'a..b.png',
    '\\evil.png',
    '/.HV/state.json',
    './.hv/state.json',
    'x/../.HV/state.json',
  ];
  const told = vi.spyOn(toast, 'warning');
  // Each entry holds its own raw name as content, so the results show which entry a cleaned path
  // came from.
  const { texts, binaries } = await unzipPloqZip(
    zipSync(Object.fromEntries(names.map((name) => [name, strToU8(name)]))),
  );
  // One notice covers four refused names, and the `s` flag lets the pattern span their line
  // breaks. With two texts, two binaries and the folder `empty/`, that leaves two of the eleven
  // entries dropped without notice.
  expect(told.mock.calls).toEqual([[expect.stringMatching(/ 4 .*a\.\.b\.png/s), expect.anything()]]);
  expect([...texts]).toEqual([
    ['main.json', './main.json'],
    ['chapters/01-a.json', 'chapters\\01-a.json'],
  ]);
  expect([...binaries.keys()]).toEqual(['chapters/sub/x.json', 'media/a.png']);
});

test('a damaged entry costs itself alone, a damaged archive the whole import', async () => {
  const archive = zipSync({ 'a.txt': strToU8('aaaaaaaaaaaaaaaa'), 'main.json': strToU8('{}'), 'b.txt': strToU8('b') });
  // The local header takes 30 bytes and the name `a.txt` five, so the first entry's compressed
  // data starts at byte 35. The headers and the directory stay whole.
  archive.fill(0xff, 35, 39);
  const told = vi.spyOn(toast, 'warning');
  const { texts, binaries } = await unzipPloqZip(archive);
  expect(told.mock.calls).toEqual([[expect.stringContaining('a.txt'), expect.anything()]]);
  expect([...texts.keys(), ...binaries.keys()]).toEqual(['main.json', 'b.txt']);
  // A ZIP keeps its directory at the end, which the first 60 bytes lack, so no entry can be
  // listed.
  await expect(unzipPloqZip(archive.subarray(0, 60))).rejects.toThrow('不是有效的 ZIP 文件');
});

test('a bundle of the sibling product opens in the browser, its media under addresses of their own', async () => {
  const scene = { id: 's1', label: '开场', totalDuration: 0, isEnding: true, position: { x: 1, y: 2 } };
  const options = [{ id: 'opt-3', label: '走' }];
  const chapter = {
    scenes: [scene, { id: 's2', label: '长片', videoAssetId: 'media/Clip.MOV' }],
    interactions: [{ id: 'n1', label: '选择', options }],
    connections: [
      { source: 's1', target: 'n1', sourceHandle: 'gone' },
      { source: 'n1', target: 's1', sourceHandle: 'btn-opt-3' },
      { source: 'n1', target: 's1', sourceHandle: 'timeout' },
      { source: 'n1', target: 's1' },
    ],
  };
  const bible = [{ id: 'b', category: 'Faction', name: '雨', description: '' }];
  const entries = buildWork({
    main: { variables: undefined },
    meta: { authoringMode: undefined, contentType: 'interactive', bible },
    chapters: [chapter],
  });
  const main = JSON.parse(entries['main.json']!) as Record<string, unknown>;
  delete main.variables;
  delete entries['variables.json'];
  entries['main.json'] = JSON.stringify(main);

  const snapshot = await loadPloqBundle(
    toFile({ ...toBytes(entries), 'media/Clip.MOV': [strToU8('video'), { level: 0 }] }),
  );
  expect(snapshot.main.meta).toMatchObject({ authoringMode: 'interactive', bible: [{ category: 'world' }] });
  // Without exits or a film, length 0 is replaced by the default 5 seconds, and the added exit
  // sits at that end.
  expect(snapshot.chapters[0]!.scenes[0]).toMatchObject({
    totalDuration: 5,
    endingType: 'victory',
    canvasPosition: { x: 1, y: 2 },
    handles: [{ id: 's1#h_default', timestamp: 5 }],
  });
  // As long as its film.
  expect(snapshot.chapters[0]!.scenes[1]).toMatchObject({ totalDuration: 0, handles: [{ timestamp: 0 }] });
  // `gone` names no exit of `s1` and goes to its earliest; `btn-opt-3` ends with the option's id
  // `opt-3` and gets the studio's prefix; `timeout` stays; a missing handle becomes empty text.
  expect(snapshot.chapters[0]!.connections.map(({ sourceHandle }) => sourceHandle)).toEqual([
    's1#h_default',
    'option-opt-3',
    'timeout',
    '',
  ]);

  const url = sidecarUrls.get('media/Clip.MOV')!;
  expect(await (await fetch(url)).text()).toBe('video');
  // `constructor` has no dot, so the whole name counts as its extension, and it must not match a
  // property inherited from `Object.prototype`.
  expect(['media/Clip.MOV', 'notes.txt', 'constructor'].map(mimeForPloqSidecar)).toEqual([
    'video/quicktime',
    'application/octet-stream',
    'application/octet-stream',
  ]);

  await expect(loadPloqBundle(toFile({ 'x.png': strToU8('') }))).rejects.toMatchObject({
    ploqDetails: { phase: 'main', path: 'main.json' },
  });
  // The failed opening threw before the media were replaced, so the previous work's address still
  // stands.
  expect([...sidecarUrls.values()]).toEqual([url]);
  await loadPloqBundle(toFile(toBytes(buildWork())));
  expect(sidecarUrls.size).toBe(0);
});

test("the studio's own works, old and new, come from a bundle as they do from a folder", () => {
  const exits = (...times: number[]) => times.map((timestamp) => ({ id: `at-${timestamp}`, timestamp, label: '' }));
  const textsOf = (scene: Record<string, unknown>) => {
    const connections = [buildConnection('s1', 's1-end', 's2'), buildConnection('s2', 'gone', 's1')];
    const scenes = [buildScene('s1'), buildScene('s2', scene)];
    const chapter = buildChapter({ scenes, interactions: [buildInteraction('n1')], connections });
    return new Map(Object.entries(buildWork({ chapters: [chapter] })));
  };
  const open = (texts: ReadonlyMap<string, string>) => ingestPloqEntries(Object.fromEntries(texts));
  // First a scene without exits, which has to stay so; then length 0 with an exit at 0, which has
  // to keep both; last a length under `durationSeconds`, where `gone` leads to the earlier exit,
  // `at-3`.
  for (const entries of [
    packPloqEntries(open(textsOf({ handles: [] }))),
    textsOf({ totalDuration: 0, handles: exits(0) }),
    textsOf({ totalDuration: undefined, durationSeconds: 12, handles: exits(9, 3) }),
  ]) {
    // Both sides pass through `ingestPloqEntries`, so the adapter may change the texts but not the
    // work read from them.
    expect(open(adaptKestrinPloqEntries(entries))).toEqual(open(entries));
  }
});
