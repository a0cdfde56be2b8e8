/*
 * Checks in a browser that replacing an earlier conversion by a longer one also lengthens the
 * scene that plays it. It opens a work whose only scene uses the first film, then draws and clicks
 * `RelinkButton` with `replacesEarlier`. At the end the scene has to name the new film and have
 * grown from 2 to 4.
 */
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { page } from 'vitest/browser';
import { createEmptyPloqResources } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { TEST_VIDEO } from '#studio/state/media/testVideo.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { RelinkButton } from './RelinkButton.tsx';

test('a scene that takes the conversion of a longer cut becomes as long', async () => {
  const resources = createEmptyPloqResources();
  // The second film is the first with one character of its data changed, and has to be read as the
  // longer cut.
  const films = { 'dawn.optimized.webm': TEST_VIDEO, 'dawn.optimized-2.webm': TEST_VIDEO.replace('iECf', 'iECv') };
  for (const [id, url] of Object.entries(films))
    resources.videos.assets.push({ id, name: id, ossKey: '', url, createdAt: 0 });
  const dawn = scene('dawn', [2], { videoAssetId: 'dawn.optimized.webm', totalDuration: 2 });
  openTestWork({ ...story({ scenes: [dawn] }), resources }, '/work');
  // `replacesEarlier` passes over `sourcePath`, so the earlier and the target path are what
  // counts. Both are absolute, and the button has to cut `/work/` off to arrive at the names used
  // in the work.
  const result = {
    sourcePath: 'dawn.webm',
    targetPath: '/work/dawn.optimized-2.webm',
    earlierPaths: ['/work/dawn.optimized.webm'],
    originalSize: 1,
    optimizedSize: 1,
    savedPercent: 0,
    durationMs: 0,
    usedEncoder: '',
    hitCache: false,
    keptPaths: [],
  };
  await render(<RelinkButton projectRoot="/work" results={[result]} replacesEarlier />);
  await page.getByRole('button', { name: '替换作品中先前的转码' }).click();
  // Polls because the films are measured asynchronously after the click.
  await expect
    .poll(() => openDocument.current!.chapters[0]!.scenes[0])
    .toMatchObject({ videoAssetId: 'dawn.optimized-2.webm', totalDuration: 4, handles: [{ timestamp: 4 }] });
});
