import { expect, test } from 'vitest';
import { ingestPloqEntries, StageEntitySchema, UniversalStageDataSchema } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import {
  EMPTY_UNIVERSAL_STAGE,
  extractNodeStageData,
  resolveNodeStageMedia,
  resolveStageEntityMedia,
  resolveStageMediaVariable,
} from './media.ts';
import { endingSystemTextValues, formatStageDataBinding } from './textBinding.ts';
import { resolveStageVideoTime } from './videoTime.ts';

const stage = UniversalStageDataSchema.parse({ baseWidth: 1 });

function workWith(scene: Record<string, unknown>, interaction: Record<string, unknown> = {}) {
  const handles = [{ id: 'exit', timestamp: 12, label: '', loopDuration: 4 }];
  const work = buildWork({
    chapters: [
      buildChapter({
        scenes: [buildScene('s1', { label: 'S3', totalDuration: 20, handles, ...scene })],
        interactions: [buildInteraction('i1', interaction)],
        connections: [buildConnection('s1', 'exit', 'i1')],
      }),
    ],
  });
  return ingestPloqEntries(work);
}

const interactionAt = { chapterIndex: 0, targetType: 'interaction', targetId: 'i1' };
const endingAt = { chapterIndex: 0, targetType: 'scene', targetId: 's1' };

test('the stage that is being edited', () => {
  const work = workWith({ endingStage: { victory: stage } }, { stage, pluginStages: { p: { baseWidth: 2 } } });
  expect(extractNodeStageData(interactionAt, work).baseWidth).toBe(1);
  expect(extractNodeStageData({ ...interactionAt, pluginVariant: 'p' }, work).baseWidth).toBe(2);
  expect(extractNodeStageData({ ...endingAt, endingVariant: 'completion' }, work).baseWidth).toBe(1);
  expect(extractNodeStageData(endingAt, work).entities.map(({ id }) => id)).toContain('ending-retry');
  for (const missing of [
    { ...endingAt, chapterIndex: 4 },
    { ...interactionAt, pluginVariant: 'q' },
  ]) {
    expect(extractNodeStageData(missing, work)).toBe(EMPTY_UNIVERSAL_STAGE);
  }
});

const still = [{ id: 'exit', timestamp: 12, label: '' }];

test.each([
  [{ videoAssetId: 'v' }, 'scene_loop_slice', 12, 4, '上游场景「S3」切片循环 (12.00s ~ 16.00s)'],
  [{ videoAssetId: 'v', handles: still }, 'scene_freeze_frame', 12, 0, '上游场景「S3」定格帧 (12.00s)'],
  [{ coverAssetId: 'c' }, 'scene_freeze_frame', 0, 0, '上游场景「S3」封面底图'],
  [{}, 'empty', 0, 5, '未连接场景且未配置待机视频'],
])(
  'an interaction plays over the scene before it: %o',
  (scene, mode, startOffset, mediaDuration, sourceDescription) => {
    const work = workWith(scene);
    const media = resolveNodeStageMedia(interactionAt, work, work.resources);
    expect(media).toMatchObject({ mode, startOffset, mediaDuration, sourceDescription });
    expect(media.handleTimestamp).toBe(mode === 'empty' ? 0 : 12);
  },
);

test('a question at the end of a film without a stored length is edited over the last frame', () => {
  const handles = [{ id: 'exit', timestamp: 0, label: '' }];
  const work = workWith({ videoAssetId: 'v', totalDuration: 0, handles });
  expect(resolveNodeStageMedia(interactionAt, work, work.resources).startOffset).toBeGreaterThan(1e6);
});

test.each([
  [{}, { mode: 'scene_loop_slice', assetId: 'v' }],
  [{ videoAssetId: 'own' }, { mode: 'scene_freeze_frame', assetId: 'own' }],
])('behind a second interaction stays what was behind the first: %o', (first, media) => {
  const work = workWith({ videoAssetId: 'v' }, first);
  const [chapter] = work.chapters;
  chapter!.interactions.push({ ...chapter!.interactions[0]!, id: 'i2', videoAssetId: '' });
  chapter!.connections.push({ ...chapter!.connections[0]!, source: 'i1', target: 'i2' });
  expect(resolveNodeStageMedia({ ...interactionAt, targetId: 'i2' }, work, work.resources)).toMatchObject(media);
});

test('whatever line was drawn first, the film of the first scene that leads to a question is behind it', () => {
  const lines = (...ends: string[]) => ends.map((end) => end.split(' > ') as [string, string]);
  const behind = (targetId: string, connections: [string, string][]) => {
    const chapter = buildChapter({
      scenes: ['s1', 's2'].map((id) => buildScene(id, { videoAssetId: `${id}.mp4` })),
      interactions: ['i1', 'i2', 'i3'].map((id) => buildInteraction(id)),
      connections: connections.map(([from, to]) => buildConnection(from, '', to)),
    });
    const work = ingestPloqEntries(buildWork({ chapters: [chapter] }));
    return resolveNodeStageMedia({ ...interactionAt, targetId }, work, work.resources).assetId;
  };
  expect(behind('i1', lines('i1 > i1', 'i2 > i1', 's2 > i1', 's1 > i1'))).toBe('s2.mp4');
  // Over several questions, each of which also leads back.
  const rounds = lines('i3 > i3', 'i3 > i2', 'i2 > i3', 'i2 > i1', 'i1 > i2', 's1 > i1');
  expect(behind('i3', rounds)).toBe('s1.mp4');
  expect(behind('i3', rounds.slice(0, -1))).toBe('');
});

test('other backgrounds', () => {
  const own = workWith({ videoAssetId: 'v' }, { videoAssetId: 'own' });
  expect(resolveNodeStageMedia(interactionAt, own, own.resources)).toMatchObject({
    mode: 'interaction_video',
    assetId: 'own',
  });
  for (const [totalDuration, lastPicture] of [
    [20, 20],
    [0, 33],
  ] as const) {
    const work = workWith({ videoAssetId: 'v', totalDuration });
    const media = resolveNodeStageMedia(endingAt, work, work.resources);
    expect(resolveStageVideoTime(3, media, 33)).toBe(lastPicture);
  }
});

test('a variable feeds only the kind of media that it is for', () => {
  const variables = {
    'global:url': ' a.png ',
    n: 4,
    __boot_video_url: 'boot.mp4',
    'global:__boot_video_url': 'boot.mp4',
  };
  expect(resolveStageMediaVariable('url', variables)).toBe('a.png');
  expect(resolveStageMediaVariable('n', variables)).toBe('');
  expect(resolveStageMediaVariable('global:n', variables)).toBe('');

  const sourceOf = (type: string, name: string) => {
    const visual = { backgroundSourceType: 'variable', backgroundVariableName: name };
    const entity = StageEntitySchema.parse({
      id: 'e',
      type,
      visual,
      video: { sourceType: 'variable', variableName: name },
    });
    return resolveStageEntityMedia(entity, null, variables).source;
  };
  expect(sourceOf('video', '__boot_video_url')).toBe('boot.mp4');
  expect(sourceOf('image', '__boot_video_url')).toBe('');
  expect(sourceOf('video', 'local:__boot_video_url')).toBe('');
  const image = StageEntitySchema.parse({ id: 'e', type: 'image', visual: { backgroundAssetId: 'x.png' } });
  expect(resolveStageEntityMedia(image, null, {})).toEqual({ source: 'x.png', poster: '' });
});

test('bound texts', () => {
  const variables = { 'global:hp': 3, 'local:on': false, 'global:__boot_button_text': '进入' };
  const copy = { headline: '剧终', subtext: '', buttons: ['章节'] };
  const show = (binding: object) => {
    return formatStageDataBinding(binding, variables, '自己的', endingSystemTextValues(copy, 'completion'));
  };
  expect(show({})).toBe('自己的');
  expect(show({ sourceType: 'global_var', variableName: 'hp', prefixText: '×', suffixText: '!' })).toBe('×3!');
  expect(show({ sourceType: 'local_var', variableName: 'on' })).toBe('false');
  expect(show({ sourceType: 'global_var', variableName: 'gone', prefixText: '×' })).toBe('×gone');
  expect(show({ sourceType: 'system_text', systemTextKey: 'ending.starmap' })).toBe('章节');
  expect(show({ sourceType: 'system_text', systemTextKey: 'loading.button' })).toBe('进入');
});
