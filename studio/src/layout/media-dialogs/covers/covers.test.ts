/*
 * Tests cover extraction against a small in-memory work and a stubbed desktop bridge, so no real
 * video is read. The runs check which videos are read, what is written and what a cancellation
 * leaves behind. A last table fixes how a cover's file name follows from the video's path.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { getCoverPathForVideo } from '#studio/state/images/filmCovers.ts';
import { executeAutoExtractCovers } from './extractCovers.ts';

const OPTIONS = { chapterId: null, skipExistingCover: true, syncFirstSceneToChapterCover: true };

function workWith(scenes: { videoAssetId: string; coverAssetId?: string }[]) {
  const chapter = buildChapter({ scenes: scenes.map((scene, index) => buildScene(`s${index}`, scene)) });
  const work = {
    projectRoot: '/rain',
    current: ingestPloqEntries(buildWork({ chapters: [chapter] })),
    // Applies the change at once and keeps the result in work.current, which the tests read
    // afterwards.
    edit: (change) => Boolean((work.current = change(work.current)!)),
    upToDate: (state) => state,
  } satisfies OpenWork as OpenWork & { current: NonNullable<OpenWork['current']> };
  // Fails only for 'broken.mp4', and otherwise names the cover after the video.
  const extractVideoFrame = vi.fn<(root: string, video: string) => Promise<object>>(async (_, video) => ({
    success: video !== 'broken.mp4',
    outputPath: `${video}.webp`,
  }));
  vi.stubGlobal('vantoroDesktop', { project: { extractVideoFrame } });
  return { work, extractVideoFrame };
}
afterEach(() => vi.unstubAllGlobals());

test('each film is read once, a broken one costs only itself, and edits made meanwhile stay', async () => {
  const { work, extractVideoFrame } = workWith([
    { videoAssetId: 'broken.mp4' },
    { videoAssetId: 'a.mp4' },
    { videoAssetId: ' a.mp4 ' },
    { videoAssetId: 'b.mp4', coverAssetId: 'own.png' },
    // Made earlier, and painted over since.
    { videoAssetId: 'c.mp4', coverAssetId: getCoverPathForVideo('c.mp4') },
    { videoAssetId: 'c.mp4' },
  ]);
  // Passed as the progress callback, so the title changes while the run is under way.
  const retitle = () => work.edit((latest) => ({ ...latest, chapters: [{ ...latest.chapters[0]!, title: '新' }] }));
  const result = await executeAutoExtractCovers(work, OPTIONS, retitle, new AbortController().signal);
  // The pending videos are broken, a and c. The cover of c is in use already and is kept, so only
  // broken and a are read. Covers a and c then fill the second, third and last scenes.
  expect(result).toEqual({
    success: true,
    processedVideosCount: 2,
    updatedScenesCount: 3,
    failedVideos: ['broken.mp4'],
  });
  expect(extractVideoFrame).toHaveBeenCalledTimes(2);
  const [chapter] = work.current.chapters;
  expect(chapter).toMatchObject({ title: '新', coverImageAssetId: 'a.mp4.webp' });
  expect(chapter!.scenes.map(({ coverAssetId }) => coverAssetId || '')).toEqual([
    '',
    'a.mp4.webp',
    'a.mp4.webp',
    'own.png',
    getCoverPathForVideo('c.mp4'),
    getCoverPathForVideo('c.mp4'),
  ]);
});

test('a cancelled run changes nothing', async () => {
  const { work } = workWith([{ videoAssetId: 'a.mp4' }, { videoAssetId: 'b.mp4' }]);
  const before = work.current;
  const run = new AbortController();
  // Aborts as the second video is announced, when the first cover already exists, to show that
  // nothing is written before the end.
  const cancelSecond = ({ current }: { current: number }) => current === 2 && run.abort();
  await expect(executeAutoExtractCovers(work, OPTIONS, cancelSecond, run.signal)).rejects.toThrow('abort');
  expect(work.current).toBe(before);
});

// Both kinds of slash split the path, a space becomes an underscore, and a path without a file
// name falls back to 'video'.
test.each([
  ['assets\\videos\\sea.mp4', 'sea_7z5f'],
  ['videos/第一章 开场.mp4', '第一章_开场_1s4e'],
  ['x/', 'video_2wn'],
])('the cover of %s is named %s', (video, name) => {
  expect(getCoverPathForVideo(video)).toBe(`assets/images/covers/cover_${name}.webp`);
});
