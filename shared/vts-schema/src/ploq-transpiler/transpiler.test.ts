import { expect, test } from 'vitest';
import { ingestPloqEntries } from '../loader.ts';
import {
  VtsAssetsSchema,
  VtsEndingsSchema,
  VtsItemsSchema,
  VtsManifestSchema,
  VtsNodeSchema,
  VtsStorySchema,
  VtsVariablesSchema,
} from '../player-package.ts';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
  type WorkParts,
} from '../testing/work-builder.ts';
import { auditCapabilitiesForPlatforms, detectPloqPermissions } from './capabilities.ts';
import type { PloqChapter } from '../ploq/chapter.ts';
import { findOptionTransition, mapEffect } from './interactionNode.ts';
import { ploqToVts } from './transpiler.ts';

const transpile = (parts: WorkParts) => ploqToVts(ingestPloqEntries(buildWork(parts)));
const fade = { preset: 'fade', intensity: 'l', durationMs: 300 };
const none = { preset: 'none', intensity: 'm' };

const outputs = [
  {
    id: 'b',
    name: 'Pay',
    requiredConditions: [{ variableName: 'coins', operator: '>=', value: 3 }],
    variableEffects: [{ variableName: 'coins', operator: '-', value: 3 }],
  },
  { id: 'a-b', name: 'Run' },
];

const parts: WorkParts = {
  meta: { brief: { premise: '', genres: ['noir'], audience: '', tone: '', lengthHint: '中篇' } },
  variables: {
    importantInfo: [
      { name: 'coins', displayName: 'Coins', initialValue: 5, min: 0, max: 9, description: 'Purse' },
      { name: 'met', displayName: 'Met', initialValue: false, min: 0, max: 1 },
    ],
    props: [{ id: 'key', name: 'Key', defaultValue: false }],
  },
  chapters: [
    buildChapter({
      scenes: [buildScene('start', { isEntry: true, fx: { enter: fade, exit: none } })],
      interactions: [
        buildInteraction('choice', { choicePrompt: 'Pay?', stage: { outputs }, videoAssetId: 'idle.mp4' }),
      ],
      connections: [buildConnection('choice', 'option-a-b', 'start'), buildConnection('choice', 'option-b', 'end')],
    }),
    buildChapter({
      scenes: [buildScene('end', { isEntry: true, endingType: 'victory', summary: 'Free' })],
      interactions: [buildInteraction('closed')],
    }),
  ],
};

test('a work becomes a package that players can read', () => {
  const { manifest, story, variables, items, endings, assets, issues } = transpile(parts);
  expect(VtsManifestSchema.parse(manifest)).toMatchObject({
    title: '测试作品',
    startNodeId: 'start',
    estimatedMinutes: 20,
    requiredCapabilities: ['video', 'choice', 'rewind', 'variables'],
    optionalCapabilities: ['fx.v1'],
  });
  expect(VtsVariablesSchema.parse(variables)).toMatchObject({
    coins: { type: 'number', defaultValue: 5, description: 'Purse [0~9]', minValue: 0, maxValue: 9 },
    met: { type: 'boolean', description: ' [0~1]' },
  });
  expect(variables.met).not.toHaveProperty('minValue');
  expect(VtsItemsSchema.parse(items).items).toMatchObject([{ id: 'key', type: 'item' }]);
  expect(VtsEndingsSchema.parse(endings).endings).toMatchObject([{ id: 'end', description: 'Free' }]);
  expect(VtsAssetsSchema.parse(assets)).toEqual(assets);
  expect(issues).toEqual([]);

  const { nodes } = VtsStorySchema.parse(story);
  expect(Object.keys(nodes)).toEqual(['start', 'end', 'choice']);
  expect(nodes.start).toMatchObject({ type: 'scene', endingType: 'failure', fx: { enter: fade } });
  expect(nodes.end).toMatchObject({ endingId: 'end' });
  expect(nodes.choice).toMatchObject({
    prompt: 'Pay?',
    video: { src: 'idle.mp4', loop: true },
    options: [
      {
        id: 'b',
        text: 'Pay',
        conditions: [{ type: 'variable', key: 'coins', operator: '>=', value: 3 }],
        effects: [{ type: 'addVariable', key: 'coins', value: -3 }],
        transition: { nextNodeId: 'end' },
      },
      { id: 'a-b', text: 'Run', transition: { nextNodeId: 'start' } },
    ],
  });
});

test('a work without an entry is reported, and still becomes a package', () => {
  const { manifest, issues } = transpile({ chapters: [buildChapter({ scenes: [buildScene('lost')] })] });
  expect(manifest.startNodeId).toBe('');
  expect(issues).toMatchObject([{ level: 'error', code: 'NO_ENTRY_SCENE' }]);
});

test.each([
  ['music.mp3', true, 'music.mp3'],
  ['', true, undefined],
  ['music.mp3', false, 'own.mp3'],
  ['', false, 'own.mp3'],
])('with theme music "%s", inherited: %s, an interaction plays %s', (themeMusic, inheritThemeBgm, played) => {
  const themes = [{ id: 't', name: 't', bgm: { audioAssetId: themeMusic } }];
  const bgm = { audioAssetId: 'own.mp3', volume: 40 };
  const interactions = [buildInteraction('choice', { stage: { outputs }, bgm, inheritThemeBgm })];
  const node = transpile({ main: { themes }, chapters: [buildChapter({ interactions })] }).story.nodes.choice;
  expect(node).toMatchObject(played ? { bgm: { audioId: played, loop: true } } : { type: 'interaction' });
  expect(node && 'bgm' in node).toBe(Boolean(played));
});

test('an exit takes the way of a longer id only when it has none of its own', () => {
  const connections = ['option-a-b', 'b'].map((sourceHandle, index) => ({
    source: 'choice',
    sourceHandle,
    target: String(index),
  }));
  expect(findOptionTransition('choice', 'b', connections, [])).toEqual({ nextNodeId: '1' });
  expect(findOptionTransition('choice', 'b', connections.slice(0, 1), [])).toEqual({ nextNodeId: '0' });
  expect(findOptionTransition('choice', 'b', connections.slice(0, 1), [{ id: 'a-b' }])).toBeUndefined();
  expect(findOptionTransition('other', 'b', connections, [])).toBeUndefined();
  expect(mapEffect({ variableName: 'name', operator: '=', value: 'Ada' })).toMatchObject({ value: 'Ada' });
});

test('clips that players could not time are refused', () => {
  const scene = { id: 's', type: 'scene', title: '', video: { src: '', duration: 1 } };
  const isPlayable = (durationMs: number) =>
    VtsNodeSchema.safeParse({ ...scene, fx: { enter: { ...fade, durationMs } } }).success;
  expect([79, 80, 100.5, 2000, 2001].map(isPlayable)).toEqual([false, true, false, true, false]);
});

test('voice input asks for the microphone and for players that offer it; typed input only for the players', () => {
  const withVoice = (mode: string, enabled = true): WorkParts => ({
    meta: { permissions: [' record ', ''] },
    main: { permissions: mode === 'text' ? [] : ['camera'] },
    officialExtensions: [
      { id: 'ext.vantoro.voice-intent', version: '1', enabled, bindings: [{ id: 'b', nodeId: 'n', config: { mode } }] },
    ],
  });
  expect(transpile(withVoice('voice')).manifest).toMatchObject({
    optionalCapabilities: ['input.freeform'],
    permissions: ['record', 'camera'],
  });
  expect(transpile(withVoice('voice', false)).manifest.optionalCapabilities).toEqual([]);
  const typed = ingestPloqEntries(buildWork({ ...withVoice('text'), meta: {} }));
  expect(detectPloqPermissions(typed)).toEqual([]);
});

test('an unknown platform offers nothing', () => {
  const demand = { requiredCapabilities: ['video'], optionalCapabilities: ['fx.v1'] };
  expect(auditCapabilitiesForPlatforms(demand, ['h5', 'toaster'])).toEqual([
    { platform: 'h5', playable: true, missingRequired: [], degradedOptional: [] },
    { platform: 'toaster', playable: false, missingRequired: ['video'], degradedOptional: ['fx.v1'] },
  ]);
});

test('a connection that stands in another chapter than its interaction leads on as well', () => {
  const work = ingestPloqEntries(buildWork(parts));
  const choiceOf = (chapters: PloqChapter[]) => ploqToVts({ ...work, chapters }).story.nodes.choice;
  const [first, second] = work.chapters as [PloqChapter, PloqChapter];
  const before = choiceOf([first, second]);
  const without = { ...first, connections: [] };
  expect(choiceOf([without, { ...second, connections: first.connections }])).toEqual(before);
  expect(choiceOf([without, second])).not.toEqual(before);
});
