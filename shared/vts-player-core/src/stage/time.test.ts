/*
 * Pins down the stage's timing: when an entity is inside its time window, which receivers fire as
 * a tick moves from one time to the next, and whether an entity shows. The tick tests go through
 * `step`, whose defaults start both clocks at 0. Steps within a test share one set of triggered
 * receivers, so their order matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { StageEntitySchema } from '#schema';
import { advanceStageTimeTick, evaluateEntityVisibility, isEntityInTimeWindow, type StageTimeStep } from './time.ts';

const entity = (fields: object) => StageEntitySchema.parse({ id: 'e', ...fields });

test('a time window includes both of its ends', () => {
  const closed = entity({ timeWindow: { from: 2, to: 5 } });
  expect([1.9, 2, 5, 5.01].map((time) => isEntityInTimeWindow(closed, time))).toEqual([false, true, true, false]);
  expect(isEntityInTimeWindow(entity({ timeWindow: { from: 2 } }), 999)).toBe(true);
  // Time 0 lies before the window, yet an entity hidden by default still counts as inside it.
  expect(isEntityInTimeWindow(entity({ timeWindow: { from: 2 }, defaultVisibility: 'hidden' }), 0)).toBe(true);
});

let fired: string[];
let triggeredTimeReceivers: Set<string>;
beforeEach(() => {
  fired = [];
  triggeredTimeReceivers = new Set();
});
const step = (fields: Partial<StageTimeStep>) =>
  advanceStageTimeTick({
    entities: [
      entity({
        receivers: [
          { id: 'at0', listenSourceType: 'time_elapsed', timeThreshold: 0 },
          { id: 'at3', listenSourceType: 'time_elapsed', timeThreshold: 3 },
          { id: 'video3', listenSourceType: 'time_video', timeThreshold: 3 },
        ],
      }),
    ],
    prevElapsed: 0,
    prevVideoRel: 0,
    triggeredTimeReceivers,
    onTriggerReceiver: (_, receiver) => fired.push(receiver.id!),
    ...fields,
  });

test('a time receiver fires once on reaching its threshold, and again only after time moved back', () => {
  expect(step({ prevElapsed: 2.9, nextElapsed: 3 }).hasStateChanged).toBe(true);
  expect(step({ prevElapsed: 3, nextElapsed: 4 }).hasStateChanged).toBe(false);
  expect(fired).toEqual(['at3']);
  // Moving back to 1 re-arms the receiver at 3, even though this step evaluates no receivers.
  step({ prevElapsed: 4, nextElapsed: 1, evaluateReceivers: false });
  // Both clocks pass 3 here: the elapsed time from 1, the video from its default of 0.
  step({ prevElapsed: 1, nextElapsed: 3.5, nextVideoRel: 3.5 });
  expect(fired).toEqual(['at3', 'at3', 'video3']);
});

test('a seek past a threshold does not fire it, nor does the step after it; a threshold of 0 fires only at 0', () => {
  step({ nextElapsed: 5, evaluateReceivers: false });
  // This step begins at 5, already past 3, so the skipped threshold isn't caught up.
  step({ prevElapsed: 5, nextElapsed: 5.1 });
  step({ nextElapsed: 0.1 });
  expect(fired).toEqual([]);
  // Without a next time the clock stays at 0, which fires the threshold of 0; leaving 0 for 0.1
  // did not.
  step({});
  expect(fired).toEqual(['at0']);
});

test('windows follow the video when a step carries its time, unless they are kept on the elapsed time', () => {
  const entities = [entity({ timeWindow: { from: 0, to: 5 } })];
  const times = { entities, prevElapsed: 1, nextElapsed: 2, prevVideoRel: 4, nextVideoRel: 6 };
  // The video goes from 4 to 6 and leaves the window, which ends at 5. The elapsed time, from 1 to
  // 2, stays inside, so the elapsed clock below reports no change.
  expect(step(times)).toMatchObject({ currentTime: 6, hasStateChanged: true });
  expect(step({ ...times, timeWindowClock: 'elapsed' })).toMatchObject({ currentTime: 2, hasStateChanged: false });
  expect(step({ ...times, nextVideoRel: undefined })).toMatchObject({ currentTime: 2, videoRelativeTime: 4 });
  expect(step({ ...times, nextElapsed: -1 }).elapsedTime).toBe(0);
});

test('an entity that leads only to closed outputs is hidden, one with a way out stays', () => {
  const outputs = [
    { id: 'open', name: '', requiredConditions: [], variableEffects: [] },
    {
      id: 'closed',
      name: '',
      requiredConditions: [{ variableName: 'x', operator: '==' as const, value: 1 }],
      variableEffects: [],
    },
  ];
  const toOutputs = (...ids: string[]) =>
    entity({
      receivers: ids.map((targetOutputId) => ({ actions: [{ actionType: 'trigger_output', targetOutputId }] })),
    });
  const isVisible = (candidate: ReturnType<typeof entity>, override?: boolean) =>
    evaluateEntityVisibility(candidate, 0, override, () => false, { hideDisabledOutputs: true, outputs });
  // The callback fails every condition, so 'closed' is shut while 'open' has none to meet. An
  // unknown output, or none at all, doesn't hide the entity.
  expect([['closed'], ['closed', 'open'], ['gone'], []].map((ids) => isVisible(toOutputs(...ids)))).toEqual([
    false,
    true,
    true,
    true,
  ]);
  // An override of true wins over the hiding for closed outputs.
  expect(isVisible(toOutputs('closed'), true)).toBe(true);
  expect(isVisible(entity({ defaultVisibility: 'variable_match', visibilityCondition: { variableName: 'x' } }))).toBe(
    false,
  );
});
