/*
 * Tests the health check, the preview states and the media resolution of the loading screen. Small
 * builders make emitters and receivers, which are spread into entities, and the stage schema fills
 * in the rest. Most health cases combine a working retry button with one altered way on, so that
 * any difference in the reported issues comes from that alteration. The media test works on real
 * schema objects and also compares references, since unchanged input has to come back as the same
 * object.
 */
import { expect, test } from 'vitest';
import {
  createMinimalPloqSnapshot,
  PloqResourcesSchema,
  type PloqSnapshot,
  setLocalPathResolver,
  StageEntitySchema,
  UniversalStageDataSchema,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import {
  advanceLoadingPreview,
  compileStageMediaPreview,
  loadingPreviewStates,
  loadingPreviewVariables,
  previewHostVariables,
  resolveLoadingScreenCoverUrl,
  validateLoadingScreenHealth,
} from './loadingScreen.ts';

const boot = (pluginActionId: string) => ({ actionType: 'plugin_action', pluginId: 'vts.boot', pluginActionId });
const click = (signalName: string, rest = {}) => ({ emitters: [{ event: 'click', signalName, ...rest }] });
const on = (listenSignal: string, ...actions: object[]) => ({ receivers: [{ listenSignal, actions }] });
const emit = (signalName: string) => ({ actionType: 'emit_signal', signalName });
/** Reaches whatever the boot waits for. */
const wayOn = { id: 'on', ...click('go'), ...on('go', boot('advance')) };
/**
 * Most cases include this button, which meets the demand of the error state and leaves only the
 * start and permission states to judge.
 */
const retry = { id: 'retry', ...click('again'), ...on('again', boot('retry')) };

/**
 * Parsing fills in the defaults of every entity, so the cases state only the members they are
 * about.
 */
function withScreen(entities: object[]): PloqSnapshot {
  const { main, ...rest } = createMinimalPloqSnapshot();
  return { ...rest, main: { ...main, loadingScreen: { stage: UniversalStageDataSchema.parse({ entities }) } } };
}
/**
 * Shortens each issue to severity, entity and the telling part of its message. An error about a
 * state yields the label between 在 and 状态, as in "error 待开始"; other messages yield the text after
 * the first colon. A missing entity id is dropped.
 */
const healthOf = (...entities: object[]) =>
  validateLoadingScreenHealth(withScreen(entities)).map(({ severity, nodeId, message }) =>
    [severity, nodeId, /在(.+?)状态/.exec(message)?.[1] ?? message.split('：')[1]].filter(Boolean).join(' '),
  );

// Snapshots without a loading screen have nothing to check and must yield no issues.
test('every state of the boot needs a control that always works and leads on', () => {
  const { main, ...rest } = createMinimalPloqSnapshot();
  expect(validateLoadingScreenHealth({ main })).toEqual([]);
  expect(validateLoadingScreenHealth({ ...rest, main: { ...main, loadingScreen: undefined } })).toEqual([]);
  expect(healthOf(wayOn, retry)).toEqual([]);

  // The outcome when the altered control counts in neither state. The error state is absent
  // because the retry button covers it.
  const stuck = ['error 待开始', 'error 待授权'];
  const shown = { variableName: '__boot_show_start', compareValue: true };
  const flag = { variableName: 'ready', operator: 'set', value: 1 };
  // In the table below no stage variable is called "ready", so this guard fails there. The last
  // check of the test declares the variable and sets it by the click.
  const guarded = {
    ...on('go', boot('advance')).receivers[0],
    variableCondition: { variableName: 'ready', compareValue: 1 },
  };
  // Each case holds a name, the entities besides the retry button, and the expected issues. In the
  // case that goes over another entity, the click sends "go", the second entity answers with " c
  // ", and the third listens to "c", so it also shows that signal names are trimmed.
  const cases: [string, object[], string[]][] = [
    [
      'shown for the start only',
      [{ ...wayOn, defaultVisibility: 'variable_match', visibilityCondition: shown }],
      ['error 待授权'],
    ],
    ['goes back first', [{ ...wayOn, ...on('go', boot('back'), boot('advance')) }], stuck],
    [
      'signals in a circle',
      [
        { ...wayOn, ...on('go', boot('advance'), emit('b')) },
        { id: 'b', ...on('b', emit('go')) },
      ],
      stuck,
    ],
    [
      'over another entity',
      [
        { ...wayOn, ...on('x') },
        { id: 'b', ...on('go', emit(' c ')) },
        { id: 'c', ...on('c', boot('advance')) },
      ],
      [],
    ],
    ['after a delay', [{ ...wayOn, ...click('go', { delaySec: 0.5 }) }], stuck],
    ['a guard that the story would fulfil', [{ ...wayOn, receivers: [guarded] }], stuck],
    ['a canvas', [{ ...wayOn, type: 'canvas' }], stuck],
    [
      'comes later',
      [{ ...wayOn, timeWindow: { from: 2 } }],
      ['warn on timeWindow 非常驻，无法保证用户任意时刻点击', ...stuck],
    ],
  ];
  // Both sides are sorted, because a case is about which issues appear and not about their order.
  const found = cases.map(([name, entities]) => [name, healthOf(retry, ...entities).toSorted()]);
  expect(found).toEqual(cases.map(([name, , issues]) => [name, issues.toSorted()]));

  // A guard sees what the click itself has changed, among the stage's own variables.
  const withFlag = withScreen([retry, { ...wayOn, ...click('go', { mutation: flag }), receivers: [guarded] }]);
  // The click sets "ready" to 1 before it sends "go", so the guard holds by the time the receiver
  // is judged.
  withFlag.main.loadingScreen!.stage.localVariables = UniversalStageDataSchema.parse({
    localVariables: [{ name: 'ready' }],
  }).localVariables;
  expect(validateLoadingScreenHealth(withFlag)).toEqual([]);
});

// A full value of 0 gives no usable ratio. The bar fails in every probed state but is reported
// once, for the first of them, which is loading.
test('a progress bar needs numbers in every state', () => {
  const bar = (fullValue: number) => ({
    id: 'bar',
    type: 'progress',
    progress: { input: { sourceType: 'global_var', variableName: '__boot_progress' }, fullValue: { value: fullValue } },
  });
  expect(healthOf(wayOn, retry, bar(100))).toEqual([]);
  expect(validateLoadingScreenHealth(withScreen([wayOn, retry, bar(0)]))).toMatchObject([
    { severity: 'error', nodeId: 'bar', message: expect.stringContaining('无效（loading）') as string },
  ]);
});

test('what the screen is told in each state of its preview', () => {
  // Collects the progress, the message and the names of the flags that are true, so a flag that is
  // wrongly on shows up as well.
  const shown = loadingPreviewStates(translate).map(({ id }) => {
    const told = loadingPreviewVariables(id, 140);
    const flags = Object.keys(told).filter((name) => told[name] === true);
    return [told.__boot_progress, told.__boot_message, ...flags.map((name) => name.replace('__boot_', ''))];
  });
  // The given progress of 140 shows as 100 while loading. The other states ignore it: error shows
  // 0 and the rest show 100.
  expect(shown).toEqual([
    [100, '加载中', 'show_progress'],
    [100, '待授权', 'show_permission', 'show_progress'],
    [100, '授权中', 'show_permission', 'permission_busy', 'show_progress'],
    [100, '待开始', 'show_start', 'show_progress'],
    [0, '预览错误状态', 'show_retry'],
  ]);
  // Completion hides the start button and the progress although the state is still "ready".
  expect(loadingPreviewVariables('ready', 0, true)).toMatchObject({
    __boot_message: '预览完成（不会进入剧情）',
    __boot_show_start: false,
    __boot_show_progress: false,
  });

  const next = (state: 'loading' | 'permission' | 'authorizing' | 'error', action: string, plugin = 'vts.boot') =>
    advanceLoadingPreview(state, plugin, action);
  expect([next('permission', 'advance'), next('authorizing', 'advance'), next('error', 'retry')]).toEqual([
    'authorizing',
    'ready',
    'loading',
  ]);
  // An advance during loading changes nothing, and neither does an action with the same name from
  // another plugin.
  expect([next('loading', 'advance'), next('permission', 'advance', 'other')]).toEqual(['loading', 'permission']);
});

test('media variables show what they name: pool assets, project files, addresses', ({ onTestFinished }) => {
  // The resolver is shared by the whole module, so it has to be reset when the test finishes, even
  // if an expectation fails.
  setLocalPathResolver((path) => `local:${path}`);
  onTestFinished(() => setLocalPathResolver());
  const folder = { id: 'f', name: 'f', children: [], assets: [] };
  const resources = PloqResourcesSchema.parse({
    images: { ...folder, assets: [{ id: 'img-1', name: 'a', url: 'https://cdn/a.png' }] },
    videos: folder,
    audios: folder,
  });
  const picture = (id: string, backgroundVariableName: string) =>
    StageEntitySchema.parse({ id, visual: { backgroundSourceType: 'variable', backgroundVariableName } });
  const clip = StageEntitySchema.parse({
    id: 'clip',
    type: 'video',
    video: { sourceType: 'variable', variableName: 'clip' },
  });
  // Four bindings cover the cases: a local variable, a global one, a boot variable meant for
  // videos but used for a picture, and a name without a scope.
  const stage = UniversalStageDataSchema.parse({
    localVariables: [{ name: 'face', defaultValue: 'img-1' }, { name: 'hp' }],
    entities: [picture('a', 'local:face'), picture('b', 'global:sky'), picture('c', '__boot_video_url'), clip],
  });
  const globals = { sky: 'https://x/sky.png', clip: 'assets/v.mp4', __boot_video_url: 'img-1' };
  const preview = compileStageMediaPreview(stage, globals, resources);
  // Only "clip" changes. "sky" is already a full address, and the boot variable keeps "img-1"
  // because a picture may not take its value from it.
  expect(preview.globalVariables).toEqual({ ...globals, clip: 'local:assets/v.mp4' });
  expect(preview.stage.localVariables[0]!.defaultValue).toBe('https://cdn/a.png');
  expect(preview.stage.localVariables[1]).toBe(stage.localVariables[1]);
  // A second pass finds nothing left to replace and must return the very same objects.
  const settled = compileStageMediaPreview(preview.stage, preview.globalVariables, resources);
  expect([settled.stage === preview.stage, settled.globalVariables === preview.globalVariables]).toEqual([true, true]);

  const work = createMinimalPloqSnapshot();
  work.main.meta.gameCoverAssetId = 'img-1';
  work.resources = resources;
  expect(resolveLoadingScreenCoverUrl(work)).toBe('https://cdn/a.png');
  expect(previewHostVariables(true, 'loading', 5, work)).toMatchObject({ __boot_cover_url: 'https://cdn/a.png' });
  // Other stages get the countdown variables alone, without any of the boot.
  expect(previewHostVariables(false, 'loading', 5, work)).toEqual({ __countdown_remaining: 0, __countdown_total: 0 });
});
