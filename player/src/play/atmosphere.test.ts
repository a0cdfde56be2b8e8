/*
 * Checks which music a question plays when its theme, its zone and the question itself compete.
 * Each row builds a one-question work and passes it through ingestion before asking `musicOf`.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildInteraction, buildWork } from '#schema/testing/work-builder.ts';
import { StoryGraph } from '../story/graph.ts';
import { musicOf } from './atmosphere.ts';

test.each([
  [{}, 'theme.mp3'],
  [{ zoneMusic: { audioAssetId: 'zone.mp3' } }, undefined],
  [{ zoneMusic: { audioAssetId: 'zone.mp3' }, inheritThemeBgm: false, bgm: { audioAssetId: 'own.mp3' } }, 'own.mp3'],
])('beside the music of its zone a question plays its own, but not the theme’s: %j', (parts, played) => {
  const chapters = [buildChapter({ interactions: [buildInteraction('ask', parts)] })];
  const snapshot = ingestPloqEntries(buildWork({ chapters }));
  // Every theme gets the same file, so the result doesn't depend on which one is active.
  const themes = snapshot.main.themes.map((theme) => ({ ...theme, bgm: { ...theme.bgm, audioAssetId: 'theme.mp3' } }));
  expect(musicOf(new StoryGraph(snapshot).find('ask')!, themes)?.audioAssetId).toBe(played);
});
