/*
 * Tests how references follow renamed paths, first for single values and then in whole works. The
 * works are built, passed through `ingestPloqEntries` and handed to the functions under test.
 * Besides the new paths, the tests check object identity: what has no changed reference must come
 * back as the same object, down to a single chapter.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries, nameFinder, PloqRuntimeExtensionSchema, UniversalStageDataSchema } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { refactorAssetPathsInSnapshot, resolveRenamedPath, spellAsOnDisk } from './renamedPaths.ts';

/**
 * The entries cover special cases of the lookup. `same` leads to itself and is skipped; `/img` and
 * `art\stills` need normalizing. `img/a.png` is never used, because the folder `img` around it is
 * found first. `b.mov` and `B.MOV` differ only in case, so the exact match must win over the one
 * by key. `films` had a namesake and may be matched only in its exact spelling.
 */
const changes = [
  { oldRelPath: 'same', newRelPath: 'same' },
  { oldRelPath: '/img', newRelPath: 'art\\stills' },
  { oldRelPath: 'img/a.png', newRelPath: 'never.png' },
  { oldRelPath: 'tempête', newRelPath: 'storm' },
  { oldRelPath: 'b.mov', newRelPath: 'one.mp4' },
  { oldRelPath: 'B.MOV', newRelPath: 'two.mp4' },
  { oldRelPath: 'films', newRelPath: 'clips', hadNamesake: true },
];

// For `Img/é/B.png` the exact lookup fails and the one by key finds `/img`. That change is one
// folder deep, so one part is replaced and `é/B.png` keeps its own spelling.
test.each([
  ['img', 'art/stills'],
  [' \\img\\a.png ', 'art/stills/a.png'],
  ['img2/a.png', null],
  ['a/img/a.png', null],
  ['same', null],
  ['Img/é/B.png', 'art/stills/é/B.png'],
  ['Tempête/a.mp4'.normalize('NFD'), 'storm/a.mp4'],
  ['FILMS/a.mp4', null],
  ['films/a.mp4', 'clips/a.mp4'],
  ['B.MOV', 'two.mp4'],
  [7, null],
])('%s becomes %s', (value, expected) => expect(resolveRenamedPath(value, changes)).toBe(expected));

test("scenes, themes' ending stages, settings of extensions and the pool follow a renamed folder; the rest stays the same object", () => {
  const folder = (id: string, assets: object[] = []) => ({ id, name: id, assets, children: [] });
  const work = ingestPloqEntries(
    buildWork({
      chapters: [
        buildChapter({
          scenes: [buildScene('s1', { coverAssetId: 'img/a.png', videoAssetId: 'game-asset://local/img/v.mp4' })],
        }),
        buildChapter({ scenes: [buildScene('s2', { coverAssetId: 'img2/a.png' })] }),
      ],
      resources: {
        images: folder('images', [{ id: 'img/b.png', name: 'b', url: 'game-asset://local/img/b.png' }]),
        videos: folder('videos'),
        audios: folder('audios'),
      },
    }),
  );
  work.main.themes[1]!.endingStage = {
    victory: UniversalStageDataSchema.parse({
      localVariables: [{ name: 'face', defaultValue: 'img/face.png' }],
      entities: [{ id: 'a', visual: { backgroundSourceType: 'variable', backgroundVariableName: 'local:face' } }],
    }),
  };
  const extension = PloqRuntimeExtensionSchema.parse({
    id: 'ext.a.b',
    version: '1.0.0',
    code: 'export {};',
    digest: '0'.repeat(64),
    viewConfigSchemas: { hud: { icon: { type: 'asset', label: '图标' } } },
    views: [{ id: 'hud', slot: 'overlay' }],
    bindings: [{ id: 'hud', viewId: 'hud', enabled: true, config: { icon: 'img/icon.png' } }],
    source: { channel: 'installed', entry: 'main.ts', files: {}, digest: '0'.repeat(64) },
  });
  work.runtimeExtensions = [extension];

  const { nextSnapshot: next, changedCount } = refactorAssetPathsInSnapshot(work, changes);
  // One each for the cover, the video, the default value in the ending stage, the extension's icon
  // and the pool's url. `img2/a.png` doesn't count, as it only begins with the same letters.
  expect(changedCount).toBe(5);
  expect(next.runtimeExtensions![0]!.bindings[0]!.config).toEqual({ icon: 'art/stills/icon.png' });
  expect(next.chapters[0]!.scenes[0]).toMatchObject({
    coverAssetId: 'art/stills/a.png',
    videoAssetId: 'game-asset://local/art/stills/v.mp4',
  });
  expect(next.main.themes[1]!.endingStage!.victory!.localVariables[0]!.defaultValue).toBe('art/stills/face.png');
  // The id stays although it looks like the old path, because references by id are resolved
  // through the pool.
  expect(next.resources!.images.assets[0]).toMatchObject({
    id: 'img/b.png',
    url: 'game-asset://local/art/stills/b.png',
  });
  expect(next.chapters[1]).toBe(work.chapters[1]);
  expect(refactorAssetPathsInSnapshot(next, changes).nextSnapshot).toBe(next);
});

test('the work takes over the spelling of the disk where only one file can be meant, and leaves ids of its pool alone', () => {
  const covers = ['films/rain.png', 'été.png', 'a.png', 'B.png', 'HERO.png', 'gone.png', 'game-asset://local/sea.png'];
  const images = { id: 'i', name: 'i', children: [], assets: [{ id: 'HERO.png', name: '', url: 'https://cdn/hero' }] };
  const empty = { id: 'e', name: 'e', assets: [], children: [] };
  const work = ingestPloqEntries(
    buildWork({
      chapters: [
        buildChapter({ scenes: covers.map((coverAssetId, index) => buildScene(`s${index}`, { coverAssetId })) }),
      ],
      resources: { images, videos: empty, audios: empty },
    }),
  );
  // In the order of the covers: another case of the folder, another Unicode form, an exact match
  // that wins over `A.png`, and another case of the suffix. `hero.png` must not replace
  // `HERO.png`, which is the id of a pool entry. `gone.png` has no file here.
  const onDisk = ['Films/rain.png', 'été.png'.normalize('NFD'), 'a.png', 'A.png', 'b.PNG', 'hero.png', 'Sea.png'];
  const spelled = spellAsOnDisk(work, nameFinder(onDisk));
  expect(spelled.chapters[0]!.scenes.map(({ coverAssetId }) => coverAssetId)).toEqual([
    ...onDisk.slice(0, 3),
    'b.PNG',
    'HERO.png',
    'gone.png',
    'game-asset://local/Sea.png',
  ]);
  expect(spellAsOnDisk(spelled, nameFinder(onDisk))).toBe(spelled);
  // On Linux both may lie there, and neither is the one that was written.
  expect(spellAsOnDisk(spelled, nameFinder(['FILMS/rain.png', 'films/rain.png']))).toBe(spelled);
});
