/*
 * Checks how an export finds, rewrites and trims the assets of a work. Each test builds a small
 * work, ingests it and passes the snapshot to the collectors, the remappers, the pruning or the
 * loading bootstrap. Paths, ids and URLs are plain strings here, so no media file has to exist.
 * The tests share only the small builders at the top and no state, so they can run in any order.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries, PloqRuntimeExtensionSchema, type PloqSnapshot, resolveActiveTheme } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import {
  collectLocalAssetReferences,
  remapAssetReferences,
  remapAssetReferencesToResourceIds,
} from './assetReferences.ts';
import { collectFullSizePictures } from './fullSizePictures.ts';
import { buildLoadingBootstrap } from './loadingPackage.ts';
import { retainReachableGraph } from './pruneGraph.ts';
import { collectVideoTailPads } from './videoTailPads.ts';

/**
 * Takes just the parts that a test is about; the builder and the ingestion supply the rest, such
 * as the loading screen and the themes that later tests read.
 */
const open = (parts: Parameters<typeof buildWork>[0]): PloqSnapshot => ingestPloqEntries(buildWork(parts));
const folder = (id: string, assets: object[] = [], children: object[] = []) => ({ id, name: id, assets, children });
const variable = (name: string, initialValue: string) => ({ name, displayName: name, initialValue });
const given = (variableName: string, operator: string, value: string) => ({ variableName, operator, value });
/**
 * An entity whose background is named by a variable. The prefix "local:" points to the stage's own
 * variables, while "global:" or a bare name points to the variables of the work.
 */
const picture = (id: string, backgroundVariableName: string) => ({
  id,
  visual: { backgroundSourceType: 'variable', backgroundVariableName },
});

test('media are found in fields, in media variables and in the pool, and rewritten without touching the rest', () => {
  // Each entity or output mentions media in a different way. The spaces around "snd/d.mp3" have to
  // be trimmed, and neither "nothing" nor "see a.txt" may be taken for media, although outputs
  // assign them to variables.
  const stage = {
    localVariables: [{ name: 'face', defaultValue: 'game-asset://local/img/frown.png' }],
    entities: [
      picture('a', 'local:face'),
      picture('b', 'global:sky'),
      picture('c', 'web'),
      { id: 'd', receivers: [{ actionType: 'play_audio', audioAssetId: ' snd/d.mp3 ' }] },
      { id: 'e', type: 'lottie', animated: { assetId: 'assets/ext/registered.json' } },
      { id: 'f', emitters: [{ event: 'click', mutation: given('local:face', 'set', 'img/smile.png') }] },
    ],
    outputs: [
      { id: 'wait', name: 'wait', variableEffects: [given('sky', '=', 'img/night.png')] },
      { id: 'hide', name: 'hide', variableEffects: [given('sky', '=', 'nothing'), given('note', '=', 'see a.txt')] },
    ],
  };
  // The cover's id leads to a remote URL in the pool, so it must not be reported as local. The
  // video sits in a chapter of its own, which lets the test check later that an untouched chapter
  // isn't copied.
  const snapshot = open({
    meta: { gameCoverAssetId: 'img-remote' },
    chapters: [
      buildChapter({
        scenes: [buildScene('s1', { coverAssetId: 'img/face.png' })],
        interactions: [buildInteraction('n1', { pluginStages: { voice: stage } })],
      }),
      buildChapter({ scenes: [buildScene('s2', { videoAssetId: 'game-asset://local/v/b.mp4' })] }),
    ],
    variables: { importantInfo: [variable('sky', 'img/sky.png'), variable('web', 'https://x/y.png')], props: [] },
    resources: {
      images: folder('images', [
        { id: 'img-remote', name: 'r', url: 'https://cdn/r.png' },
        { id: 'assets/ext/registered.json', name: 'l', url: 'game-asset://local/assets/ext/registered.json' },
      ]),
      videos: folder('videos'),
      audios: folder('audios'),
    },
  });
  expect(collectLocalAssetReferences(snapshot).toSorted()).toEqual([
    'assets/ext/registered.json',
    'img/face.png',
    'img/frown.png',
    'img/night.png',
    'img/sky.png',
    'img/smile.png',
    'snd/d.mp3',
    'v/b.mp4',
  ]);

  // Returning undefined leaves a reference as it is. Paths outside "img/" come back unchanged,
  // which must count as no change too.
  const moved = remapAssetReferences(snapshot, (path) =>
    path === 'v/b.mp4' ? undefined : path.replace('img/', 'art/'),
  );
  expect(moved.chapters[0]!.scenes[0]!.coverAssetId).toBe('art/face.png');
  const { localVariables, outputs } = moved.chapters[0]!.interactions[0]!.pluginStages.voice!;
  // The rewritten value keeps the prefix that it was stored with, while the plain paths around it
  // stay plain.
  expect(localVariables[0]!.defaultValue).toBe('game-asset://local/art/frown.png');
  expect(outputs[0]!.variableEffects[0]!.value).toBe('art/night.png');
  expect(moved.variables.importantInfo.map(({ initialValue }) => initialValue)).toEqual([
    'art/sky.png',
    'https://x/y.png',
  ]);
  // Compared by identity: parts without a changed path must be the same objects as before, not
  // equal copies.
  expect([moved.chapters[1] === snapshot.chapters[1], moved.resources === snapshot.resources]).toEqual([true, true]);
  expect(remapAssetReferences(snapshot, () => null)).toBe(snapshot);

  const ids = new Map([
    ['v/b.mp4', 'id-b'],
    ['img/sky.png', 'id-sky'],
  ]);
  // Fields and variables are rewritten differently. The video field takes its resource id, but the
  // variable takes the path from the second map, even though "img/sky.png" also has an id in the
  // first.
  const built = remapAssetReferencesToResourceIds(snapshot, ids, new Map([['img/sky.png', 'assets/sky.png']]));
  expect(built.chapters[1]!.scenes[0]!.videoAssetId).toBe('id-b');
  expect(built.variables.importantInfo[0]!.initialValue).toBe('assets/sky.png');
});

test("the settings of a runtime extension bring the work's pictures along, wherever its sources lie", () => {
  const digest = '0'.repeat(64);
  // The config names files in two ways: "logo.png" is a key of the extension's own assets, and
  // "img/face.png" is a picture of the work.
  const extension = PloqRuntimeExtensionSchema.parse({
    id: 'ext.dev.hud',
    version: '1.0.0',
    code: 'export {};',
    digest,
    assets: { 'logo.png': 'assets/ext/logo.png' },
    configSchema: { own: { type: 'asset', label: 'a' }, chosen: { type: 'asset', label: 'b' } },
    views: [
      { id: 'hud', slot: 'overlay' },
      { id: 'map', slot: 'modal' },
      { id: 'game', slot: 'interaction' },
    ],
    // The map opens without a binding; the game's settings only wait to be copied.
    viewConfigs: { map: { chosen: 'img/map.png' }, game: { chosen: 'img/unused.png' } },
    bindings: [{ id: 'hud', viewId: 'hud', enabled: true, config: { own: 'logo.png', chosen: 'img/face.png' } }],
    source: { channel: 'dev', directory: 'extensions-dev/hud', entry: 'index.ts', files: {}, digest },
  });
  const references = collectLocalAssetReferences({ ...open({}), runtimeExtensions: [extension] });
  // The order counts here. "img/unused.png" is absent because the interaction view has no binding,
  // whereas the modal view's settings count without one.
  expect(references).toEqual(['img/map.png', 'img/face.png', 'assets/ext/logo.png']);
});

test('a build keeps what players can reach, every chapter, and the assets that are mentioned', () => {
  // The way through the work is a1 to a2, then by a global connection to b2. Nothing leads to x,
  // so x goes, and with it "lost" and b3, which only x leads to.
  const snapshot = open({
    main: { globalConnections: [buildConnection('a2', 'a2-end', 'b2'), buildConnection('x', 'x-end', 'b3')] },
    chapters: [
      buildChapter({
        scenes: ['a1', 'a2', 'x'].map((id) => buildScene(id, { summary: id === 'a1' ? '见 img-note' : 'img-note' })),
        interactions: [buildInteraction('lost')],
        connections: [
          buildConnection('a1', 'a1-end', 'a2'),
          buildConnection('x', 'x-end', 'a1'),
          buildConnection('x', 'x-end', 'lost'),
        ],
      }),
      buildChapter({ scenes: ['b1', 'b2', 'b3'].map((id) => buildScene(id)) }),
      buildChapter({ interactions: [buildInteraction('c1')], coverImageAssetId: 'img-cover' }),
    ],
    resources: {
      images: folder(
        'images',
        [{ id: 'img-cover', name: 'c', url: 'u' }],
        [
          folder('kept', [{ id: 'img-note', name: 'n', url: 'u' }]),
          folder('dropped', [{ id: 'unused', name: 'n', url: 'u' }]),
        ],
      ),
      videos: folder('videos'),
      audios: folder('audios'),
    },
  });
  const pruned = retainReachableGraph(snapshot);
  // The first chapter keeps a1, a2 and the connection between them. The second keeps b1 as its
  // entry and b2 as a target. The third has no scene to enter by, so it loses c1 but stays in the
  // list.
  expect(
    pruned.chapters.map(({ scenes, interactions, connections }) =>
      [scenes, interactions, connections].map((list) => list.length),
    ),
  ).toEqual([
    [2, 0, 1],
    [2, 0, 0],
    [0, 0, 0],
  ]);
  expect(pruned.main.globalConnections).toHaveLength(1);
  expect(pruned.chapters[2]!.coverImageAssetId).toBe('');
  // toMatchObject compares array lengths, so this also proves that the folder "dropped" is gone.
  // "img-note" survives through a2, whose summary is exactly that id; a1 only has it inside a
  // longer text.
  expect(pruned.resources!.images).toMatchObject({ assets: [], children: [{ id: 'kept' }] });
});

test('videos are drawn out where an interaction waits over their last frame', () => {
  // The scene leads to the interaction from a handle at the given time, and the interaction leads
  // back on its timeout. The other two arguments override the handle and the interaction.
  const padsFor = (timestamp: number, handle = {}, interaction = {}) => {
    const handles = [{ id: 'end', timestamp, label: '', ...handle }];
    const scene = buildScene('s1', { videoAssetId: 'a.mp4', handles });
    const connections = [buildConnection('s1', 'end', 'n1'), buildConnection('n1', 'timeout', 's1')];
    const interactions = [buildInteraction('n1', interaction)];
    return collectVideoTailPads(open({ chapters: [buildChapter({ scenes: [scene], interactions, connections })] }));
  };
  expect(padsFor(9.7)).toEqual({ 'a.mp4': 0.4 });
  // Each case differs from the padded one in a single condition: an earlier handle, a handle that
  // loops, no timeout, or an interaction with a video of its own.
  const unpadded = [
    padsFor(9.6),
    padsFor(9.7, { loopDuration: 2 }),
    padsFor(9.7, {}, { timeoutSeconds: 0 }),
    padsFor(9.7, {}, { videoAssetId: 'wait.mp4' }),
  ];
  expect(unpadded).toEqual([{}, {}, {}, {}]);
});

test('pictures that stickers or the theme lay out by their pixels keep their size', () => {
  // "photo.jpg" is the counterexample: it lies beside a border but is neither sliced nor repeated,
  // so only "frame.png" of that pair is expected.
  const looks = [
    { imageFit: 'nine_slice', backgroundAssetId: 'panel.png' },
    { backgroundFit: 'repeat', backgroundAssetId: 'tile.png' },
    { borderAssetId: 'frame.png', backgroundAssetId: 'photo.jpg' },
  ];
  const stage = { entities: looks.map((visual, index) => ({ id: `e${index}`, visual })) };
  const work = open({ chapters: [buildChapter({ interactions: [buildInteraction('n1', { stage })] })] });
  const theme = { optionBgFit: 'repeat', optionBackgroundImage: 'wood.png', optionBorderImage: 'gold.png' } as const;
  // Changes the theme inside the work in place, so it has to happen before the pictures are
  // collected.
  Object.assign(resolveActiveTheme(work.main.themes)!.layout, theme);
  expect(collectFullSizePictures(work)).toEqual(['wood.png', 'gold.png', 'panel.png', 'tile.png', 'frame.png']);
});

test('the loading screen ships with its media and variables', () => {
  const payload = open({
    meta: { gameCoverAssetId: 'id-cover' },
    variables: { importantInfo: [variable('logo', 'id-logo'), variable('season', '冬天')], props: [] },
  });
  const { stage } = payload.main.loadingScreen!;
  // Copies the first entity to get a complete one, then replaces its id and visual so that it
  // shows the variable "logo".
  stage.entities.push({ ...stage.entities[0]!, ...(picture('logo', 'logo') as object) });
  const assets = ['cover', 'logo'].map((name) => ({
    relativePath: `${name}.png`,
    resourceId: `id-${name}`,
    fileName: `${name}.png`,
    size: 1,
  }));
  const { globalVariables, resources } = buildLoadingBootstrap(payload, assets);
  // A variable that holds a resource id gets the path of that asset. "冬天" matches no asset and
  // stays as it is.
  expect(globalVariables).toMatchObject({
    logo: 'assets/logo.png',
    season: '冬天',
    __boot_cover_url: 'assets/cover.png',
  });
  // Only the cover is listed in the pool; the logo reaches the loading screen through its
  // variable.
  expect(resources.images.assets).toMatchObject([{ id: 'id-cover', url: 'assets/cover.png' }]);
});
