/*
 * Checks which address is shown as the thumbnail of an asset, and how long answers are shared and
 * remembered. The main process is a mock, `make`, whose calls show when work was really requested
 * and when an earlier answer was used. Memory and settings outlive a test, so they are reset after
 * each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { registerProjectResolver, unregisterProjectResolver } from '../files/assetResolvers.ts';
import {
  cancelProjectThumbnails,
  clearProjectThumbnailMemory,
  getMediaFacts,
  getThumbnailUrl,
  setThumbnailPerfConfig,
} from './thumbnails.ts';

const local = (path: string) => `vantoro-local://local${path}`;
const make = vi.fn<(root: string, asset: string, options: object) => Promise<object>>();

// Set again for each test, because the reset afterwards removes the implementation. Only
// `broken.mp4` fails.
beforeEach(() => {
  make.mockImplementation(async (_, asset) => ({
    success: asset !== 'broken.mp4',
    thumbnailRelativePath: `.HV/cache/thumbnails/${asset}.webp`,
    duration: 12,
    width: 1920,
    height: 1080,
  }));
  vi.stubGlobal('vantoroDesktop', {
    project: { getOrGenerateThumbnail: make, cancelThumbnails: async () => undefined },
  });
});
afterEach(() => {
  setThumbnailPerfConfig({ enabled: true });
  clearProjectThumbnailMemory();
  make.mockReset();
});

/**
 * The 180 is the width that the table's test asks for.
 */
const SCALE = 'x-oss-process=image/resize,w_180,limit_0/format,webp/quality,q_80';

// Project files go through the mock, and a failure falls back to the file's own address. Online
// addresses get the resize parameters only in the unsigned storage cases; the others come back
// unchanged.
test.each([
  ['a project file', 'a.mp4', local('/w/.HV/cache/thumbnails/a.mp4.webp')],
  ['a file of which none can be made', 'broken.mp4', local('/w/broken.mp4')],
  ['a thumbnail itself', '.HV/cache/thumbnails/a.webp', local('/w/.HV/cache/thumbnails/a.webp')],
  ['stored online', 'https://b.oss-cn.example/a.png', `https://b.oss-cn.example/a.png?${SCALE}`],
  ['stored online, with a query', 'https://b.oss-cn.example/a.png?v=1', `https://b.oss-cn.example/a.png?v=1&${SCALE}`],
  [
    'with a signed address',
    'https://b.oss-cn.example/a?x-oss-signature=1',
    'https://b.oss-cn.example/a?x-oss-signature=1',
  ],
  ['from anywhere else', 'https://example.com/a.png', 'https://example.com/a.png'],
  ['nothing', ' ', ''],
])('the thumbnail of %s', async (_, asset, expected) => {
  expect(await getThumbnailUrl('/w', asset, 180)).toBe(expected);
});

test('what a cloud draft has not downloaded yet is shown from where it lies', async () => {
  // The mock would report success for this file too, yet the resolver's address is expected. The
  // resolver is registered by project root, so it is removed again at the end.
  registerProjectResolver('/draft', (path) => `https://example.com/${path}?Signature=1`);
  expect(await getThumbnailUrl('/draft', 'a.mp4')).toBe('https://example.com/a.mp4?Signature=1');
  unregisterProjectResolver('/draft');
});

test('requests of one moment share the work, and the facts stay until the project is left', async () => {
  const [first, second] = [getThumbnailUrl('/w', 'a.mp4'), getThumbnailUrl('/w', 'a.mp4')];
  // Another width is separate work, so `make` runs twice for three requests. Without a width, 360
  // is asked for.
  await getThumbnailUrl('/w', 'a.mp4', 90);
  expect(await first).toBe(await second);
  expect(make.mock.calls).toEqual([
    ['/w', 'a.mp4', { width: 360, quality: 80 }],
    ['/w', 'a.mp4', { width: 90, quality: 80 }],
  ]);

  await getThumbnailUrl('/w2', 'a.mp4');
  // Forgets `/w` only. The facts of `/w2` then come from memory, while those of `/w` need a new
  // call, which is made even though thumbnails are disabled.
  clearProjectThumbnailMemory('/w');
  setThumbnailPerfConfig({ enabled: false });
  make.mockClear();
  for (const root of ['/w', '/w2'])
    expect(await getMediaFacts(root, 'a.mp4')).toMatchObject({ duration: 12, width: 1920 });
  expect(make.mock.calls.map(([root]) => root)).toEqual(['/w']);
});

test('after a cancellation a file is asked for again, and the late answer changes nothing', async () => {
  // Collects the resolvers, so that the test decides when each call is answered.
  const answers: ((made: object) => void)[] = [];
  make.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  const before = getThumbnailUrl('/w', 'a.mp4');
  cancelProjectThumbnails('/w');
  const after = getThumbnailUrl('/w', 'a.mp4');
  answers[0]!({ success: false });
  await before;
  // Asked after the cancelled call has ended but while the second still runs. If the late answer
  // had removed the newer entry, this would start a third call.
  const shared = getThumbnailUrl('/w', 'a.mp4');
  answers[1]!({ success: true, thumbnailRelativePath: 'new.webp' });
  expect([await after, await shared]).toEqual([local('/w/new.webp'), local('/w/new.webp')]);
  expect(make).toHaveBeenCalledTimes(2);
});
