/*
 * Pins down how the stage schemas turn stored records into complete data, by parsing small records
 * and comparing the results. Readable records go through `parse`, which throws at the first call
 * that meets an issue; unreadable ones go through `issuesOf`, which flattens each issue into a
 * dotted path and a code. `toMatchObject` checks only the keys it is given, while `toEqual`
 * compares the whole value, so a default added to a schema can break the latter alone.
 */
import { expect, test } from 'vitest';
import type { z } from 'zod';
import {
  StageAnimatedPropsSchema,
  StageDraggableConfigSchema,
  StagePolygonConfigSchema,
  FlowGlowConfigSchema,
} from './stage-animation.ts';
import { StageSignalEmitterSchema, StageSignalReceiverSchema } from './stage-behaviour.ts';
import { StageMotionSpecSchema, StagePressFeedbackSchema } from './stage-motion.ts';
import { StageEntitySchema, UniversalStageDataSchema } from './stage.ts';

/** The places and kinds of what a record cannot read. */
const issuesOf = (schema: z.ZodType, value: unknown) =>
  schema.safeParse(value).error?.issues.map(({ path, code }) => [path.join('.'), code]) ?? [];

test('a stage and an entity that store nothing come out complete', () => {
  expect(UniversalStageDataSchema.parse({})).toEqual({
    version: 1,
    localVariables: [],
    entities: [],
    outputs: [],
    canvasMode: 'letterbox',
    bgNaturalRatio: 0,
  });
  // The id is the one field given here because it has no default; a record without it is reported
  // as an issue in a later test.
  const entity = StageEntitySchema.parse({ id: 'a' });
  expect(entity).toMatchObject({
    type: 'button',
    anchorMode: 'reference',
    zIndex: 10,
    transform: { x: 0, y: 0, w: 0.16, h: 0.06, rotation: 0, lockAspectRatio: true },
    visual: { fontColor: '#f1f5f9', borderRadius: 4, nineSlice: { top: 12, right: 12, bottom: 12, left: 12 } },
    dataBinding: { sourceType: 'none', variableName: '', prefixText: '', suffixText: '' },
    triggerBinding: { mode: 'none' },
  });
  // `toMatchObject` above ignores surplus keys, so the optional fields that must stay absent need
  // checks of their own.
  expect(entity).not.toHaveProperty('styleInherit');
  expect(entity.visual).not.toHaveProperty('backgroundSourceType');
});

// Changes one parsed record in place and then looks at another. A default handed out by reference
// would carry the change over, also at depth, hence the nested `nineSlice`.
test('defaults are never shared between records', () => {
  const [first, second] = [StageEntitySchema.parse({ id: 'a' }), StageEntitySchema.parse({ id: 'b' })];
  first.emitters.push(StageSignalEmitterSchema.parse({}));
  first.visual.nineSlice.top = 99;
  expect(second).toMatchObject({ emitters: [], visual: { nineSlice: { top: 12 } } });
  const polygon = StagePolygonConfigSchema.parse({});
  polygon.points[0]!.x = 0.5;
  expect(StagePolygonConfigSchema.parse({}).points[0]).toEqual({ id: 'pt_1', name: '左上', x: 0, y: 0 });
});

test('numbers of a record move into their ranges', () => {
  const entity = {
    id: 'a',
    transform: { x: ' 0.2 ', y: 0.8, w: -1, rotation: 400 },
    timeWindow: { from: -3, to: -5 },
    visual: { fontSize: 100, lineClamp: 2.5 },
    draggable: { targetZone: { overlapThreshold: 0 }, damping: { corridorHalfWidth: 0 }, radialPivot: { pivotX: -8 } },
    polygonConfig: { bakeMeta: { sampleFps: 14.5 } },
    receivers: [{ targetChapterIndex: 3.7, streamAudioVarispeedConfig: { pitchRange: { min: 2 } } }],
    emitters: [{ intervalMs: 150.6 }],
  };
  // Values are clamped, not wrapped: a rotation of 400 becomes 360, not 40. Text with spaces
  // around a number is read as that number. Integer fields also round, so 14.5 gives 15 and 3.7
  // gives 4. The lower limit differs within `timeWindow`: `from` stops at 0, `to` at -1.
  expect(StageEntitySchema.parse(entity)).toMatchObject({
    transform: { x: 0.2, y: 0.5, w: 0, rotation: 360 },
    timeWindow: { from: 0, to: -1 },
    visual: { fontSize: 72, lineClamp: 3 },
    draggable: {
      targetZone: { overlapThreshold: 0.1 },
      damping: { corridorHalfWidth: 0.001 },
      radialPivot: { pivotX: -5 },
    },
    polygonConfig: { bakeMeta: { sampleFps: 15 } },
    receivers: [
      {
        targetChapterIndex: 4,
        streamAudioVarispeedConfig: { mode: 'loop_friction', pitchRange: { min: 1, max: 2 }, decayMs: 120 },
      },
    ],
    emitters: [{ intervalMs: 151 }],
  });
});

test('what cannot be read is an issue at its place', () => {
  const entity = {
    referenceRatio: -1,
    canvasConfig: { orientation: '45' },
    styleInherit: null,
    timelineTrackId: null,
    transform: { x: '', fixedSize: { width: '100', height: 40 } },
    emitters: [{ event: 'time_reach' }],
  };
  // The order matters, because `toEqual` compares the lists position by position.
  // `timelineTrackId: null` is accepted and so missing here, unlike `styleInherit: null`. An empty
  // string is no number for `transform.x`, and `fixedSize.width` refuses even the text "100".
  expect(issuesOf(StageEntitySchema, entity)).toEqual([
    ['id', 'invalid_type'],
    ['referenceRatio', 'too_small'],
    ['canvasConfig.orientation', 'invalid_value'],
    ['styleInherit', 'invalid_type'],
    ['transform.x', 'invalid_type'],
    ['transform.fixedSize.width', 'invalid_type'],
    ['emitters.0.event', 'invalid_value'],
  ]);
});

test('a receiver and its payloads fill in what is left out', () => {
  const receiver = StageSignalReceiverSchema.parse({
    motionSpec: { spring: {}, loop: { count: 2.4 }, steps: [{ atSec: 5000, spec: {} }] },
    pressFeedback: { repeat: {} },
    payload: { own: null },
    actions: [{}],
  });
  // Serves for the outer motion and its step alike, since the outer schema spreads the leaf's
  // fields. Steps alone don't change `kind`: it stays "tween".
  const leaf = { kind: 'tween', target: 'self', channels: {}, durationSec: 0.3, fill: 'none', interrupt: 'blend' };
  expect(receiver).toMatchObject({
    listenSourceType: 'signal',
    actionType: 'play_animation',
    animationPreset: 'squash',
    streamOpacityRange: { min: 0, max: 1 },
    streamRotationRange: { startDeg: 0, targetDeg: 90 },
    payload: { own: null },
  });
  expect(receiver.motionSpec).toEqual({
    ...leaf,
    spring: { stiffness: 320, damping: 22, mass: 1 },
    loop: { count: 2, yoyo: false },
    steps: [{ atSec: 3600, spec: leaf }],
  });
  expect(receiver.pressFeedback).toEqual({ scale: 0.92, repeat: { enabled: false, intervalMs: 200 } });
  // Action items share only the common field groups with receivers; the stream settings belong to
  // the receiver itself.
  expect(receiver.actions[0]).not.toHaveProperty('streamAudioSteps');
});

test('a motion knows its channels, and timelines do not nest', () => {
  const channels = { x: { to: 4, keyframes: [[0, 1]] }, scale: { from: 1, to: 2 } };
  expect(Object.keys(StageMotionSpecSchema.parse({ channels }).channels)).toEqual(['x', 'scale']);
  const broken = {
    channels: { width: { to: 1 } },
    steps: [{ spec: { kind: 'timeline', channels: { x: { keyframes: [[0, 1, 2]] } } } }],
  };
  // A step's `kind` has no "timeline", which is what prevents nesting. `atSec` has no default, so
  // leaving it out is an issue.
  expect(issuesOf(StageMotionSpecSchema, broken)).toEqual([
    ['channels.width', 'invalid_key'],
    ['steps.0.atSec', 'invalid_type'],
    ['steps.0.spec.kind', 'invalid_value'],
    ['steps.0.spec.channels.x.keyframes.0', 'too_big'],
  ]);
  // The empty-record fallback covers only a missing `channels`; null still reaches the record
  // schema and fails there.
  expect(issuesOf(StageMotionSpecSchema, { channels: null })).toEqual([['channels', 'invalid_type']]);
});

test.each([
  [StageDraggableConfigSchema, { type: 'translate', reboundMode: 'on_miss', reboundDurationSec: 0.25 }],
  [StageAnimatedPropsSchema, { format: 'lottie', autoplay: true, endBehavior: 'loop', listenMotionSignal: '' }],
  [FlowGlowConfigSchema, { enabled: true, effectType: 'laser_circuit', strokeWidth: 2.5, fillOpacity: 0.12 }],
  [StagePressFeedbackSchema, { scale: 0.92 }],
])('an optional configuration starts from an empty record', (schema, expected) => {
  expect(schema.parse({})).toMatchObject(expected);
});

test('what older works say of a draggable sticker stands for the newer fields that they lack', () => {
  const read = (drag: object) => StageDraggableConfigSchema.parse(drag);
  expect([read({ reboundOnRelease: false }).reboundMode, read({ reboundMode: 'always' }).reboundMode]).toEqual([
    'none',
    'always',
  ]);
  const turn = (radialPivot: object) => {
    const { direction, maxAngleDeg } = read({ radialPivot }).radialPivot!;
    return [direction, maxAngleDeg];
  };
  // The turn is -45 - 0 = -45. Its sign gives the direction and its size the maximum angle,
  // filling both missing fields.
  expect(turn({ targetAngleDeg: -45 })).toEqual(['counter_clockwise', 45]);
  expect(turn({ targetAngleDeg: -45, direction: 'clockwise', maxAngleDeg: 90 })).toEqual(['counter_clockwise', 45]);
  // A stored maximum other than 90 counts as deliberate, so both stored values win over the
  // derived ones.
  expect(turn({ targetAngleDeg: -90, direction: 'clockwise', maxAngleDeg: 270 })).toEqual(['clockwise', 270]);
  expect(turn({ targetAngleDeg: 120 })).toEqual(['clockwise', 120]);
  expect(turn({ targetAngleDeg: 120, direction: 'clockwise', maxAngleDeg: 90 })).toEqual(['clockwise', 120]);
  // The target is negative, but the turn is -30 - (-90) = 60, so the direction stays clockwise and
  // only the missing maximum is derived.
  expect(turn({ startAngleDeg: -90, targetAngleDeg: -30, direction: 'clockwise' })).toEqual(['clockwise', 60]);
  expect(turn({ targetAngleDeg: -90, direction: 'counter_clockwise', maxAngleDeg: 180 })).toEqual([
    'counter_clockwise',
    180,
  ]);
});
