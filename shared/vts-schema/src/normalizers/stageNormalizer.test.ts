/*
 * Checks that stored stage data of doubtful quality is healed into something the stage schemas
 * accept. Raw literals go through one of the normalizers, and the result is compared directly or
 * first parsed by the schema, which fills in the members that healing leaves out. Identity checks
 * with `toBe` separate a value handed back as it is from an equal copy. The last tests turn to the
 * entities of the loading screen and to the removal of fields that serve the editor.
 */
import { expect, test } from 'vitest';
import { StageEntitySchema, UniversalStageDataSchema } from '../ploq/stage.ts';
import {
  normalizeBootCoverFit,
  normalizeBootRetryVisibility,
  normalizeBootVideoAssetVisibility,
} from './bootEntities.ts';
import { stripEditorOnlyFields, stripStageEditorBackups } from './editorFields.ts';
import {
  normalizeEmitter,
  normalizeReceiver,
  normalizeStageEntity,
  normalizeTransform,
  normalizeTriggerBinding,
  normalizeUniversalStageData,
  normalizeVisual,
} from './stageNormalizer.ts';

/**
 * Freezes a value with everything nested in it. Modules run in strict mode, so a normalizer that
 * wrote to its input at some depth would throw here instead of passing unnoticed.
 */
function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(frozen);
  return value;
}

test('a stage full of unknown and misplaced values reads cleanly, and its input is untouched', () => {
  const raw = frozen({
    version: 2,
    orientation: 'square',
    deviceType: 'watch',
    devicePresetId: 'kept',
    localVariables: {},
    entities: [
      {
        id: 'a',
        type: 'sticker',
        anchorMode: 'sky',
        defaultVisibility: 'shown',
        transform: { x: null, y: 0.1, fixedSize: { width: '9' } },
        visual: { fontSize: '18', nineSlice: { top: 3 } },
        progress: null,
        video: null,
        timeWindow: { from: -4, to: 'end' },
        dataBinding: { sourceType: 'moon', systemTextKey: 'nothing', prefixText: 'HP ' },
        triggerBinding: 'output',
        emitters: [{ event: 'swipe' }, null],
        receivers: [
          {
            actionType: 'mutate_variable',
            timeOperator: '>',
            voiceTargetMode: 'x',
            actions: [{ actionType: 'fly' }, 3],
          },
        ],
      },
      { id: 'b', type: 'polygon', polygonConfig: { points: [{}, {}], glowEffect: { effectType: '?', speed: 9 } } },
    ],
  });
  // The parse is part of the check: it throws if healing leaves a value that the schema rejects,
  // and it supplies the defaults that the expectations below rely on.
  const stage = UniversalStageDataSchema.parse(normalizeUniversalStageData(raw));
  expect(stage).toMatchObject({ version: 1, devicePresetId: 'kept', canvasMode: 'letterbox', outputs: [] });
  expect(stage).not.toHaveProperty('orientation');
  expect(stage).not.toHaveProperty('deviceType');
  const [button, polygon] = stage.entities;
  // The transform shows both stages at work. Healing drops `x: null` and the whole `fixedSize`,
  // because its width is text, and keeps `y: 0.1`; parsing then adds `x: 0` and `w: 0.16`. The
  // font size '18' is text too, so it becomes 14 and isn't converted.
  expect(button).toMatchObject({
    type: 'button',
    anchorMode: 'reference',
    defaultVisibility: 'visible',
    transform: { x: 0, y: 0.1, w: 0.16 },
    visual: { fontSize: 14, borderRadius: 0, nineSlice: { top: 3, left: 12 } },
    progress: { fullValue: { value: 100 } },
    video: { sourceType: 'asset', fit: 'cover', muted: true },
    timeWindow: { from: 0, to: -1 },
    dataBinding: { sourceType: 'none', prefixText: 'HP ' },
    triggerBinding: { mode: 'none' },
    emitters: [{ event: 'click' }, { event: 'click' }],
    receivers: [
      {
        listenSourceType: 'signal',
        actionType: 'modify_variable',
        timeOperator: '>=',
        actions: [{ actionType: 'play_animation' }, { actionType: 'play_animation' }],
      },
    ],
  });
  // Two points are too few for a polygon, so the four default corners replace them. The speed of 9
  // is a readable number and is cut to the upper limit of 5.
  expect(polygon?.polygonConfig).toMatchObject({
    points: [{ name: '左上' }, { name: '右上' }, { name: '右下' }, { name: '左下' }],
    glowEffect: { effectType: 'laser_circuit', speed: 5 },
  });
});

test('healing a complete entity changes nothing', () => {
  const entity = StageEntitySchema.parse({ id: 'a', type: 'progress', progress: {}, receivers: [{ actions: [{}] }] });
  // Parsing has already filled in the defaults here, so a difference would mean that a
  // normalizer's own fallback disagrees with the schema's.
  expect(normalizeStageEntity(entity)).toEqual(entity);
  // A transform without issues comes back as the same object, not as a copy.
  expect(normalizeTransform(entity.transform)).toBe(entity.transform);
});

test('what healing leaves to the record stays as stored', () => {
  // An empty visibility counts as absent for `healPresent`, so it isn't replaced by 'visible'.
  expect(normalizeStageEntity({ defaultVisibility: '' })).toMatchObject({ defaultVisibility: '' });
  // This event is outside the schema's list but is let through on purpose, whereas an unknown one
  // such as 'swipe' becomes 'click'.
  expect(normalizeEmitter({ event: 'rotate_stream' })).toEqual({ event: 'rotate_stream' });
  expect(normalizeReceiver({ timeOperator: '', extra: 1 })).toMatchObject({ timeOperator: '', extra: 1 });
  expect(normalizeUniversalStageData(null)).toBeUndefined();
  // A value that isn't an object gives an empty record without even a type, since the function
  // returns before it sets one.
  expect(normalizeStageEntity(7)).toEqual({});
});

// Each row pairs a raw visual with the members that matter. A missing visual gets a corner radius
// of 4, an existing one without a radius gets 0. A picture wins over a background colour when both
// are stored, and a size of 100 stays because sizes have no upper limit here.
test.each([
  [undefined, { fontColor: '#ffffff', borderRadius: 4 }],
  [{ color: '#f00' }, { fontColor: '#f00', borderRadius: 0 }],
  [{ color: '#f00', fontColor: '#0f0' }, { fontColor: '#0f0' }],
  [
    { mediaAssetPath: 'a.png', backgroundColor: '#000' },
    { backgroundAssetId: 'a.png', backgroundType: 'image' },
  ],
  [{ backgroundColor: '#000' }, { backgroundType: 'color' }],
  [
    { fontSize: 100, normalizeVisual: 0 },
    { fontSize: 100, normalizeVisual: true },
  ],
  [
    { backgroundSourceType: 'x', backgroundVariableName: 3 },
    { backgroundSourceType: 'asset', backgroundVariableName: '' },
  ],
])('the visual %j is healed to %j', (raw, expected) => {
  expect(normalizeVisual(raw)).toMatchObject(expected);
});

// A system trigger needs a known action, otherwise its mode falls back to 'none'. In other modes
// an unknown action is removed and the mode stays, while a known one such as 'retry' is kept even
// though the mode is 'none'.
test.each([
  [{ mode: 'system', systemAction: 'exit' }, { mode: 'none' }],
  [{ mode: 'system' }, { mode: 'none' }],
  [
    { mode: 'output', outputId: 'o1', systemAction: 'exit' },
    { mode: 'output', outputId: 'o1' },
  ],
  [
    { mode: 'none', systemAction: 'retry' },
    { mode: 'none', systemAction: 'retry' },
  ],
])('the trigger %j becomes %j', (raw, expected) => {
  expect(normalizeTriggerBinding(raw)).toEqual(expected);
});

test('polygons keep three points and more, named by position, and any number in a keyframe', () => {
  // Three entries are just enough to be kept, even though two of them are empty. In the first, `x:
  // 3` is limited to 1, while `y: '1'` is text and becomes 0.
  const points = [{ id: 'p', name: 'P', x: 3, y: '1' }, {}, null];
  // The keyframe keeps its single point, as the minimum of three holds only for the polygon
  // itself. A rate of 0.4 rounds to 0 and is then raised to 1, and `other` is lost because the
  // config is rebuilt from known members.
  const polygonConfig = { points, keyframes: [{ time: -1, points: [{}] }, 0], bakeMeta: { sampleFps: 0.4 }, other: 1 };
  expect(normalizeStageEntity({ type: 'polygon', polygonConfig }).polygonConfig).toEqual({
    points: [
      { id: 'p', name: 'P', x: 1, y: 0 },
      { id: 'pt_2', name: '点 2', x: 0, y: 0 },
      { id: 'pt_3', name: '点 3', x: 0, y: 0 },
    ],
    lockPoints: false,
    activePointId: '',
    keyframes: [
      { time: 0, visible: true, points: [{ id: 'pt_1', name: '点 1', x: 0, y: 0 }] },
      { time: 0, visible: true, points: [] },
    ],
    bakeMeta: { refTimeSec: 0, scopeStartSec: 0, scopeEndSec: 0, sampleFps: 1 },
  });
});

test('entities of the default loading screen are healed only while their condition is the template one', () => {
  const condition = { variableName: 'global:__boot_video_url', operator: '!=', compareValue: '', compareType: 'value' };
  const video = {
    id: 'boot-video',
    type: 'video',
    video: { sourceType: 'asset' },
    defaultVisibility: 'variable_match',
    visibilityCondition: condition,
  };
  const healed = normalizeBootVideoAssetVisibility(video);
  expect(healed).toMatchObject({ defaultVisibility: 'visible' });
  expect(healed).not.toHaveProperty('visibilityCondition');
  // One additional member is enough to make the condition differ from the template, and the entity
  // must then come back as the same object.
  const edited = { ...video, visibilityCondition: { ...condition, id: 'mine' } };
  expect(normalizeBootVideoAssetVisibility(edited)).toBe(edited);

  const retry = {
    ...video,
    id: 'boot-retry',
    type: 'button',
    visibilityCondition: { ...condition, variableName: 'global:__boot_error' },
  };
  expect(normalizeBootRetryVisibility(retry).visibilityCondition).toEqual({
    variableName: 'global:__boot_show_retry',
    operator: '==',
    compareValue: true,
  });

  // Only the stored fit 'fill' is expected to change; a cover in nine slices is returned as it is.
  const cover = (imageFit: string) => ({ id: 'boot-cover', type: 'image', visual: { imageFit } });
  expect(normalizeBootCoverFit(cover('fill'))).toEqual(cover('cover'));
  const sliced = cover('nine_slice');
  expect(normalizeBootCoverFit(sliced)).toBe(sliced);
});

test('what only the editor reads is taken out of stickers at every depth, and an extension keeps its settings', () => {
  // The same names as the editor's fields, but inside free settings, where they must survive. The
  // object is used both in a receiver's payload and at the top level.
  const config = { isLocked: true, freeAnchor: 'harbour' };
  const sticker = { id: 'door', transform: {}, visual: {}, receivers: [{ payload: config }] };
  const payload = {
    stages: [
      { entities: [{ ...sticker, isLocked: true, editorHidden: true, freeAnchor: {}, freeTransform: {} }] },
      null,
    ],
    bindings: JSON.parse('[{"__proto__":{"k":2}}]'),
    config,
  };
  const stripped = stripEditorOnlyFields(stripStageEditorBackups(payload));
  // Comparing the JSON text makes the order of members count, and also the own member called
  // `__proto__` that `JSON.parse` creates. A copy made by plain assignment would set the prototype
  // instead and lose that member.
  expect(JSON.stringify(stripped)).toBe(JSON.stringify({ ...payload, stages: [{ entities: [sticker] }, null] }));
});
