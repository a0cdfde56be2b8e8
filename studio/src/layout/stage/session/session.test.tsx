import { expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { EMPTY_STAGE_MEDIA, type StageMedia } from '#core';
import { ingestPloqEntries, type PloqSnapshot } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import {
  registerProjectResolver,
  setActiveProjectRoot,
  unregisterProjectResolver,
} from '#studio/state/files/assetResolvers.ts';
import { versionOf } from '#studio/state/files/changeText.ts';
import { pathFollowers } from '#studio/state/files/pathFollowers.ts';
import { TEST_VIDEO } from '#studio/state/media/testVideo.ts';
import { setSaveStatus } from '#studio/state/saving/saveStatus.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { showStage } from '#studio/state/view/navigation.ts';
import { previewFile } from '#studio/state/view/preview.ts';
import { getView, setView } from '#studio/state/view/viewState.ts';
import { StageMonitorVideoLayer } from '../monitor/Background.tsx';
import { isSplitting, splitSceneAtPlayhead, splitTimeOf } from '../timeline/sceneSplit.ts';
import { isUntimed } from './background.ts';
import { saveUnwrittenPresets } from './presetWrites.ts';
import { getStageSession as session } from './session.ts';
import { StageTransportController } from './transport.ts';

function openWork(stage?: object) {
  const scene = (id: string, loopDuration: number) =>
    buildScene(id, { videoAssetId: `${id}.mp4`, handles: [{ id, label: '', timestamp: 2, loopDuration }] });
  const chapter = buildChapter({
    scenes: [scene('first', 3), scene('second', 0)],
    interactions: [buildInteraction('ask', { stage, timeoutSeconds: -1 }), buildInteraction('other')],
    connections: [buildConnection('first', 'first', 'ask'), buildConnection('second', 'second', 'ask')],
  });
  openTestWork(
    ingestPloqEntries(buildWork({ chapters: [chapter], meta: { screenOrientation: 'portrait' } })),
    '/story',
  );
  showStage({ targetType: 'interaction', targetId: 'ask' });
  return openDocument.current!;
}
const storedStage = () => openDocument.current!.chapters[0]!.interactions[0]!.stage!;

test('edits in one breath build on each other and show at once; a late one lands on the stage it was made for', () => {
  openWork();
  const { addEntity, duplicateEntity, updateEntity } = session();
  addEntity('image');
  const id = session().selectedEntityId!;
  duplicateEntity(id);
  duplicateEntity(id);
  expect(new Set(session().entities.map(({ transform }) => transform.x)).size).toBe(3);
  expect(session().updateEntity).toBe(updateEntity);

  showStage({ targetType: 'interaction', targetId: 'other' });
  updateEntity(id, { name: '迟到' });
  expect([storedStage().entities[0]!.name, session().entities]).toEqual(['迟到', []]);
});

test('the stage of a node closes when the node is deleted, and no other', async () => {
  openWork();
  const remove = (gone: string) =>
    openDocument.work.edit(({ chapters: [chapter], ...work }) => {
      const interactions = chapter!.interactions.filter(({ id }) => id !== gone);
      return { ...work, chapters: [{ ...chapter!, interactions }] };
    });
  remove('other');
  await expect.poll(() => session().context?.targetId).toBe('ask');
  remove('ask');
  await expect.poll(() => getView().stageContext).toBeNull();
});

test('the loading screen is drawn without the theme, as the player draws it', () => {
  openWork();
  expect(session().themeLayout).toBeDefined();
  showStage({ targetType: 'loading', targetId: 'loading' });
  expect(session().themeLayout).toBeUndefined();
});

test("looking changes nothing; the film's ratio goes in with the first edit, unless the film is only previewed", () => {
  const unseen = openWork();
  showStage({ targetType: 'loading', targetId: 'loading' });
  showStage({ targetType: 'ending', targetId: 'second' });
  showStage({ targetType: 'interaction', targetId: 'ask' });
  session().setMediaNaturalRatio(16 / 9);
  session().updateEntity('gone', { name: '' });
  expect(openDocument.current).toBe(unseen);

  session().setPreviewUpstreamKey('second::second');
  session().setMediaNaturalRatio(1);
  session().addEntity('button');
  expect([session().bgContext.mode, session().duration, storedStage().bgNaturalRatio]).toEqual([
    'scene_freeze_frame',
    10,
    0,
  ]);

  session().setPreviewUpstreamKey(null);
  session().setMediaNaturalRatio(16 / 9);
  session().updateEntity(session().entities[0]!.id, { name: '' });
  expect(storedStage()).toMatchObject({ bgNaturalRatio: 1.7778, devicePresetId: 'phone-9-16' });
  showStage({ targetType: 'loading', targetId: 'loading' });
  showStage({ targetType: 'interaction', targetId: 'ask' });
  expect([session().deviceW, session().deviceH]).toEqual([390, 844]);
  session().addEntity('image');
  expect(storedStage()).toMatchObject({ baseWidth: 390, baseHeight: 844 });
});

test('another device is held its own way until the author turns one, and the frame stays once there is a sticker', () => {
  openWork();
  const shown = () => [session().deviceW, session().deviceH, storedStage().baseWidth];
  session().setDevicePresetId('pc-hd');
  expect(shown()).toEqual([1280, 720, 1280]);
  session().addEntity('image');
  session().toggleOrientation();
  session().setDevicePresetId('pc-16-9');
  expect(shown()).toEqual([1080, 1920, 1280]);

  // A button that the theme lays out needs no frame, so the next sticker gets that of the device it is placed on.
  openWork();
  session().setMediaNaturalRatio(16 / 9);
  session().addEntity('button');
  session().setDevicePresetId('pc-16-9');
  session().setDevicePresetId('phone-9-16');
  session().addEntity('image');
  expect(shown()).toEqual([390, 844, 390]);
});

test('an ending page has a clock of its own, as long as its timings need', () => {
  openWork();
  showStage({ targetType: 'ending', targetId: 'second' });
  expect(session().duration).toBe(10);
  session().updateEntity(session().entities[0]!.id, { timeWindow: { from: 12, to: -1 } });
  expect([session().duration, isUntimed(session().bgContext)]).toEqual([20, false]);
});

test("the loop of the scene before stays inside that scene, and a focus request finds its sticker's moment", () => {
  const triggerBinding = { mode: 'output', outputId: 'out' };
  openWork({ outputs: [{ id: 'out', name: '' }], entities: [{ id: 'a', triggerBinding, timeWindow: { from: 1.5 } }] });
  showStage({ targetType: 'interaction', targetId: 'ask', focusOutputId: 'out' });
  expect(session().transportController.getTime()).toBe(1.5);
  session().updateUpstreamHandle({ timestamp: 9 });
  expect([session().duration, session().transportController.getTime()]).toEqual([1, 1]);
  session().updateUpstreamHandle({ loopDuration: 4.236 });
  expect(session().bgContext.upstreamScene).toMatchObject({ timestamp: 5.76, loopDuration: 4.24 });
});

test('a loop at the end of a scene stays there in every length, so that its film is always seen whole', () => {
  // That of a new work's opening scene has an id of its own.
  const handles = [
    { id: 'end', label: '', timestamp: 10 },
    { id: 'mid', label: '', timestamp: 8, loopDuration: 2 },
  ];
  const scene = buildScene('s', { videoAssetId: 's.mp4', handles });
  const chapter = buildChapter({
    scenes: [scene],
    interactions: [buildInteraction('ask')],
    connections: [buildConnection('s', 'end', 'ask')],
  });
  openTestWork(ingestPloqEntries(buildWork({ chapters: [chapter] })), '/story');
  showStage({ targetType: 'interaction', targetId: 'ask' });
  const timesWithLoop = (loopDuration: number) => {
    session().updateUpstreamHandle({ loopDuration });
    return session().bgContext.upstreamScene?.timestamp;
  };
  expect([3, 1, 20, 2, 0].map(timesWithLoop)).toEqual([7, 9, 0, 8, 10]);
  session().updateUpstreamHandle({ loopDuration: 3 });
  session().updateUpstreamHandle({ timestamp: 9.95, loopDuration: 0 });
  expect(session().bgContext.upstreamScene?.timestamp).toBe(9.95);
});

test('a preset is edited in its file, which keeps what else it holds and can be had back; one that is no object is refused', async () => {
  const files = new Map([
    ['/story/a.ending-preset.json', '{"name":"甲"}'],
    ['/story/b.stage-preset.json', '[]'],
  ]);
  const project = {
    readTextFileIfExists: async (path: string) => files.get(path),
    writeTextFile: vi.fn(async (path: string, text: string, _within?: string, _madeFrom?: string) => {
      files.set(path, text);
    }),
  };
  vi.stubGlobal('vantoroDesktop', { project, apiRequest: vi.fn() });
  const unseen = openWork();
  previewFile('a.ending-preset.json');
  for (const endingVariant of ['victory', 'failure'] as const) {
    setView({ stageContext: { ...getView().stageContext!, endingVariant } });
    session().addEntity('video');
    await expect.poll(() => session().presetEditReady).toBe(true);
    session().addEntity('image');
  }
  await session().savePresetEdits();
  const stage = { entities: [{ type: 'image' }] };
  const originals = () =>
    [...files].flatMap(([path, text]) =>
      /^\/story\/\.HV\/originals\/.+\/a\.ending-preset\.json$/.test(path) ? text : [],
    );
  expect(originals()[0]).toBe('{"name":"甲"}');
  expect(JSON.parse(files.get('/story/a.ending-preset.json')!)).toMatchObject({
    name: '甲',
    endingStage: { victory: stage, failure: stage },
  });
  expect(openDocument.current).toBe(unseen);
  const written = files.get('/story/a.ending-preset.json');
  session().addEntity('image');
  await session().savePresetEdits();
  // Another version than this would be kept.
  expect(project.writeTextFile.mock.lastCall?.[3]).toBe(versionOf(written!));
  session().updateEntity(session().selectedEntityId!, { visual: { backgroundAssetId: 'old.png' } });
  for (const follow of pathFollowers) follow('/story', [{ oldRelPath: 'old.png', newRelPath: 'new.png' }]);
  session().addEntity('image');
  await session().savePresetEdits();
  expect(files.get('/story/a.ending-preset.json')).toContain('"backgroundAssetId": "new.png"');

  files.set('/story/c.ending-preset.json', '{"endingStage":{"victory":{"entities":[{"id":"a","type":"image"}]}}}');
  previewFile('c.ending-preset.json');
  await expect.poll(() => session().entities.length).toBe(1);
  expect(session().context?.endingVariant).toBe('victory');

  previewFile('b.stage-preset.json');
  await expect.poll(() => session().presetLoadError).toBe('预制件文件无法读取或格式无效');
  await expect(session().savePresetEdits()).rejects.toThrow('格式无效');
});

test('a preset that a full disk refuses is written as soon as there is room, also from another stage of its file', async () => {
  const path = '/story/a.ending-preset.json';
  const files = new Map([[path, '{"name":"甲"}']]);
  const project = {
    readTextFileIfExists: async (file: string) => files.get(file),
    writeTextFile: vi.fn(async (file: string, text: string) => void files.set(file, text)),
  };
  vi.stubGlobal('vantoroDesktop', { project, apiRequest: vi.fn() });
  openWork();
  previewFile('a.ending-preset.json');
  await expect.poll(() => session().presetEditReady).toBe(true);
  project.writeTextFile.mockRejectedValue(new Error('磁盘空间不足'));
  session().addEntity('image');
  await expect(session().savePresetEdits()).rejects.toThrow('磁盘空间不足');
  setView({ stageContext: { ...getView().stageContext!, endingVariant: 'victory' } });
  await expect.poll(() => session().presetEditReady).toBe(true);
  await expect(saveUnwrittenPresets()).rejects.toThrow('磁盘空间不足');
  expect(files.get(path)).toBe('{"name":"甲"}');

  project.writeTextFile.mockImplementation(async (file, text) => void files.set(file, text));
  setSaveStatus('saved');
  const endingStage = { failure: { entities: [{ type: 'image' }] } };
  await expect.poll(() => JSON.parse(files.get(path)!)).toMatchObject({ name: '甲', endingStage });
  const writes = project.writeTextFile.mock.calls.length;
  await saveUnwrittenPresets();
  expect(project.writeTextFile).toHaveBeenCalledTimes(writes);
});

test('a film may be renamed while it is cut, and when the work is closed the cut ends, so that the next one can begin', async () => {
  openWork();
  const cuts = new Map<string, { end: () => void; stop: () => void }>();
  const sliceVideoSegment = (...[, , outputPath, , jobId]: string[]) =>
    new Promise((resolve, reject) =>
      cuts.set(jobId!, { end: () => resolve({ outputPath }), stop: () => reject(new Error('TRANSCODE_CANCELLED')) }),
    );
  vi.stubGlobal('vantoroDesktop', {
    project: { sliceVideoSegment, stopJob: (jobId: string) => cuts.get(jobId)!.stop() },
  });

  // Viewers no longer see the first half's ending, so its page gives way to the second half's.
  showStage({ targetType: 'ending', targetId: 'first' });
  session().transportController.scrub(1);
  const renamed = splitSceneAtPlayhead(session());
  const rename = (work: PloqSnapshot): PloqSnapshot =>
    JSON.parse(JSON.stringify(work).replaceAll('first.mp4', 'renamed.mp4'));
  openDocument.work.edit(rename, { undo: 'lasting' });
  for (const cut of cuts.values()) cut.end();
  await renamed;
  const [first, second] = openDocument.current!.chapters[0]!.scenes;
  expect(first!.videoAssetId).toBe('first_part1.mp4');
  expect(session().context).toMatchObject({ targetType: 'ending', targetId: second!.id, targetLabel: second!.label });

  openWork();
  const closed = splitSceneAtPlayhead(session());
  expect(isSplitting.get()).toBe(true);
  openDocument.close();
  await closed;
  expect(isSplitting.get()).toBe(false);
});

test('the razor cuts at the moment that the monitor shows: over a still, wherever the author has moved the playhead', () => {
  openWork();
  const { transportController: transport } = session();
  const cutTime = () => splitTimeOf(session(), session().sceneUnderStage!);
  const afterMoves = () => [cutTime(), (transport.scrub(4), cutTime()), (transport.seek(4), cutTime())];
  showStage({ targetType: 'ending', targetId: 'second' });
  expect(afterMoves()).toEqual([null, 4, null]);
  showStage({ targetType: 'interaction', targetId: 'ask' });
  session().setPreviewUpstreamKey('second::second');
  expect(afterMoves()).toEqual([2, 4, 2]);
  transport.scrub(4);
  session().updateUpstreamHandle({ timestamp: 3 });
  expect(cutTime()).toBe(3);
});

test('a touched sticker stands over the still again, and steps leave a selected one there', () => {
  openWork();
  showStage({ targetType: 'interaction', targetId: 'ask' });
  session().setPreviewUpstreamKey('second::second');
  session().addEntity('button');
  const { transportController: transport, entities } = session();
  const { id } = entities.at(-1)!;
  transport.step(0.04, false);
  expect(transport.getFilmTime()).toBe(2);
  transport.seek(0);
  transport.step(0.04, true);
  expect(transport.getFilmTime()).toBe(2.04);

  for (const touch of [() => session().setSelectedEntityId(id), () => session().updateEntity(id, { name: '门' })]) {
    transport.scrub(4);
    expect(transport.getFilmTime()).toBe(4);
    touch();
    expect(transport.getFilmTime()).toBe(2);
  }
  // A field commits when the timeline is pressed.
  transport.startScrubbing();
  transport.scrub(4);
  session().updateEntity(id, { name: '窗' });
  transport.stopScrubbing();
  expect(transport.getFilmTime()).toBe(4);

  showStage({ targetType: 'ending', targetId: 'second' });
  const still = transport.getFilmTime();
  transport.step(0.04, true);
  expect([transport.getTime(), transport.getFilmTime()]).toEqual([0.04, still]);
});

test('the film behind a stage shows only once it stands at the moment of the stage', async () => {
  registerProjectResolver('/story', () => TEST_VIDEO);
  setActiveProjectRoot('/story');
  onTestFinished(() => unregisterProjectResolver('/story'));
  openWork();
  const contentBox = { left: 0, top: 0, width: 90, height: 160 };
  const { container } = await render(<StageMonitorVideoLayer contentBox={contentBox} scale={1} />);
  const film = container.querySelector('video')!;
  const shown: string[] = [];
  film.addEventListener('seeked', () => shown.push(film.style.opacity), { once: true });
  await expect.poll(() => film.style.opacity).toBe('1');
  expect(shown).toEqual(['0']);
});

/** Over the test film, which lasts two seconds. */
async function openTransport(background: Partial<StageMedia>, duration: number, filmSpan?: number) {
  const video = Object.assign(document.createElement('video'), { src: TEST_VIDEO });
  await expect.poll(() => video.readyState).toBeGreaterThan(1);
  const transport = new StageTransportController();
  transport.updateContext({ ...EMPTY_STAGE_MEDIA, bgMediaType: 'video', ...background }, duration, filmSpan);
  transport.attachMedia(video);
  onTestFinished(transport.pause);
  const passes: string[] = [];
  transport.subscribeMediaLifecycle((event) => passes.push(event));
  return { transport, video, passes };
}

test('behind the end of its film the clock carries the stage on, and a seek back plays the film again', async () => {
  const { transport, video, passes } = await openTransport({ mode: 'interaction_video' }, 600);
  transport.seek(3);
  await transport.play();
  await expect.poll(transport.getTime).toBeGreaterThan(3.1);
  expect([video.paused, passes]).toEqual([true, []]);
  transport.seek(1.7);
  await expect.poll(() => passes).toEqual(['start', 'end']);
  await expect.poll(transport.getTime).toBeGreaterThan(2.1);
  transport.seek(599.9);
  await expect.poll(transport.getState).toMatchObject({ state: 'idle', videoTime: 600 });
});

test('a slice goes round, and of many seeks the last counts', async () => {
  const { transport, video, passes } = await openTransport(
    { mode: 'scene_loop_slice', timeRange: { start: 1, end: 1.5, duration: 0.5 } },
    0.5,
  );
  for (const time of [0.1, 0.4, 0.2]) transport.scrub(time);
  await expect.poll(() => video.currentTime).toBeCloseTo(1.2);
  await transport.play();
  await expect.poll(() => passes.slice(0, 3)).toEqual(['start', 'end', 'start']);
});

test('over a still, the film shows while the author moves the playhead there, and the still again in play', async () => {
  const timeRange = { start: 2, end: 2, duration: 0 };
  const { transport, video } = await openTransport({ mode: 'scene_freeze_frame', timeRange }, 10, 2);
  await expect.poll(() => video.currentTime).toBeCloseTo(2);
  transport.scrub(1);
  await expect.poll(() => video.currentTime).toBe(1);
  await transport.play();
  await expect.poll(() => video.currentTime).toBeCloseTo(2);
});
