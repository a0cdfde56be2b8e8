/*
 * Runs scenes through a change of their video's file and checks their lengths and exit times
 * afterwards. An open document with a real edit history is used, because the corrections must also
 * hold when the user undoes something. The video's url is swapped in the resources, then the
 * scenes are told to follow it.
 */
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { page } from 'vitest/browser';
import { createEmptyPloqResources } from '#schema';
import { Notices } from '#studio/components/notice.tsx';
import { OpenDocument } from '../document/OpenDocument.ts';
import { EditHistoryManager } from '../history/EditHistoryManager.ts';
import { TEST_VIDEO } from '../media/testVideo.ts';
import { followNewCut } from './newCuts.ts';
import { updateNodeDataInSnapshot } from './nodes.ts';
import { scene, story } from './testStory.ts';

test('scenes follow a new cut by themselves, unless an exit would be lost or they may be shorter on purpose', async () => {
  const history = new EditHistoryManager();
  const opened = new OpenDocument(history);
  const film = { videoAssetId: 'cut.webm' };
  // The first two scenes share the film, whose new cut lasts 2 seconds. "short" can simply grow
  // from 1 to 2, but "event" has an exit at 4 that the new cut would no longer reach. "other" uses
  // a different video and must stay as it is.
  const scenes = [
    scene('short', [1], { ...film, totalDuration: 1 }),
    scene('event', [4, 6], { ...film, totalDuration: 6 }),
    scene('other', [9], { totalDuration: 9 }),
  ];
  const resources = createEmptyPloqResources();
  resources.videos.assets.push({ id: 'cut.webm', name: 'cut', ossKey: '', url: 'data:,', createdAt: 0 });
  opened.open({ ...story({ scenes }), resources }, null);
  const times = () =>
    opened.current!.chapters[0]!.scenes.map(({ totalDuration, handles }) => [
      totalDuration,
      ...handles.map(({ timestamp }) => timestamp),
    ]);
  await render(<Notices />);
  const [event, other] = times().slice(1);

  await followNewCut(opened.work, 'cut.webm', 1);
  // The clone keeps the resources already in the opened work from being changed in place.
  const rendered = structuredClone(resources);
  rendered.videos.assets[0]!.url = TEST_VIDEO;
  opened.work.edit((work) => ({ ...work, resources: rendered }));
  opened.work.edit((work) => ({ ...work, markdown: 'typed' }));
  await followNewCut(opened.work, 'cut.webm');
  history.undo();
  // Undo takes back the typed text but not the new length of "short". "event" still has its old
  // times and waits for the button.
  expect([opened.current!.markdown, times()]).toEqual(['', [[2, 2], event, other]]);

  await page.getByRole('button', { name: '对齐视频 2s' }).click();
  expect(times()).toEqual([[2, 2], [2, 2, 2], other]);

  // Some kinds of videos can be read while they are still being rendered.
  const longer = structuredClone(rendered);
  // This variant of the test video is read as 4 seconds long, so "short" has to follow a second
  // time, from 2 to 4.
  longer.videos.assets[0]!.url = TEST_VIDEO.replace('iECf', 'iECv');
  opened.work.edit((work) => ({ ...work, resources: longer }));
  await followNewCut(opened.work, 'cut.webm');
  expect(times()[0]).toEqual([4, 4]);
});

test('a scene that undo gives its former video back has the length of the new cut', async () => {
  const history = new EditHistoryManager();
  const opened = new OpenDocument(history);
  const resources = createEmptyPloqResources();
  resources.videos.assets.push({ id: 'former.webm', name: '', ossKey: '', url: TEST_VIDEO, createdAt: 0 });
  const scenes = [scene('film', [1], { videoAssetId: 'former.webm', totalDuration: 1 })];
  opened.open({ ...story({ scenes }), resources }, null);
  opened.work.edit((work) => updateNodeDataInSnapshot(work, 'film', { videoAssetId: 'half.mp4' }).nextSnapshot);

  // No scene uses the former video at this moment; only the state that undo returns to does. Its
  // scene must come back with 2 seconds instead of the 1 it was opened with.
  await followNewCut(opened.work, 'former.webm', 1);
  history.undo();
  expect(opened.current!.chapters[0]!.scenes[0]).toMatchObject({ videoAssetId: 'former.webm', totalDuration: 2 });
});
