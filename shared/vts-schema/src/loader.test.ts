/*
 * Checks how the texts of a bundle become a work: what loading repairs, what it leaves out with a
 * warning and what makes it fail. Most tests build entries with `buildWork`, pass them through
 * `open` and compare the work, the warnings or both. Some open a work twice, because the first
 * pass applies repairs and defaults and only the second can show that nothing more changes. The
 * fixtures near the top are shared by several tests, which spread them into new objects instead of
 * changing them.
 */
import { expect, test } from 'vitest';
import { sha256DigestHex } from './checksum.ts';
import { ingestPloqEntries, type PloqLoadError, type PloqLoadOptions, type PloqLoadWarning } from './loader.ts';
import type { PloqChapter } from './ploq/chapter.ts';
import { createMinimalPloqSnapshot } from './ploq/new-work.ts';
import { buildChapter, buildConnection, buildInteraction, buildScene, buildWork } from './testing/work-builder.ts';

/**
 * Opens the entries without `strict`, so unreadable parts end up in `warnings` instead of stopping
 * the load. `texts` holds the same warnings' messages in the same order, for tests that look at
 * the wording.
 */
function open(entries: Record<string, string>) {
  const warnings: PloqLoadWarning[] = [];
  const work = ingestPloqEntries(entries, { onWarning: (warning) => warnings.push(warning) });
  return { work, warnings, texts: warnings.map(({ message }) => message) };
}

/**
 * One id is the end of the other: `a-b` ends with `b`. The test of exit handles depends on this
 * overlap, since a search by ending alone could pick the wrong exit.
 */
const outputs = [
  { id: 'a-b', name: 'Stay' },
  { id: 'b', name: 'Leave' },
];
const story = buildChapter({
  scenes: [buildScene('opening', { isEntry: true }), buildScene('end')],
  interactions: [buildInteraction('choice', { stage: { outputs } })],
  connections: [
    buildConnection('opening', 'opening-end', 'choice'),
    buildConnection('choice', 'option-b', 'end'),
    buildConnection('choice', 'timeout', 'end'),
  ],
});

test('a work that was opened is written back as the same texts, and opens without a warning', () => {
  // The inner `open` has already repaired and completed the built work, so these entries hold
  // settled texts. Comparing against the texts of the first `buildWork` would also count those
  // repairs as differences.
  const entries = buildWork(open(buildWork({ chapters: [story, buildChapter()], markdown: '# Notes' })).work);
  const { work, warnings } = open(entries);
  expect(buildWork(work)).toEqual(entries);
  expect(warnings).toEqual([]);
  expect(work.chapters.map(({ index }) => index)).toEqual([0, 1]);
});

test('a new work opens as it is', () => {
  const fresh = createMinimalPloqSnapshot();
  const { work, warnings } = open(buildWork(fresh));
  expect(work).toMatchObject({ chapters: fresh.chapters, variables: fresh.variables, resources: fresh.resources });
  expect(work.main.loadingScreen).toEqual(fresh.main.loadingScreen);
  expect(warnings).toEqual([]);
  expect(() => createMinimalPloqSnapshot({ bundleId: '../other' })).toThrow('bundleId 只能包含');
});

// Each member set to `undefined` here is absent from the JSON text, which is how a work from
// before that member existed looks to the loader.
test('an old work gains what it lacks, and its options become exits that connections still find', () => {
  const { work, warnings } = open(
    buildWork({
      main: { themes: undefined, loadingScreen: undefined, controlLayout: undefined, checksums: {} },
      meta: { screenOrientation: undefined },
      chapters: [
        {
          scenes: [
            { id: 'opening', number: 7, isEntry: true, characters: [], durationSeconds: 8, position: { x: 1, y: 2 } },
            buildScene('end', { isEnding: true }),
            buildScene('film', { videoAssetId: 'film.mp4', totalDuration: undefined, handles: undefined }),
          ],
          interactions: [buildInteraction('choice', { options: [{ id: 'go', text: 'Go' }] })],
          connections: [buildConnection('opening', 'gone', 'choice'), buildConnection('choice', 'branch-go', 'end')],
        },
      ],
    }),
  );
  // Filling in and converting old data isn't a loss, so it must not be reported as one.
  expect(warnings).toEqual([]);
  expect(work.main).toMatchObject({ themes: [{}, {}], loadingScreen: {}, controlLayout: { hudItems: [] } });
  const [chapter] = work.chapters;
  // The number 7 becomes the text '7', and `durationSeconds: 8` becomes both the total duration
  // and the timestamp of the scene's end handle. The film has no duration at all, so both fall
  // back to 0.
  expect(chapter!.scenes).toMatchObject([
    { number: '7', totalDuration: 8, canvasPosition: { x: 1, y: 2 }, handles: [{ id: 'h-end-opening', timestamp: 8 }] },
    { endingType: 'victory' },
    { totalDuration: 0, handles: [{ id: 'h-end-film', timestamp: 0 }] },
  ]);
  expect(chapter!.interactions[0]!.stage?.outputs).toMatchObject([{ id: 'go', name: 'Go' }]);
  // The opening scene has no handle `gone`, so its connection takes the scene's first handle.
  // `branch-go` ends with the id of the option `go`, so it becomes that exit's handle,
  // `option-go`.
  expect(chapter!.connections.map(({ sourceHandle }) => sourceHandle)).toEqual(['h-end-opening', 'option-go']);
});

test("an old option with a colour of its own keeps the rest of the theme's look", () => {
  const themes = createMinimalPloqSnapshot().main.themes.map((theme) => ({
    ...theme,
    layout: { ...theme.layout, optionRadius: 25, optionTextColor: '#ffffff' },
  }));
  // The option overrides the colour alone. The radius of 25 can only come from the theme's layout,
  // which the loader has to hand to the conversion of interactions.
  const options = [{ id: 'go', text: 'Go', inheritLayout: false, layoutOverride: { optionTextColor: '#ff0000' } }];
  const chapters = [buildChapter({ interactions: [buildInteraction('choice', { options })] })];
  const button = open(buildWork({ main: { themes }, chapters })).work.chapters[0]!.interactions[0]!.stage!.entities[0]!;
  expect(button.visual).toMatchObject({ fontColor: '#ff0000', borderRadius: 25 });
});

// `newer` has a value that the schema doesn't know and is dropped whole. `damaged` loses just the
// option without an id and stays.
test('a newer or damaged work opens without what cannot be read, and says what that is', () => {
  const newer = buildInteraction('newer', { transitionTiming: 'on_the_beat' });
  const damaged = buildInteraction('damaged', { options: [{ text: 'No id' }, { id: 'ok', text: 'Ok' }] });
  const entries = buildWork({
    main: { commercial: { points: [], giftCards: [] } },
    chapters: [{ ...story, interactions: [newer, damaged] }],
  });
  const { work, warnings, texts } = open(entries);
  expect(work.chapters[0]!.interactions).toMatchObject([{ id: 'damaged', stage: { outputs: [{ id: 'ok' }] } }]);
  expect(warnings).toMatchObject([
    { code: 'schema', path: 'main.json' },
    { code: 'schema', path: 'chapters/01.json' },
  ]);
  expect(texts[0]).toContain('commercial.giftCards');
  // The healer's drops are listed before the schema's, so `interactions.1` precedes
  // `interactions.0`. Both indexes count places in the stored list, before anything was left out.
  expect(texts[1]).toMatch(/已自动丢弃 2 处.*interactions\.1\.options\.0.*interactions\.0: /);
  // The same entries that gave two warnings above must fail here.
  expect(() => ingestPloqEntries(entries, { strict: true })).toThrow('strict 模式禁止丢弃');

  // Seven bad scenes exceed the five that a message describes, so the text must end with the
  // total.
  const scenes = Array.from({ length: 7 }, () => buildScene('odd', { coverScaleMode: 'spin' }));
  expect(open(buildWork({ chapters: [{ ...story, scenes }] })).texts[0]).toMatch(/丢弃 7 处.*；等共 7 处$/);
});

// A text of `undefined` stands for an entry that is absent. 'null' is valid JSON that the schema
// rejects at its root, hence the empty path before the second colon, whereas '{' already fails in
// `JSON.parse`.
test.each([
  ['main', 'main.json', undefined, '包内缺少 main.json 根清单'],
  ['schema', 'main.json', 'null', 'main.json 不符合 PLOQ schema：: '],
  ['schema', 'main.json', '{', 'main.json 不符合 PLOQ schema：'],
  ['variables', 'variables.json', undefined, '包内缺少 variables.json'],
  ['markdown', 'interactive.md', undefined, '包内缺少 interactive.md'],
  ['schema', 'resources.json', undefined, '包内缺少 resources.json'],
  ['chapter', 'chapters/01.json', undefined, '包内缺少章节文件 chapters/01.json'],
  ['schema', 'chapters/01.json', '[]', 'chapters/01.json 不符合 PLOQ schema：'],
])('fails in phase "%s" when %s is %s', (phase, path, text, message) => {
  // Takes the tested entry out by its computed key. It is put back with the damaged text unless
  // the case is about a missing entry.
  const { [path]: _, ...rest } = buildWork();
  const { message: shown, ...error } = failureOf(text === undefined ? rest : { ...rest, [path]: text }).toDetails();
  expect(shown).toContain(`[PLOQ loader:${phase}] ${message}`);
  expect(error).toMatchObject({ phase, path });
});

function failureOf(entries: Record<string, string>): PloqLoadError {
  try {
    ingestPloqEntries(entries);
  } catch (error) {
    return error as PloqLoadError;
  }
  // Stands outside the `try`, so that this error fails the test instead of being caught and
  // returned as a load error.
  throw new Error('The work opened.');
}

const digest = sha256DigestHex('');
const source = { channel: 'dev', entry: 'main.ts', files: {}, digest };
const badge = { id: 'badge', version: '1', code: '0', digest, source };
const official = { id: 'ext.vantoro.starchart', version: '1' };
/**
 * The id `Star` doesn't fit the schema, so this second record is dropped in all three cases below,
 * while the first one loads.
 */
const extended = buildWork({ runtimeExtensions: [badge], officialExtensions: [official, { ...official, id: 'Star' }] });
/**
 * Removes the checksum from the manifest's list but leaves the extension entry and its reference
 * as they were. A refusal can then only come from the missing listing.
 */
const unlisted = JSON.parse(extended['main.json']!);
delete unlisted.checksums['runtime-extensions.json'];

// In the changed case '[]' is a readable, empty list, so it is the digest and not the content that
// makes the loader refuse it. The official extensions have an entry of their own and load
// regardless.
test.each([
  ['whole', {}, ['badge'], ['官方扩展条目不符合 PLOQ schema']],
  ['changed', { 'runtime-extensions.json': '[]' }, [], ['运行扩展文件缺失或摘要不匹配', '官方扩展条目']],
  ['not listed in the manifest', { 'main.json': JSON.stringify(unlisted) }, [], ['运行扩展文件缺失', '官方扩展条目']],
])('extensions load only from an entry that fits its checksum: %s', (_, changes, runtime, messages) => {
  const { work, texts } = open({ ...extended, ...changes });
  expect(work.runtimeExtensions!.map(({ id }) => id)).toEqual(runtime);
  expect(work.officialExtensions!.map(({ id }) => id)).toEqual([official.id]);
  expect(texts).toEqual(messages.map((message) => expect.stringContaining(message)));
  expect(work.chapters).toHaveLength(1);
});

test('a connection finds the exit that its handle names before one that it only ends with', () => {
  // `b` and `a-b` name exits, and `old-b` only ends with one. `a-b` must not become `option-b`,
  // although it ends with `b` too. `option-x` matches no exit and stays, as does `timeout`.
  const connections = ['b', 'old-b', 'a-b', 'option-x', 'timeout'].map((handle) =>
    buildConnection('choice', handle, 'end'),
  );
  const { work } = open(buildWork({ chapters: [{ ...story, connections }], main: { globalConnections: connections } }));
  const repaired = ['option-b', 'option-b', 'option-a-b', 'option-x', 'timeout'];
  expect(work.chapters[0]!.connections.map(({ sourceHandle }) => sourceHandle)).toEqual(repaired);
  expect(work.main.globalConnections.map(({ sourceHandle }) => sourceHandle)).toEqual(repaired);
});

test('a chapter that was copied by hand has ids of its own, with its connections, prices, games and places in the chart', () => {
  const night = { ...story, unitId: 'night' };
  // The price belongs to the exit in the chapter `night`. Its copy `night-2` therefore gets a
  // price of its own, but `dawn` doesn't: two points from three chapters.
  const exit = { kind: 'selectExit', chapterUnitId: 'night', interactionId: 'choice', exitId: 'b' };
  const point = { pointId: 'p', target: exit, label: '', entitlementKey: 'key', scope: 'permanent' };
  const binding = { id: 'game', nodeId: 'choice' };
  const entries = buildWork({
    // The second copy was given an id by hand, as in its manifest, but not its nodes.
    chapters: [night, { ...story, unitId: 'dawn' }, night],
    main: { commercial: { points: [{ ...point, policy: { mode: 'free' } }] } },
    officialExtensions: [{ ...official, bindings: [binding] }],
    variables: {
      importantInfo: [],
      props: [],
      starMap: { presentation: { nodePositions: { choice: { x: 20, y: 40 } } } },
    },
  });
  const { main, chapters, officialExtensions, variables } = open(entries).work;
  // Places in the chart and bindings refer to a node by its id alone, so they are repeated for all
  // three chapters, unlike the prices.
  const places = Object.keys(variables.starMap!.presentation.nodePositions);
  expect(places).toEqual(['choice', 'choice-2', 'choice-3']);
  const unitIds = ['night', 'dawn', 'night-2'];
  expect([chapters, main.chapters].map((list) => list.map(({ unitId }) => unitId))).toEqual([unitIds, unitIds]);
  expect(main.chapters.map(({ index }) => index)).toEqual([0, 1, 2]);
  expect(chapters.map(({ interactions }) => interactions.map(({ id }) => id))).toEqual([
    ['choice'],
    ['choice-2'],
    ['choice-3'],
  ]);
  expect(chapters[2]!.connections[0]).toMatchObject({ source: 'opening-3', target: 'choice-3' });
  expect(main.commercial!.points).toMatchObject([
    { target: exit },
    { target: { ...exit, chapterUnitId: 'night-2', interactionId: 'choice-3' } },
  ]);
  expect(officialExtensions![0]!.bindings.map(({ nodeId }) => nodeId)).toEqual(['choice', 'choice-2', 'choice-3']);
  // The new ids must be stable: saving and opening again may not rename anything a second time.
  expect(open(buildWork(open(entries).work)).work.chapters).toEqual(chapters);
});

test('chapters that need no conversion are told, and would be written as the same text', () => {
  // Returns the paths of the chapters reported as unchanged, and checks on the way that writing
  // such a chapter gives exactly the stored text.
  const same = (entries: Record<string, string>) => {
    const paths: string[] = [];
    const onSameChapter: PloqLoadOptions['onSameChapter'] = (chapter, { path }) => {
      expect(JSON.stringify(chapter, null, 2)).toBe(entries[path]);
      paths.push(path);
    };
    ingestPloqEntries(entries, { onSameChapter });
    return paths;
  };
  const { main, chapters } = open(buildWork({ chapters: [story, buildChapter()] })).work;
  const [first, second] = main.chapters.map(({ path }) => path) as [string, string];
  const texts = chapters.map((chapter) => JSON.stringify(chapter, null, 2)) as [string, string];
  // The chapter texts are replaced by those of chapters that were already loaded, so their values
  // and member order are what the loader itself produces.
  const entries = { ...buildWork({ chapters }), [first]: texts[0], [second]: texts[1] };
  expect(same(entries)).toEqual([first, second]);

  const changed = (change: (chapter: PloqChapter) => object) => {
    const chapter = change(JSON.parse(texts[0]) as PloqChapter);
    return same({ ...entries, [first]: JSON.stringify(chapter, null, 2) });
  };
  // The changes cover a different member order, a source handle that has to be repaired, an index
  // that differs from the chapter's place, and a member that loading fills in. They touch the
  // first chapter alone, so the second must still be reported.
  const changes: ((chapter: PloqChapter) => object)[] = [
    ({ scenes, ...chapter }) => ({ ...chapter, scenes }),
    ({ connections: [exit, ...others], ...chapter }) => ({
      ...chapter,
      connections: [{ ...exit, sourceHandle: 'gone' }, ...others],
    }),
    (chapter) => ({ ...chapter, index: 1 }),
    ({ scenes, ...chapter }) => ({ ...chapter, scenes: scenes.map((scene) => ({ ...scene, videoVolume: undefined })) }),
  ];
  for (const change of changes) expect(changed(change)).toEqual([second]);
});
