/*
 * Pins down how stage values are looked up and turned into something to show. A table covers
 * reading variables by scoped or bare name; the rest covers the fill of progress bars, the signals
 * of a button press and the limits of countdown values.
 */
import { expect, test } from 'vitest';
import { StageSignalEmitterSchema, StageSignalReceiverSchema } from './ploq/stage-behaviour.ts';
import { StageProgressConfigSchema } from './ploq/stage.ts';
import {
  buildCountdownVariables,
  expandPressFeedback,
  readStageVariable,
  resolveStageProgress,
  resolveStageProgressFillGeometry,
  type ReadStageVariableOptions,
} from './stage-values.ts';

const both = { 'local:score': 1, 'global:score': 2 };
const pair = { local: new Map([['x', 1]]), global: { x: 2 } };

// With no scope given, a bare name reads the local value first, and a stored null counts as found,
// so `n` does not go on to the global 5. `toString` must not reach the inherited method. A name
// listed as read-only global skips the local value: `x` gives 2 instead of 1, and `local:x` gives
// undefined unless aliases are allowed.
test.each<[string, ReadStageVariableOptions, unknown]>([
  ['score', { variables: both }, 1],
  ['score', { variables: both, scope: 'global' }, 2],
  ['global:score', { variables: both, defaultScope: 'local' }, 2],
  // The local key claims the name, so the bare one does not stand for the global variable.
  ['global:hp', { variables: { 'local:hp': 3, hp: 7 } }, undefined],
  ['global:hp', { variables: { hp: 7 } }, 7],
  ['global:hp', { variables: { hp: 7 }, allowUnscopedFallback: false }, undefined],
  ['n', { variables: { 'local:n': null, 'global:n': 5 } }, null],
  ['toString', { variables: {} }, undefined],
  ['local:', { variables: { '': 1 } }, undefined],
  ['x', pair, 1],
  ['global:x', pair, 2],
  ['local:y', pair, undefined],
  ['x', { ...pair, readOnlyGlobalVariables: ['global:x'] }, 2],
  ['local:x', { ...pair, readOnlyGlobalVariables: ['x'] }, undefined],
  ['local:x', { ...pair, readOnlyGlobalVariables: ['x'], allowReadOnlyAliases: true }, 2],
  ['local:__boot_progress', { variables: { 'local:__boot_progress': 1 } }, undefined],
])('%s in %j is %j', (name, options, expected) => {
  expect(readStageVariable(name, options)).toBe(expected);
});

test('a progress bar is as full as its values say, and empty while they are no usable numbers', () => {
  const progress = (value: number, full: number, fields: object = {}) =>
    resolveStageProgress(StageProgressConfigSchema.parse({ input: { value }, fullValue: { value: full }, ...fields }));
  expect(progress(50, 200)).toEqual({ ratio: 0.25, valid: true });
  expect(progress(50, 200, { reverse: true }).ratio).toBe(0.75);
  expect(progress(300, 200).ratio).toBe(1);
  expect(progress(1, 0)).toEqual({ ratio: 0, valid: false });
  // `fields` is spread last and replaces the whole input; no variables are passed, so `gone` has
  // no value.
  expect(progress(0, 1, { input: { sourceType: 'local_var', variableName: 'gone' } }).valid).toBe(false);
  expect(resolveStageProgressFillGeometry('bottom_to_top', 0.25)).toEqual({
    left: 0,
    top: 0.75,
    width: 1,
    height: 0.25,
  });
  // NaN counts as a ratio of 0, so the fill has no width and starts at the right edge.
  expect(resolveStageProgressFillGeometry('right_to_left', Number.NaN)).toEqual({
    left: 1,
    top: 0,
    width: 0,
    height: 1,
  });
});

test('a press feel becomes ordinary emitters and motion receivers', () => {
  // The third argument is the look at rest, to which the release motion returns: '#222' while
  // pressed, '#999' after.
  const { emitters, receivers } = expandPressFeedback(
    'btn',
    { backgroundColor: '#222', repeat: { enabled: true, intervalMs: 150 } },
    { backgroundColor: '#999' },
  );
  expect(emitters.map((emitter) => StageSignalEmitterSchema.parse(emitter))).toMatchObject([
    { id: 'em-pf-btn-down', event: 'press', signalName: 'PF:btn:down' },
    { id: 'em-pf-btn-up', event: 'release', signalName: 'PF:btn:up' },
    { id: 'em-pf-btn-rep', event: 'hold_stream', signalName: 'PF:btn:rep', intervalMs: 150 },
  ]);
  const motions = receivers.map((receiver) => StageSignalReceiverSchema.parse(receiver).motionSpec);
  expect(motions).toMatchObject([
    { kind: 'spring', channels: { scale: { to: 0.92 }, backgroundColor: { to: '#222' } }, fill: 'hold' },
    { kind: 'spring', channels: { scale: { to: 1 }, backgroundColor: { to: '#999' } }, fill: 'none' },
  ]);

  // Without a resting look there is no colour to return to, so the release restores only the
  // scale; without `repeat` there is no hold emitter.
  const plain = expandPressFeedback('btn', { backgroundColor: '#222' });
  expect(plain.emitters).toHaveLength(2);
  expect(plain.receivers[1]!.motionSpec!.channels).toEqual({ scale: { to: 1 } });
});

test('countdown values are never negative or missing', () => {
  // The negative -3 is raised to 0, and the text 'x' also becomes 0.
  expect(buildCountdownVariables(-3, 'x')).toEqual({ __countdown_remaining: 0, __countdown_total: 0 });
});
