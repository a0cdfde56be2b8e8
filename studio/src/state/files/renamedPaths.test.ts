import { expect, test } from 'vitest';
import { ingestPloqEntries, PloqRuntimeExtensionSchema, UniversalStageDataSchema } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { refactorAssetPathsInSnapshot, resolveRenamedPath } from './renamedPaths.ts';

const changes = [
  { oldRelPath: 'same', newRelPath: 'same' },
  { oldRelPath: '/img', newRelPath: 'art\\stills' },
  { oldRelPath: 'img/a.png', newRelPath: 'never.png' },
];

test.each([
  ['img', 'art/stills'],
  [' \\img\\a.png ', 'art/stills/a.png'],
  ['img2/a.png', null],
  ['a/img/a.png', null],
  ['same', null],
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
  expect(changedCount).toBe(5);
  expect(next.runtimeExtensions![0]!.bindings[0]!.config).toEqual({ icon: 'art/stills/icon.png' });
  expect(next.chapters[0]!.scenes[0]).toMatchObject({
    coverAssetId: 'art/stills/a.png',
    videoAssetId: 'game-asset://local/art/stills/v.mp4',
  });
  expect(next.main.themes[1]!.endingStage!.victory!.localVariables[0]!.defaultValue).toBe('art/stills/face.png');
  expect(next.resources!.images.assets[0]).toMatchObject({
    id: 'img/b.png',
    url: 'game-asset://local/art/stills/b.png',
  });
  expect(next.chapters[1]).toBe(work.chapters[1]);
  expect(refactorAssetPathsInSnapshot(next, changes).nextSnapshot).toBe(next);
});
