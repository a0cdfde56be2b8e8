/*
 * Runs the media operations against a studio whose project files are given as a plain object, with
 * the desktop bridge and fetch replaced by stubs. The first test sets a story, its resource pool
 * and records outside the story against one set of files, and checks what is listed, referenced
 * and orphaned. The others send a video's frames to a fake backend, built by withBackend, and look
 * at the form that was sent, at failing answers and at cancellation.
 */
import { expect, test, vi } from 'vitest';
import { createEmptyPloqResources } from '#schema';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';
import { analyzeProjectVideo } from './videoAnalysis.ts';

test('only what nothing names is an orphan', async () => {
  const beside: Record<string, unknown> = {
    'packaging.json': { desktop: { appIconAssetId: 'icon.png' }, splash: { customAssetId: 'splash.png' } },
    'recycle-bin.json': [{ scenes: [{ videoAssetId: 'deleted.mp4' }] }],
  };
  // Answers by the last segment of the path, whatever folder the caller looks in; a file without
  // an entry reads as the JSON text null.
  const readTextFileIfExists = async (path: string) => JSON.stringify(beside[path.split('/').at(-1)!] ?? null);
  vi.stubGlobal('vantoroDesktop', { apiRequest: true, project: { readTextFileIfExists } });
  // The cover is named by the pool id 'pooled', so cover.png counts as used only if that id is
  // followed to the entry's url.
  const snapshot = story({
    scenes: [scene('a', [10], { videoAssetId: 'video/a.mp4', coverAssetId: 'pooled' })],
    interactions: [choice('q', ['go'], { videoAssetId: 'été.mp4', bgm: { audioAssetId: 'music.mp3' } })],
  });
  snapshot.resources = createEmptyPloqResources();
  snapshot.resources.images.assets.push({
    id: 'pooled',
    name: '封面',
    url: 'game-asset://local/cover.png',
    createdAt: 0,
  });
  // The first two differ from the story's spelling in case and in Unicode form, yet are the same
  // media. Nothing names build/dist/a.mp4, but it must not be reported either.
  const paths = [
    'Video/A.MP4',
    'été.mp4'.normalize('NFD'),
    'music.mp3',
    'cover.png',
    'build/dist/a.mp4',
    'notes.txt',
    'old.wav',
  ];
  const besides = ['icon.png', 'splash.png', 'deleted.mp4', 'preset.png'];
  const { call } = openTestStudio(snapshot, {
    ...Object.fromEntries([...paths, ...besides].map((path) => [path, 'x'])),
    '舞台交互预制件/光.stage-preset.json': JSON.stringify({ stage: { visual: { backgroundAssetId: 'preset.png' } } }),
  });

  expect(await call('assets.listMediaAssets', { kind: 'audio' })).toMatchObject([
    { path: 'music.mp3' },
    { path: 'old.wav' },
  ]);
  expect(await call('assets.findOrphanAssets')).toEqual([{ path: 'old.wav', ext: '.wav' }]);
  // Paths come back as the story spells them, and a pool reference stays an id.
  expect(await call('assets.findReferencedAssets')).toMatchObject([
    { path: 'video/a.mp4', usedBy: [{ nodeId: 'a', field: 'videoAssetId' }] },
    { path: 'pooled', usedBy: [{ nodeId: 'a' }] },
    { path: 'été.mp4', usedBy: [{ nodeId: 'q' }] },
    { path: 'music.mp3', usedBy: [{ nodeId: 'q', field: 'audioAssetId' }] },
  ]);
});

function withBackend(answer: () => Promise<Response>) {
  const sampleVisionFrames = async (_root: string, _path: string, times: number[]) => ({
    frames: times.map((timeSec) => ({ timeSec, bytes: 3, dataUrl: 'data:image/jpeg;base64,/9j/' })),
    failures: [],
  });
  const fetch = vi.fn<typeof globalThis.fetch>(answer);
  vi.stubGlobal('vantoroDesktop', { project: { sampleVisionFrames } });
  vi.stubGlobal('fetch', fetch);
  return { fetch, ...openTestStudio(story({})) };
}

const LOOK = { path: 'a.MOV', timestamps: [3, 3.001, 0] };

test('each moment of a video is sent once', async () => {
  const { call, fetch } = withBackend(async () => Response.json({ text: ' 海边 ', usage: { totalTokens: 7 } }));
  expect(await call('assets.analyzeVideo', LOOK)).toMatchObject({
    text: '海边',
    usage: { totalTokens: 7, cachedTokens: 0 },
  });
  // The second argument of the first fetch call is its options object, whose body is the form.
  const form = fetch.mock.calls[0]![1]!.body as FormData;
  expect([form.get('quality'), form.get('frameTimes')]).toEqual(['sd', '[0,3]']);
  expect(form.getAll('frames')).toMatchObject([{ name: 'frame_0_0.jpg' }, { name: 'frame_1_3.jpg' }]);
});

test.each([
  [200, '{"success":true,"text":" "}', 'VISION_EMPTY'],
  [200, '<html>', 'VISION_UPSTREAM_ERROR'],
  [402, '{"code":"INSUFFICIENT_CREDITS","message":"积分不足"}', 'INSUFFICIENT_CREDITS 积分不足'],
])('the answer %i %s fails', async (status, body, expected) => {
  const { refusal } = withBackend(async () => new Response(body, { status }));
  // toMatch with a string looks for a substring, so code and message may stand inside a longer
  // text.
  expect(await refusal('assets.analyzeVideo', LOOK)).toMatch(expected);
});

test('a cancelled analysis does not wait for the backend', async () => {
  const stop = new AbortController();
  const { context, fetch } = withBackend(() => new Promise(() => undefined));
  const analysis = analyzeProjectVideo(LOOK, { ...context, signal: stop.signal });
  // Aborting before the request is out would already fail at the check in front of fetch, and the
  // waiting itself would go untested.
  await expect.poll(() => fetch).toHaveBeenCalled();
  stop.abort();
  await expect(analysis).rejects.toMatchObject({ name: 'AbortError' });
});
