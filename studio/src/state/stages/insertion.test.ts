/*
 * Checks what happens to names and sizes when a preset's contents are added to a stage. Each test
 * inserts small handwritten presets and compares the entities, outputs and variables that result.
 * Inserted items come after those already there, so the tests find the second copy by its
 * position. References within a preset must follow its new names, while references to anything
 * outside it must stay as they are.
 */
import { expect, test } from 'vitest';
import { EMPTY_UNIVERSAL_STAGE } from '#core';
import { appendStageDataContents } from './insertion.ts';

// Written by hand: no transforms, no looks.
const preset = {
  orientation: 'landscape',
  localVariables: [{ name: 'taps' }],
  outputs: [{ id: 'o1', name: '左' }],
  entities: [
    { id: 'frame', type: 'canvas' },
    {
      id: 'door',
      anchorMode: 'canvas',
      anchorCanvasId: 'frame',
      timelineTrackId: 'frame',
      animated: { listenMotionSignal: 'frame' },
      triggerBinding: { mode: 'output', outputId: 'o1' },
      emitters: [{ id: 's', signalName: 'ENDING:door' }],
      receivers: [
        {
          listenSignal: 'SYS:ENTITY_CREATED:frame',
          actions: [{ targetOutputId: 'o1' }, { targetOutputId: 'o9', motionSpec: { target: 'frame' } }],
        },
      ],
    },
  ],
};

test('a preset inserted twice in one moment is wired to itself each time', () => {
  const stage = appendStageDataContents(appendStageDataContents(EMPTY_UNIVERSAL_STAGE, preset), preset);
  const { entities, outputs, localVariables } = stage;
  // Two copies of two entities, one output and one variable make 8 items, so a size of 8 means
  // that no ID occurs twice, not even across the three lists.
  expect(new Set([...entities, ...outputs, ...localVariables].map(({ id }) => id)).size).toBe(8);
  expect(stage.orientation).toBeUndefined();

  // The first copy takes entities 0 and 1 and output 0, so these are the IDs of the second copy.
  const [frame, door, output] = [entities[2]!.id, entities[3]!.id, outputs[1]!.id];
  // IDs are also replaced inside signal names, after the `ENDING:` and `SYS:ENTITY_CREATED:`
  // prefixes. The preset has no output `o9`, so that reference must survive unchanged.
  expect(entities[3]).toMatchObject({
    transform: { x: 0 },
    anchorCanvasId: frame,
    timelineTrackId: frame,
    animated: { listenMotionSignal: frame },
    triggerBinding: { outputId: output },
    emitters: [{ id: `${door}-s1`, signalName: `ENDING:${door}` }],
    receivers: [
      {
        listenSignal: `SYS:ENTITY_CREATED:${frame}`,
        actions: [{ targetOutputId: output }, { targetOutputId: 'o9', motionSpec: { target: frame } }],
      },
    ],
  });
});

test('a preset acts by itself, also when its names are taken on the stage', () => {
  const requiredConditions = [{ variableName: 'opened', operator: '>', value: 0 }];
  const variableEffects = [{ variableName: 'opened', operator: '=', value: 1 }];
  const chest = {
    localVariables: [{ name: 'opened' }],
    outputs: [{ id: 'o', name: '', requiredConditions, variableEffects }],
    entities: [
      { id: 'chest', emitters: [{ signalName: '信号_1', mutation: { variableName: 'local:opened' } }] },
      { id: 'coin', receivers: [{ listenSignal: ' 信号_1 ' }, { listenSignal: '天黑' }] },
      {
        id: 'score',
        dataBinding: { sourceType: 'global_var', variableName: 'opened' },
        video: { sourceType: 'variable', variableName: 'opened' },
        visual: { backgroundSourceType: 'variable', backgroundVariableName: 'local:opened' },
      },
    ],
  };
  const once = appendStageDataContents(EMPTY_UNIVERSAL_STAGE, chest);
  expect(once.entities[0]!.emitters).toMatchObject([{ signalName: '信号_1' }]);
  // The first insertion took `opened` and `信号_1`, so the second has to rename its variable and its
  // signal.
  const { entities, localVariables, outputs } = appendStageDataContents(once, chest);
  expect(localVariables.map(({ name }) => name)).toEqual(['opened', 'opened_2']);
  expect(outputs[1]).toMatchObject({ requiredConditions: [{ variableName: 'opened_2' }], variableEffects });
  // The receiver's signal matches despite the spaces around it and is renamed with its emitter.
  // Nothing in the preset emits `天黑`, so it keeps its name. Of the three bindings, only the one
  // with the `local:` prefix follows the renamed variable.
  expect(entities.slice(3)).toMatchObject([
    { emitters: [{ signalName: '信号_2', mutation: { variableName: 'local:opened_2' } }] },
    { receivers: [{ listenSignal: '信号_2' }, { listenSignal: '天黑' }] },
    {
      dataBinding: { variableName: 'opened' },
      video: { variableName: 'opened' },
      visual: { backgroundVariableName: 'local:opened_2' },
    },
  ]);
});

test("a preset's signals are its own where it hears them itself, else they reach the stage", () => {
  const stage = appendStageDataContents(EMPTY_UNIVERSAL_STAGE, {
    entities: [{ id: 'door', receivers: [{ listenSignal: '开门' }, { listenSignal: '拖动' }] }],
  });
  const slider = { id: 'slider', emitters: [{ signalName: '开门' }, { signalName: '拖动' }] };
  const follower = { id: 'follower', animated: { listenMotionSignal: '拖动' } };
  const [, sender, listener] = appendStageDataContents(stage, { entities: [slider, follower] }).entities;
  // The stage already listens for both signals. The preset's follower hears `拖动`, so that one is
  // renamed for both sender and follower, and the door no longer reacts to it. Nothing in the
  // preset hears `开门`, so it keeps its name and reaches the door.
  expect(sender!.emitters.map(({ signalName }) => signalName)).toEqual(['开门', '拖动_2']);
  expect(listener!.animated!.listenMotionSignal).toBe('拖动_2');
});

test('fonts and borders look as large in another frame', () => {
  const phone = { baseWidth: 844, baseHeight: 390 };
  const looks = [
    { fontSize: 20, borderWidth: 1 },
    { fontSize: 20, borderWidth: 1, normalizeVisual: false },
  ];
  const entities = looks.map((visual, index) => ({ id: `text-${index}`, type: 'text', visual }));
  const stage = { ...EMPTY_UNIVERSAL_STAGE, baseWidth: 1920, baseHeight: 1080 };
  const inserted = appendStageDataContents(stage, { ...phone, entities }).entities;
  // The heights give the factor 1080 / 390 ≈ 2.769, so 20 becomes 55.38 and 1 becomes 2.77. The
  // widths would give only about 2.275. With `normalizeVisual: false` the numbers stay as they
  // are.
  expect(inserted.map(({ visual }) => [visual.fontSize, visual.borderWidth])).toEqual([
    [55.38, 2.77],
    [20, 1],
  ]);
});

test('what is no stage inserts nothing', () => {
  // The call must sit in a function, so that `expect` can catch the error.
  expect(() => appendStageDataContents(EMPTY_UNIVERSAL_STAGE, 'stage')).toThrow('预制件没有有效的画面编排数据');
});
