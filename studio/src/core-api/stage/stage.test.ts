/*
 * Runs the stage operations of a test studio on a small story and checks the stickers, warnings
 * and refusals that come back. Each test gets a studio of its own from setUp and edits through
 * onStage, which aims at the choice node `ask` by default. Results are read from the operation's
 * answer, from the current work through stage, or through reopened, which packs the work and
 * ingests it again first. Calls within a test build on one another, so their order matters. Where
 * an operation must leave the work alone, the snapshot is compared by identity rather than by
 * content.
 */
import { expect, test, vi } from 'vitest';
import { leadToChapter, resolveStageBaseDimensions } from '#core';
import {
  ingestPloqEntries,
  type PloqSnapshot,
  PloqVariableSchema,
  type StageEntity,
  StageEntityTypeSchema,
  type UniversalStageData,
} from '#schema';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { choice, connect, lines, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';

/**
 * The default answer type of onStage. Warnings are optional because an operation with nothing to
 * tell omits the key, which several tests check with `not.toHaveProperty`.
 */
type Edited = { entityId: string; entity: StageEntity; warnings?: string[] };

/**
 * Two connections leave the same exit `option-yes`, one kept in the chapter and one in the global
 * list, so removing the output has to clean both places. The variable's display name differs from
 * its name, which lets the refusal table show that conditions and mutations accept `trust` but not
 * 「信任」.
 */
function setUp() {
  const work = story({ scenes: [scene('a'), scene('b')], interactions: [choice('ask', ['yes', 'no'])] });
  work.chapters[0]!.connections = connect(['ask option-yes a']);
  work.main.globalConnections = connect(['ask option-yes b']);
  work.variables.importantInfo = [PloqVariableSchema.parse({ name: 'trust', displayName: '信任', initialValue: 0 })];
  const studio = openTestStudio(work);
  // The default nodeId comes before the spread, so a test can name another node in its parameters,
  // as the ending-slot row of the refusal table does with `a`.
  const onStage = <Result = Edited>(name: string, parameters: object = {}) =>
    studio.call<Result>(`stage.${name}`, { nodeId: 'ask', ...parameters });
  // The work is fetched anew on every call, so the result shows the latest edit; a stage held in a
  // variable may belong to an earlier snapshot.
  const stage = () => studio.work().chapters[0]!.interactions[0]!.stage!;
  // Goes through the stored form and back, so a field that packing drops or ingesting changes
  // shows up as a difference from stage().
  const reopened = () =>
    ingestPloqEntries(Object.fromEntries(packPloqEntries(studio.work()))).chapters[0]!.interactions[0]!.stage!;
  return { ...studio, onStage, stage, reopened };
}

test('a button follows the theme unless it is given a look; stickers of one millisecond have ids of their own', async () => {
  // With the clock standing still, ids built from the time alone would be equal for both stickers;
  // the last expectation of this test depends on that.
  vi.spyOn(Date, 'now').mockReturnValue(1);
  const { onStage } = setUp();
  const plain = await onStage('addEntity', { entity: { name: '开门' } });
  const dressed = await onStage('addEntity', { entity: { visual: { color: 'red', mediaAssetPath: 'a.png' } } });
  expect(plain.entity).toMatchObject({
    styleInherit: true,
    layoutMode: 'layout',
    anchorMode: 'device',
    visual: { text: '开门' },
  });
  // The sticker has no name and is numbered instead: the two option buttons and 「开门」 come before
  // it, so it is number 4. The short forms are translated on the way in: `color` becomes
  // fontColor, and `mediaAssetPath` becomes an image background. Having a look of its own switches
  // styleInherit off.
  expect(dressed.entity).toMatchObject({
    name: '贴片 4',
    styleInherit: false,
    transform: { w: 0.2, h: 0.1 },
    visual: { fontColor: 'red', backgroundType: 'image', backgroundAssetId: 'a.png' },
  });
  expect(dressed.entityId).not.toBe(plain.entityId);
});

test('a button of the loading screen takes nothing of the theme along when it gets a look of its own', async () => {
  const { call, onStage } = setUp();
  // Adds a plain button and then changes only its font size. The visual returned therefore shows
  // which other values were filled in when the button stopped following the theme.
  const lookOn = async (target: object) => {
    const { entityId } = await onStage('addEntity', { ...target, entity: { name: '开门' } });
    return (await onStage('updateEntity', { ...target, entityId, patch: { visual: { fontSize: 20 } } })).entity.visual;
  };
  const plain = await lookOn({ targetType: 'loading' });
  // The theme changes between the two loading-screen samples. The button on `ask` must come out
  // different from the first sample, while the second loading-screen button must equal it exactly.
  await call('themes.updateInteractionTheme', { themeId: 'basic', layout: { optionTextColor: '#ff0000' } });
  expect(await lookOn({})).not.toEqual(plain);
  expect(await lookOn({ targetType: 'loading' })).toEqual(plain);
});

test('a button that is given a place or a size has it; behind a picture there is no plate', async () => {
  const { onStage, reopened, stage } = setUp();
  const transform = { x: -0.3, y: -0.4, w: 0.3, h: 0.08 };
  // Giving a transform is enough to move the button out of the automatic layout, yet it goes on
  // following the theme: place and look are decided separately.
  const { entity } = await onStage('addEntity', { entity: { name: '开门', transform } });
  expect(entity).toMatchObject({ layoutMode: 'free', anchorMode: 'reference', styleInherit: true, transform });
  expect(entity.transform).not.toHaveProperty('fixedSize');
  // An explicit `layout` wins over the transform sent with it, so the caller is warned that the
  // numbers have no effect instead of having the mode changed.
  const laidOut = await onStage('addEntity', { entity: { layoutMode: 'layout', transform } });
  expect(laidOut.warnings).toEqual([expect.stringContaining('不起作用')]);
  await onStage('addEntity', { entity: { name: '关门', anchorMode: 'reference' } });
  // Compares the last sticker as it stands in the work with the same one after reopening, so its
  // anchor and place must already be in the form that ingesting would give them.
  expect(stage().entities.at(-1)).toEqual(reopened().entities.at(-1));

  const visualOf = async (parts: object) => (await onStage('addEntity', { entity: parts })).entity.visual;
  expect(await visualOf({ type: 'image', visual: { mediaAssetPath: 'a.png' } })).toMatchObject({
    backgroundType: 'image',
    backgroundColor: 'transparent',
  });
  // An image sticker that asks for a colour background does get a plate; `toMatch` with a string
  // looks for a substring, so any value containing `#` will do.
  expect((await visualOf({ type: 'image', visual: { backgroundType: 'color' } })).backgroundColor).toMatch('#');
});

test('new colours show on a text without background and border, those only sent back do not', async () => {
  const { onStage } = setUp();
  const bare = { backgroundType: 'none', borderWidth: 0 };
  const { entityId, entity } = await onStage('addEntity', { entity: { visual: bare } });
  const lookWith = async (visual: object) =>
    (await onStage('updateEntity', { entityId, patch: { visual } })).entity.visual;
  // These are the values the sticker already holds. Sending them back, as a caller does who read
  // the sticker and changed only its text, must not count as choosing a colour, or the bare text
  // would suddenly get a background and a border.
  const { backgroundColor, borderColor, gradientColorEnd } = entity.visual;
  expect(await lookWith({ text: '雨', backgroundColor, borderColor, gradientColorEnd })).toMatchObject(bare);
  // The next three steps work on the same sticker, so each starts from the result of the one
  // before. A new background colour turns `none` into `color` and leaves the border at 0, a
  // gradient end then turns `color` into `gradient`, and a new border colour raises the width from
  // 0 to 2.
  expect(await lookWith({ backgroundColor: 'red' })).toMatchObject({ backgroundType: 'color', borderWidth: 0 });
  expect(await lookWith({ gradientColorEnd: 'blue' })).toMatchObject({ backgroundType: 'gradient' });
  expect(await lookWith({ borderColor: 'red' })).toMatchObject({ borderWidth: 2 });
});

test('in a wide work, lengths and places are those of a wide screen, also for a choice that gets its look and place at once', async () => {
  const { context, onStage, stage } = setUp();
  // `void` keeps the assigned string from becoming the return value of the callback, which is
  // meant only to change the snapshot it is given.
  const turn = ({ main }: PloqSnapshot) => void (main.meta.screenOrientation = 'landscape');
  context.commitSnapshotPatch(turn, { description: '' });
  await onStage('addEntity', { entity: { id: 'choice', name: '开门' } });
  const place = { x: -0.2, y: 0, w: 0.32, h: 0.36 };
  // Place and picture travel in one patch, so the move to `free` and the new look have to be
  // worked out together; the given shares 0.32 and 0.36 must survive without a fixedSize being
  // captured.
  const patch = { transform: place, visual: { mediaAssetPath: 'a.png' } };
  const { entity } = await onStage('updateEntity', { entityId: 'choice', patch });
  expect(entity).toMatchObject({ layoutMode: 'free', anchorMode: 'reference', transform: { w: 0.32, h: 0.36 } });
  expect(entity.transform).not.toHaveProperty('fixedSize');
  expect(resolveStageBaseDimensions(stage())).toMatchObject({ baseW: 1920, baseH: 1080 });
});

test('a new sticker on a loading screen without a frame leaves the texts there as large as they were', async () => {
  const { call, context, onStage, work } = setUp();
  const turn = ({ main }: PloqSnapshot) => void (main.meta.screenOrientation = 'landscape');
  context.commitSnapshotPatch(turn, { description: '' });
  await call('project.updateMeta', { loadingScreen: { stage: {} } });
  // Resolves the dimensions afresh each time. The loading screen was given an empty stage, so the
  // first reading is what that stage had before any sticker; the addition must not replace it with
  // other dimensions, although the work is landscape by now.
  const frame = () => resolveStageBaseDimensions(work().main.loadingScreen!.stage);
  const before = frame();
  await onStage('addEntity', { targetType: 'loading', entity: { name: '片名' } });
  expect(frame()).toEqual(before);
});

test('a page that follows a default is read as viewers see it, and its first change begins there', async () => {
  const { call, refusal, work } = setUp();
  const page = { nodeId: 'b', endingSlot: 'victory' };
  // Both kinds of page are run through the same steps, and neither has been edited before its
  // turn.
  for (const target of [page, { targetType: 'loading' }]) {
    const read = async () => (await call<UniversalStageData>('stage.getStageData', target)).entities;
    // Reading, removing a sticker that doesn't exist and a refused update must all leave this very
    // object in place. An equal copy would fail `toBe`, so storing the default page merely because
    // it was read would be noticed.
    const before = work();
    const shown = await read();
    expect(shown.length).toBeGreaterThan(2);
    await call('stage.removeEntity', { ...target, entityId: 'none' });
    expect(await refusal('stage.updateEntity', { ...target, entityId: 'none', patch: {} })).toMatch('ENTITY_NOT_FOUND');
    expect(work()).toBe(before);

    // Adding, renaming and removing leave one difference from the page first shown: the name of
    // its first sticker. Had the first addition begun with an empty stage, the default stickers
    // would be gone and the update would not find its target.
    await call('stage.addEntity', { ...target, entity: { id: 'medal', type: 'image' } });
    await call('stage.updateEntity', { ...target, entityId: shown[0]!.id, patch: { name: '底' } });
    await call('stage.removeEntity', { ...target, entityId: 'medal' });
    expect(await read()).toEqual([{ ...shown[0]!, name: '底' }, ...shown.slice(1)]);
  }
  // `scenes[1]` is scene `b`, whose victory page the first round of the loop stored. leadToChapter
  // must still find something on the stored page.
  expect(leadToChapter(work().chapters[0]!.scenes[1]!.endingStage!.victory!, 1)).toBeDefined();
});

test('a new sticker of any kind reopens as it was made', async () => {
  const { onStage, stage, reopened } = setUp();
  // Takes the kinds from the schema, so a newly added kind is tested without a change here. The
  // calls run one after another because each edits the same stage.
  for (const type of StageEntityTypeSchema.options) await onStage('addEntity', { entity: { type } });
  // The trip through JSON drops keys whose value is undefined; toMatchObject would otherwise
  // demand them of the reopened stage. Fields that reopening adds are tolerated.
  expect(reopened()).toMatchObject(JSON.parse(JSON.stringify(stage())) as object);
});

test('a patch changes what it names and nothing else', async () => {
  const { onStage } = setUp();
  const update = async (entityId: string, patch: object) => (await onStage('updateEntity', { entityId, patch })).entity;
  const { entity: button } = await onStage('addEntity', { entity: { id: 'button' } });
  // `toEqual` on the whole sticker catches side effects: only the text may differ, and the rest
  // must stay as it was when added.
  expect(await update('button', { visual: { text: '新' } })).toEqual({
    ...button,
    visual: { ...button.visual, text: '新' },
  });
  // Moving along x alone frees the button from the layout but does not count as a look, so it
  // keeps following the theme.
  expect(await update('button', { transform: { x: 0.3 } })).toMatchObject({ layoutMode: 'free', styleInherit: true });

  const { entity: film } = await onStage('addEntity', {
    entity: { id: 'film', type: 'video', video: { assetId: 'a.mp4' } },
  });
  expect(await update('film', { video: { loop: false } })).toEqual({ ...film, video: { ...film.video, loop: false } });
  await update('film', { polygonConfig: { glowEffect: { enabled: true } } });
  // An empty object for a nested setting means no change. If schema defaults were filled into the
  // patch before merging, `enabled` could be reset here.
  const { polygonConfig } = await update('film', { polygonConfig: { glowEffect: {} } });
  expect(polygonConfig?.glowEffect?.enabled).toBe(true);
  await update('film', { draggable: { reboundMode: 'none', reboundOnRelease: false } });
  // reboundOnRelease goes along with reboundMode though the patch doesn't name it: the earlier
  // `false` belonged to `none`, and keeping it would contradict `on_miss`.
  const { draggable } = await update('film', { draggable: { reboundMode: 'on_miss' } });
  expect(draggable).toMatchObject({ reboundMode: 'on_miss', reboundOnRelease: true });
});

test('a fixed size is captured with a warning, follows a new width, and turns back into shares', async () => {
  const { onStage } = setUp();
  // An unlocked aspect ratio is what leads to a fixedSize here; once the ratio is locked again at
  // the end, the field must be gone.
  const transform = { w: 0.2, h: 0.5, lockAspectRatio: false };
  const { entityId, entity, warnings } = await onStage('addEntity', { entity: { type: 'image', transform } });
  const { width, height } = entity.transform.fixedSize!;
  expect(warnings?.[0]).toContain(`${Math.round(width)}×${Math.round(height)}`);
  const resize = async (to: object) =>
    (await onStage('updateEntity', { entityId, patch: { transform: to } })).entity.transform;
  // The width goes from 0.2 to 0.4, so the captured width doubles while the height, which the
  // patch doesn't mention, stays.
  expect((await resize({ w: 0.4 })).fixedSize).toEqual({ width: width * 2, height });
  expect(await resize({ lockAspectRatio: true })).not.toHaveProperty('fixedSize');
});

test('a polygon keeps its glow, and its colours outlast reopening', async () => {
  const { onStage, reopened } = setUp();
  const { entityId } = await onStage('addEntity', {
    entity: { type: 'polygon', polygonConfig: { glowEffect: { enabled: true } } },
  });
  // The first point lies outside the unit square and is expected back clamped, 1.2 to 1 and -0.1
  // to 0. Points are sent without ids, and the first one receives `pt_1`.
  const points = [
    { x: 1.2, y: -0.1 },
    { x: 0.5, y: 0.5 },
    { x: 0, y: 1 },
  ];
  await onStage('setPolygonConfig', { entityId, points, fillColor: 'red', strokeWidth: 3 });
  // Fill and stroke end up in the sticker's visual, not in polygonConfig. The empty objects accept
  // whatever the other two points hold but still require three points. The glow set at creation
  // has to survive, although setPolygonConfig was not told about it.
  expect(reopened().entities.at(-1)).toMatchObject({
    visual: { backgroundType: 'color', backgroundColor: 'red', borderWidth: 3 },
    polygonConfig: { points: [{ id: 'pt_1', x: 1, y: 0 }, {}, {}], glowEffect: { enabled: true } },
  });
});

/**
 * Builds the operation name and its parameters as a pair. `as const` keeps it a tuple, so it can
 * be spread both into onStage and into a row of the table below.
 */
const receiving = (receiver: object) => ['configureReceiver', { entityId: 'button-yes', receiver }] as const;
const mutating = (variableName: string) =>
  receiving({ actionType: 'mutate_variable', variableMutation: { variableName } });

// Each row holds an operation, its parameters and a piece of the expected message. Since every row
// starts from a fresh setUp, `local:trust` is unknown: only the global variable exists. The row
// with `* 0.5` names the unknown variable `x` as well, yet expects the complaint about whole
// numbers, so the value is checked before the name is looked up. The cast gives the differently
// shaped rows one common type.
test.each([
  ['addEntity', { entity: { id: 'button-yes' } }, '已被占用'],
  ['addEntity', { entity: { visual: { mediaAssetPath: '.HV/certs/key' } } }, 'INVALID_PATH'],
  ['addEntity', { entity: { video: { variableName: '__boot_cover_url' } } }, '系统媒体变量'],
  ['addEntity', { entity: { triggerBinding: { outputId: 'maybe' } } }, '未找到舞台输出'],
  ['addEntity', { entity: { emitters: [{ mutation: { variableName: '信任' } }] } }, '未找到变量「信任」'],
  [
    'updateEntity',
    { entityId: 'button-yes', patch: { visibilityCondition: { variableName: '信任' } } },
    '未找到变量「信任」',
  ],
  [
    'addEntity',
    { nodeId: 'a', endingSlot: 'failure', entity: { receivers: [{ listenSourceType: 'variable' }] } },
    '变量监听来源',
  ],
  ['addOutput', { name: '', outputId: 'timeout' }, '保留给倒计时'],
  ['addOutput', { name: '', variableEffects: [{ variableName: 'x', operator: '+', value: 1 }] }, '未找到变量「x」'],
  ['addOutput', { name: '', variableEffects: [{ variableName: 'x', operator: '*', value: 0.5 }] }, '必须是整数'],
  ['addLocalVariable', { name: 'n', defaultValue: '1' }, '必须与变量 type 一致'],
  [...receiving({ variableCondition: { variableName: 'trust', value: 1 } }), '必须明确提供 compareValue'],
  [
    ...receiving({ variableCondition: { variableName: '__boot_progress', compareValue: 0 } }),
    '未找到变量 __boot_progress',
  ],
  [...receiving({ actions: [{ actionType: 'trigger_output', targetOutputId: 'maybe' }] }), '未找到舞台输出'],
  [...receiving({ motionSpec: { channels: { size: { to: 2 } } } }), '"scaleX"'],
  [...mutating('local:trust'), '未找到变量 local:trust'],
  [...mutating('__countdown_total'), '只读'],
] as [string, object, string][])('%s %j is refused and changes nothing', async (name, parameters, reason) => {
  const { refusal, work } = setUp();
  const before = work();
  expect(await refusal(`stage.${name}`, { nodeId: 'ask', ...parameters })).toContain(reason);
  // Identity, not equality: a refused call may not commit even an unchanged copy.
  expect(work()).toBe(before);
});

test('half of a setting implies the other half, and a file that isn’t there is told of', async () => {
  // Only paths ending in `there.png` exist for this test, so of the two files named below just
  // `gone.mp3` may cause a warning.
  vi.stubGlobal('vantoroDesktop', { project: { pathExists: async (path: string) => path.endsWith('there.png') } });
  const { onStage } = setUp();
  await onStage('addLocalVariable', { name: 'tries' });
  const visibilityCondition = { variableName: 'tries', operator: '>', compareValue: 1 };
  // Each setting gives only the variable, output or file. The missing half is derived from it:
  // `trust` is global and `tries` local, so they lead to `global_var` and `local_var`, and a
  // visibility condition leads to `variable_match`.
  const { entityId, entity, warnings } = await onStage('addEntity', {
    entity: {
      triggerBinding: { outputId: 'yes' },
      dataBinding: { variableName: 'trust' },
      progress: { input: { variableName: 'local:tries' } },
      video: { variableName: 'trust' },
      visual: { backgroundAssetId: 'there.png', clickSoundAssetId: 'gone.mp3' },
      visibilityCondition,
    },
  });
  expect(entity).toMatchObject({
    triggerBinding: { mode: 'output' },
    dataBinding: { sourceType: 'global_var' },
    progress: { input: { sourceType: 'local_var' }, fullValue: { value: 100 } },
    video: { sourceType: 'variable' },
    visual: { backgroundType: 'image' },
    defaultVisibility: 'variable_match',
  });
  expect(warnings).toEqual([expect.stringContaining('gone.mp3')]);
  const update = async (patch: object) => (await onStage('updateEntity', { entityId, patch })).entity;
  // Halves that are stated outright win over derived ones: `none` stays although a variable is
  // named, and in the next step `hidden` stays although a condition comes with it.
  const dataBinding = { variableName: 'tries', sourceType: 'none' };
  expect(await update({ dataBinding })).toMatchObject({ dataBinding });
  expect(await update({ defaultVisibility: 'hidden', visibilityCondition })).toMatchObject({
    defaultVisibility: 'hidden',
  });
  expect(await update({ progress: { fillColor: 'red' }, dataBinding: { suffixText: '!' } })).toMatchObject({
    progress: { fillColor: 'red', input: { variableName: 'local:tries' } },
    dataBinding: { suffixText: '!', variableName: 'tries' },
  });
  // Switches the background to a variable first, so that the file sent next has something to
  // switch back. The video has been reading from a variable since the sticker was added.
  await update({ visual: { backgroundVariableName: 'trust' } });
  const files = { visual: { backgroundAssetId: 'there.png' }, video: { assetId: 'there.png' } };
  expect(await update(files)).toMatchObject({
    visual: { backgroundSourceType: 'asset' },
    video: { sourceType: 'asset' },
  });
});

test('a name that is local and global is made local; deleting the variable takes along what names it', async () => {
  const { onStage, stage } = setUp();
  // The blanks around the name are trimmed, so it now collides with the global `trust`. A bare
  // `trust` is then stored as `local:trust`, with a warning that both exist.
  await onStage('addLocalVariable', { name: ' trust ' });
  expect(await onStage(...mutating('trust'))).toMatchObject({
    receiver: { actionType: 'modify_variable', variableMutation: { variableName: 'local:trust' } },
    warnings: [expect.stringContaining('同名局部+全局')],
  });
  // The prefix selects the global variable. This second receiver must survive the removal below,
  // which leaves one receiver of two, while the bare `trust` in the output's condition counts as
  // the local one and is cleaned away.
  await onStage(...mutating('global:trust'));
  const requiredConditions = [{ variableName: 'trust', operator: '>', value: 1 }];
  await onStage('addOutput', { outputId: 'yes', name: '是', requiredConditions });
  expect(await onStage('removeLocalVariable', { name: 'trust' })).toMatchObject({
    removedReceivers: 1,
    cleanedConditions: 1,
  });
  expect(stage().entities[0]!.receivers).toHaveLength(1);
});

test('an exit without a sticker is told of, but not where a rule, the countdown or a game takes it', async () => {
  const { call, onStage } = setUp();
  const about = (name: string) => expect.stringContaining(`还没有贴片通向出口「${name}」`);
  expect(await onStage('addOutput', { outputId: 'go', name: '走' })).toEqual({
    outputId: 'go',
    warnings: [about('走')],
  });
  // The same connection is made twice: it warns while no sticker triggers `go`, and is silent once
  // the sticker added in between does.
  const connecting = { sourceNodeId: 'ask', sourceHandleId: 'go', targetNodeId: 'b' };
  expect(await call('graph.connectNodes', connecting)).toMatchObject({ warnings: [about('走')] });
  expect(await onStage('addEntity', { entity: { triggerBinding: { outputId: 'go' } } })).not.toHaveProperty('warnings');
  expect(await call('graph.connectNodes', connecting)).not.toHaveProperty('warnings');
  expect(await onStage('removeEntity', { entityId: 'button-no' })).toMatchObject({ warnings: [about('no')] });
  // The health check has to report the same message as the edit did, so the gap can still be found
  // after the warning has passed.
  const { issues } = await call('project.validateProjectHealth');
  expect(issues).toContainEqual(expect.objectContaining({ nodeId: 'ask', message: about('no') }));

  const bare = { outputs: [{ id: 'yes', name: 'yes' }], entities: [] };
  const closed = {
    outputs: [{ id: 'yes', name: 'yes', requiredConditions: [{ variableName: 'gold', operator: '>', value: 0 }] }],
    entities: [{ id: 'button', triggerBinding: { mode: 'output', outputId: 'yes' } }],
  };
  // In every case an exit without a sticker is added and no warning may follow. Three cases have a
  // timeoutSeconds of 0 or more: one with the usual stage, one without stickers, and one whose
  // only button leads to an exit that requires gold above 0. The last has -1, but a dice view is
  // bound to the node.
  for (const [parts, extensions] of [
    [{ timeoutSeconds: 0 }, []],
    [{ timeoutSeconds: 5, stage: bare }, []],
    [{ timeoutSeconds: 5, stage: closed }, []],
    [{ timeoutSeconds: -1 }, ['ask']],
  ] as const) {
    const work = story({ interactions: [choice('ask', ['yes'], parts)] });
    work.runtimeExtensions = extensions.map((nodeId) => {
      const dice = createTestExtension('dice', ['roll']);
      return { ...dice, bindings: [{ id: 'dice', viewId: 'roll', nodeId, config: {}, enabled: true }] };
    });
    const adding = openTestStudio(work).call('stage.addOutput', { nodeId: 'ask', name: '走' });
    expect(await adding).not.toHaveProperty('warnings');
  }
});

test('an animation that players don’t know is told of', async () => {
  const { onStage } = setUp();
  const warningsFor = async (receiver: object) => (await onStage(...receiving(receiver))).warnings;
  // The message has to name the unknown preset and, after it, `wobble`, one of the presets a
  // caller could use instead.
  expect(await warningsFor({ animationPreset: 'bounce_in' })).toEqual([expect.stringMatching(/bounce_in.*wobble/)]);
  expect(await warningsFor({ actions: [{ animationPreset: 'flip' }] })).toBeUndefined();
  expect(await warningsFor({ actionType: 'show_entity', animationPreset: 'none' })).toBeUndefined();
});

test('a press feel that is set twice leaves one set of emitters and one release', async () => {
  const { onStage, stage } = setUp();
  // Both rounds use the id `press`, so the second replaces what the first produced. If it were
  // added instead, there would be four emitters and doubled receivers.
  for (const scale of [0.9, 0.8])
    await onStage(...receiving({ id: 'press', actionType: 'press_feedback', pressFeedback: { scale } }));
  const { emitters, receivers } = stage().entities[0]!;
  expect(emitters.map(({ event }) => event)).toEqual(['press', 'release']);
  // press_feedback is not stored as such: it is turned into a motion under the given id plus a
  // receiver for the release, whose id is derived from the sticker's. An array in toMatchObject
  // must match in length too, so leftovers would fail.
  expect(receivers).toMatchObject([{ id: 'rc-pf-button-yes-up' }, { id: 'press', actionType: 'play_motion' }]);
});

test('a renamed output renames its button; a removed one takes all its connections; a missing one is told', async () => {
  const { onStage, work } = setUp();
  await onStage('addOutput', { outputId: 'go', name: '走' });
  const { entityId } = await onStage('addEntity', {
    entity: { name: '走', triggerBinding: { mode: 'output', outputId: 'go' } },
  });
  // Adding an output under an existing id renames it. The button's text was the old name 「走」, and
  // it follows to 「跑」.
  await onStage('addOutput', { outputId: 'go', name: '跑' });
  const { entities } = await onStage<UniversalStageData>('getStageData', { entityIds: [entityId] });
  expect(entities).toMatchObject([{ visual: { text: '跑' } }]);

  expect(await onStage('removeOutput', { outputId: 'yes' })).toEqual({ success: true });
  // Both connections made in setUp leave through `option-yes`, one in each list, so nothing may
  // remain in either.
  expect(lines([...work().chapters[0]!.connections, ...work().main.globalConnections])).toEqual([]);
  // Removing what is already gone succeeds with one warning rather than being refused, so
  // repeating a removal does no harm.
  expect((await onStage('removeOutput', { outputId: 'yes' })).warnings).toHaveLength(1);
  expect((await onStage('removeEntity', { entityId: 'none' })).warnings).toHaveLength(1);
});
