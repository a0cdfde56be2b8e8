import { expect, test } from 'vitest';
import { createEmptyPloqResources, createMinimalPloqSnapshot, type PloqAssetEntry, type PloqSnapshot } from '#schema';
import { withMeta, withResources } from './metaEdits.ts';
import { bundleFileName, precheckExport } from './publishing.ts';

const asset = (id: string): PloqAssetEntry => ({ id, name: id, url: `https://media.example/${id}` });

function workWithVideos(...videoAssetIds: string[]): PloqSnapshot {
  const work = createMinimalPloqSnapshot();
  const [chapter] = work.chapters;
  const [scene] = chapter!.scenes;
  const chapters = videoAssetIds.map((videoAssetId) => ({ ...chapter!, scenes: [{ ...scene!, videoAssetId }] }));
  return { ...work, chapters };
}

test('turning the work turns its loading screen with its frame; any other change leaves it alone', () => {
  const work = createMinimalPloqSnapshot();
  const { main } = withMeta(work, { ...work.main.meta, screenOrientation: 'landscape' });
  expect(main.meta.screenOrientation).toBe('landscape');
  expect(main.loadingScreen?.stage).toMatchObject({ orientation: 'landscape', baseWidth: 1920, baseHeight: 1080 });
  const renamed = withMeta(work, { ...work.main.meta, title: '雨夜' });
  expect(renamed.main.loadingScreen).toBe(work.main.loadingScreen);
});

test('removing assets clears the references to them, and none to files of the project', () => {
  const empty = createEmptyPloqResources();
  const folder = { id: 'f', name: '雨', children: [], assets: [asset('rain')] };
  const old = {
    ...empty,
    images: { ...empty.images, assets: [asset('poster')] },
    videos: { ...empty.videos, children: [folder], assets: [asset('harbour')] },
  };
  const work = { ...workWithVideos('rain', 'harbour', 'assets/videos/storm.mp4'), resources: old };
  work.main.meta.gameCoverAssetId = 'assets/images/cover.png';
  work.main.meta.gameVideoAssetId = 'rain';
  const next = withResources(work, { ...old, videos: { ...old.videos, children: [] } });
  expect(next.chapters.map(({ scenes }) => scenes[0]?.videoAssetId)).toEqual([
    '',
    'harbour',
    'assets/videos/storm.mp4',
  ]);
  expect(next.chapters.slice(1)).toEqual([work.chapters[1], work.chapters[2]]);
  expect(next.chapters[1]).toBe(work.chapters[1]);
  expect(next.main.meta).toMatchObject({ gameCoverAssetId: 'assets/images/cover.png', gameVideoAssetId: '' });
  expect(withResources(work, { ...old, audios: empty.audios }).main).toBe(work.main);
});

test('a bundle is named after its work', () => {
  const date = new Date(2025, 2, 5, 9, 7, 3);
  const names = [{ title: '雨夜 / 第一版', bundleId: 'w-1' }, { bundleId: 'w-1' }, { title: '  ' }].map((meta) =>
    bundleFileName(meta, date),
  );
  expect(names).toEqual([
    '雨夜---第一版_20250305-090703.ploq',
    'w-1_20250305-090703.ploq',
    'untitled_20250305-090703.ploq',
  ]);
});

test('the precheck names what a platform lacks', () => {
  const work = createMinimalPloqSnapshot();
  expect(precheckExport(work)).toMatchObject({ warnings: [], hasBlocking: false });
  expect(precheckExport(work, ['tv'])).toMatchObject({
    hasBlocking: true,
    warnings: [{ level: 'error', message: 'tv不支持视频播放、选项交互、回溯导航，该端无法播放此作品。' }],
  });
});
