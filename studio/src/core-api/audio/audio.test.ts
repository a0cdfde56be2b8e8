/*
 * Calls the audio operations by id on a small story and checks both their answers and the changed
 * work. Each test sets music and then clears it by leaving out the path.
 */
import { expect, test } from 'vitest';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';

/**
 * 'far' sits in a second chapter, out of reach of calls that act on the first.
 */
const setUp = () =>
  openTestStudio(
    story({ scenes: [scene('a'), scene('b')], interactions: [choice('ask', ['yes'])] }, { scenes: [scene('far')] }),
  );

test('nodes of one chapter with the same music make a zone, and leave it again', async () => {
  const { call, refusal, work } = setUp();
  // Holds a duplicate and an id of the other chapter; two nodes remain.
  const nodeIds = ['ask', 'a', 'a', 'far'];
  expect(await call('audio.batchSetZoneMusic', { nodeIds, audioAssetPath: ' audio/rain.mp3 ' })).toMatchObject({
    updatedCount: 2,
    warnings: [expect.stringContaining('far')],
  });
  expect(await call('audio.getZoneMusicOverview')).toMatchObject({
    zones: [{ audioAssetId: 'audio/rain.mp3', nodeIds: ['a', 'ask'] }],
    unconfiguredNodeIds: ['b'],
  });
  // If the misnamed field were let through, the path would default to empty and the call would
  // clear the music.
  expect(await refusal('audio.batchSetZoneMusic', { nodeIds, audioAssetId: 'audio/b.mp3' })).toContain('audioAssetId');
  await call('audio.batchSetZoneMusic', { nodeIds });
  // Clearing must remove the key itself, not leave an empty setting behind.
  expect(JSON.stringify(work().chapters)).not.toContain('zoneMusic');
});

test('an interaction with music of its own leaves that of the theme, until it is cleared', async () => {
  const { call, refusal, work } = setUp();
  const node = () => work().chapters[0]!.interactions[0];
  await call('audio.setNodeBgm', { nodeId: 'ask', audioAssetPath: 'a.mp3', volume: 40 });
  expect(node()).toMatchObject({ inheritThemeBgm: false, bgm: { audioAssetId: 'a.mp3', volume: 40 } });
  await call('audio.setNodeBgm', { nodeId: 'ask' });
  expect(node()).toMatchObject({ inheritThemeBgm: true, bgm: { audioAssetId: '', volume: 100 } });
  expect(await refusal('audio.setNodeBgm', { nodeId: 'ask', audioAssetPath: '../a.mp3' })).toContain('INVALID_PATH');
});
