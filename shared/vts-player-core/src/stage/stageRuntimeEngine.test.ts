/*
 * Drives a real engine through parsed stages and judges it by what it reports, in which order, and
 * by the values it holds afterwards. `play` parses a stage, builds the engine and wires its
 * callbacks to one shared list, `events`, while small builders make receivers, mutations and
 * conditions. The tests send gestures, signals or variable changes and move a fake clock forward
 * by hand, so delays pass without waiting. The list is renewed before each test, and a test may
 * empty or replace it halfway to look at one stretch alone.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { z } from 'zod';
import { UniversalStageDataSchema, type StageEntity, type VariableValue } from '#schema';
import type { StageRuntimeEngineOptions } from './engineOptions.ts';
import { StageRuntimeEngine } from './stageRuntimeEngine.ts';

type StageInput = z.input<typeof UniversalStageDataSchema>;
type EntityInput = NonNullable<StageInput['entities']>[number];
type ReceiverInput = NonNullable<EntityInput['receivers']>[number];

let events: string[];
beforeEach(() => {
  vi.useFakeTimers();
  events = [];
});

/**
 * The callbacks read the variable `events` when they are called, so a test can assign a new array
 * and still hear the engine. `options` is spread last: a test can replace a callback, or pass
 * `undefined` to keep toasts or warnings out of the list.
 */
function play(stage: StageInput, options: Partial<StageRuntimeEngineOptions> = {}) {
  const data = UniversalStageDataSchema.parse(stage);
  const engine = new StageRuntimeEngine({
    stage: data,
    onLog: (level, message) => level === 'warn' && events.push(`warn ${message}`),
    onPlayAudio: (asset) => events.push(asset),
    onOutputTriggered: (id) => events.push(`output ${id}`),
    onToast: (message) => events.push(message),
    onSystemAction: (action, params) => events.push(`${action} ${params?.targetChapterIndex}`),
    ...options,
  });
  // Entities come from the parsed data, with the schema's defaults filled in. They are those of
  // the first stage, even after a call of `updateStage`.
  const entity = (id: string): StageEntity => data.entities.find((candidate) => candidate.id === id)!;
  return { engine, entity, click: (id: string) => engine.handleEntityGesture(entity(id), 'click') };
}

/** A receiver that makes itself heard, so that tests can tell what ran and in which order. */
const sound = (audioAssetId: string, receiver: ReceiverInput = {}): ReceiverInput => ({
  actionType: 'play_audio',
  audioAssetId,
  ...receiver,
});
const on = (listenSignal: string, receiver: ReceiverInput): ReceiverInput => ({ listenSignal, ...receiver });
/**
 * The value defaults to 1; a negative value takes away.
 */
const add = (variableName: string, value: VariableValue = 1) => ({
  actionType: 'modify_variable' as const,
  variableMutation: { variableName, operator: 'add' as const, value },
});
const set = (variableName: string, value: VariableValue) => ({
  actionType: 'modify_variable' as const,
  variableMutation: { variableName, operator: 'set' as const, value },
});
/**
 * The result is meant to be spread into a receiver. Spreading a second one replaces the first
 * condition instead of adding to it; `rule` further down combines several.
 */
const when = (variableName: string, operator: '==' | '>' | '<', compareValue: VariableValue) => ({
  variableCondition: { variableName, operator, compareValue },
});

test('a stage plays from its entrance to an exit', () => {
  const { engine, entity, click } = play(
    {
      localVariables: [{ name: 'hits' }],
      outputs: [{ id: 'won', name: 'Won', requiredConditions: [{ variableName: 'key', operator: '==', value: true }] }],
      entities: [
        {
          id: 'target',
          timeWindow: { from: 1, to: 5 },
          emitters: [{ signalName: 'hit', mutation: { variableName: 'hits' } }],
        },
        {
          id: 'door',
          defaultVisibility: 'hidden',
          triggerBinding: { mode: 'output', outputId: 'won' },
          receivers: [
            {
              listenSourceType: 'variable',
              ...when('hits', '==', 2),
              actionType: 'show_entity',
              animationPreset: 'none',
            },
            { listenSourceType: 'time_elapsed', timeThreshold: 0, ...sound('0 s') },
            { listenSourceType: 'stage_enter', ...sound('enter') },
            on('hit', { ...when('hits', '>', 1), ...sound('second hit') }),
            on('SYS:ENTITY_CREATED:door', sound('created')),
          ],
        },
      ],
    },
    { globalVariables: { key: false } },
  );
  engine.start(100);
  // The time window of the target opens at 1 s, so it is hidden at first and appears once the
  // clock has moved on by 1000 ms.
  expect(engine.isEntityVisible(entity('target'))).toBe(false);
  vi.advanceTimersByTime(1000);
  expect(engine.isEntityVisible(entity('target'))).toBe(true);
  // This click raises `hits` to 1. That is too few for the door, which waits for 2, and for the
  // guard `hits > 1`.
  click('target');
  expect(engine.isEntityVisible(entity('door'))).toBe(false);
  click('target');
  expect(engine.isEntityVisible(entity('door'))).toBe(true);
  // On the second click the variable changes before the signal goes out: the door is shown and
  // reports `created`, and then the guard finds `hits` at 2 and lets `second hit` through.
  expect(events).toEqual(['enter', '0 s', 'created', 'second hit']);

  events = [];
  // The door is visible but its output still needs `key`, so the click ends in a warning and a
  // toast, without an output.
  click('door');
  expect(events).toEqual([expect.stringContaining('warn'), '未满足出口【Won】的前置条件']);
  engine.updateGlobalVariables({ key: true });
  events = [];
  click('door');
  expect(events).toEqual(['已激活蓝图出口: 【Won】', 'output won']);
  engine.dispose();
  // After `dispose` a click has no effect, so the list keeps its two entries. The variables can
  // still be read, the stage's own under the prefix `local:`.
  click('door');
  expect([events.length, engine.getAllVariables()]).toEqual([
    2,
    expect.objectContaining({ 'local:hits': 2, key: true }),
  ]);
});

test('all guards of a signal are judged before its receivers run, and nested signals run to their end first', () => {
  const { engine } = play({
    localVariables: [{ name: 'x' }],
    entities: [
      {
        id: 'e',
        receivers: [
          on('go', { actions: [add('x'), { actionType: 'emit_signal', signalName: ' nested ' }, sound('after')] }),
          on('go', { ...when('x', '==', 1), ...sound('too late') }),
          on(' nested', { ...when('x', '==', 1), ...sound('nested') }),
          on('go', { listenSourceType: 'countdown_end', ...sound('other source') }),
        ],
      },
    ],
  });
  // At this moment `x` is 0, so the second receiver is ruled out although the first one raises `x`
  // to 1 right away. The nested signal is judged when it is sent, finds `x` at 1 and is heard
  // before `after`. Spaces around signal names don't matter, and a receiver with another source
  // stays silent even if it names the signal.
  engine.emitSignal('go');
  expect(events).toEqual(['nested', 'after']);
});

// The delays of a receiver and of its action add up: 2 + 1 gives 3 s. An action doesn't wait for
// the one before it in the list, so `2s` is heard before `3s`.
test('delays count from the start of the pipeline, and the guard only when the receiver is triggered', () => {
  const { engine } = play({
    localVariables: [{ name: 'x' }],
    entities: [
      {
        id: 'e',
        receivers: [
          on('go', { ...when('x', '==', 0), delaySec: 2, actions: [sound('3s', { delaySec: 1 }), sound('2s')] }),
          on('go', sound('single 1s', { delaySec: 1 })),
        ],
      },
    ],
  });
  engine.emitSignal('go');
  // The guard `x == 0` held when the signal was sent. Changing `x` now must not call back what is
  // already waiting.
  engine.setVariable('x', 1);
  // Moves the clock and then takes out what was heard since the last call, so each stretch is
  // judged alone.
  const heardAfter = (ms: number) => (vi.advanceTimersByTime(ms), events.splice(0));
  expect([heardAfter(1000), heardAfter(1000), heardAfter(999), heardAfter(1)]).toEqual([
    ['single 1s'],
    ['2s'],
    [],
    ['3s'],
  ]);
});

test('a pause blocks input and delays, the transport only time, and the game clock only delays', () => {
  // The fake game clock only keeps the engine's listener here, and the test calls it to switch the
  // clock on and off.
  let gameTick!: (reading: { active: boolean }) => void;
  const { engine, click } = play(
    {
      entities: [
        {
          id: 'e',
          emitters: [{ signalName: 'go' }],
          receivers: [on('go', { actions: [sound('now'), sound('later', { delaySec: 1 })] })],
        },
      ],
    },
    { gameClock: { onTick: (listener) => ((gameTick = listener), () => {}) } },
  );
  const heardAfter = (ms: number) => (vi.advanceTimersByTime(ms), events.splice(0));

  engine.pause();
  click('e');
  expect(heardAfter(0)).toEqual([]);
  // A signal that is sent directly gets through a pause, unlike the click before it. Its immediate
  // action runs, while the delayed one keeps its full second until `resume`.
  engine.emitSignal('go');
  expect(heardAfter(5000)).toEqual(['now']);
  engine.resume();
  expect(heardAfter(1000)).toEqual(['later']);

  engine.setTransportPaused(true);
  click('e');
  expect(heardAfter(5000)).toEqual(['now']);
  // Ending a pause must not release what the transport still holds, so nothing is heard in the
  // next 5 s.
  engine.pause();
  engine.resume();
  expect(heardAfter(5000)).toEqual([]);
  engine.setTransportPaused(false);
  expect(heardAfter(1000)).toEqual(['later']);

  gameTick({ active: false });
  click('e');
  expect(heardAfter(5000)).toEqual(['now']);
  gameTick({ active: true });
  expect(heardAfter(1000)).toEqual(['later']);
});

test('an entity stays visible during its exit, and one shown again meanwhile does not vanish', () => {
  const { engine, entity } = play({
    entities: [
      {
        id: 'e',
        receivers: [
          on('hide', { actionType: 'hide_entity' }),
          on('show', { actionType: 'show_entity' }),
          on('SYS:ENTITY_DESTROYED', sound('destroyed')),
        ],
      },
    ],
  });
  const state = () => [engine.isEntityVisible(entity('e')), engine.isEntityExiting('e')];
  // Without a preset of its own, hiding takes 0.3 s. At 299 ms the entity is therefore still
  // visible and at the same time marked as exiting.
  engine.emitSignal('hide');
  vi.advanceTimersByTime(299);
  expect([state(), engine.getEntityExitInfo('e')]).toEqual([[true, true], { preset: 'fade_out', durationSec: 0.3 }]);
  // Showing the entity drops the exit that is under way; otherwise it would vanish 1 ms later and
  // report its destruction.
  engine.emitSignal('show');
  vi.advanceTimersByTime(1000);
  expect([state(), events]).toEqual([[true, false], []]);
  engine.emitSignal('hide');
  vi.advanceTimersByTime(200);
  // A second hide during the exit doesn't start it anew: 200 + 100 ms after the first one the
  // entity is gone.
  engine.emitSignal('hide');
  vi.advanceTimersByTime(100);
  expect([state(), events]).toEqual([[false, false], ['destroyed']]);
  // Hiding what is already hidden must not report a second destruction.
  engine.emitSignal('hide');
  expect([state(), events]).toEqual([[false, false], ['destroyed']]);
});

test('a click runs the emitters and then the binding; the timeout output is not for clicks', () => {
  const bound = (id: string, triggerBinding: EntityInput['triggerBinding']): EntityInput => ({
    id,
    triggerBinding,
    emitters: [{ signalName: 'clicked' }],
  });
  const { click } = play({
    outputs: [{ id: 'timeout', name: 'Timeout' }],
    entities: [
      bound('late', { mode: 'output', outputId: 'timeout' }),
      bound('restart', { mode: 'system', systemAction: 'restart' }),
      { id: 'listener', receivers: [on('clicked', sound('clicked'))] },
      { id: 'back', emitters: [{ signalName: 'back' }] },
      { id: 'chapters', receivers: [on('back', { actionType: 'system_restart', targetChapterIndex: 2 })] },
    ],
  });
  // The emitters of this entity run, hence the first `clicked`, but no output and no toast follow.
  click('late');
  click('restart');
  click('back');
  const restart = '触发系统动作: 【回到起点】';
  // Both ways to restart report the same action. The binding comes with chapter 0, the receiver
  // with its own index of 2.
  expect(events).toEqual(['clicked', 'clicked', restart, 'restart 0', restart, 'restart 2']);
});

test('a choice that is not open hides, or shows as disabled where the theme wants it', () => {
  const stage: StageInput = {
    outputs: [{ id: 'o', name: 'O', requiredConditions: [{ variableName: 'key', operator: '==', value: true }] }],
    entities: [{ id: 'door', triggerBinding: { mode: 'output', outputId: 'o' } }],
  };
  // Builds a new engine for each look. The option is left out when `hides` is undefined, so that
  // the engine's default is tested as well; it has to behave like `true`.
  const look = (key: boolean, hides?: boolean) => {
    const options = { globalVariables: { key }, ...(hides !== undefined && { hidesDisabledOutputs: () => hides }) };
    const { engine, entity } = play(stage, options);
    return [engine.isEntityVisible(entity('door')), engine.isEntityDisabled(entity('door'))];
  };
  expect([look(false), look(false, true)]).toEqual([
    [false, false],
    [false, false],
  ]);
  // When the theme keeps closed choices in sight, `key` decides only whether the door is disabled.
  expect([look(false, false), look(true, false)]).toEqual([
    [true, true],
    [true, false],
  ]);
});

test('receivers that trigger themselves for ever are stopped with one warning; chains that end run in full', () => {
  const { engine } = play({
    localVariables: [{ name: 'runs' }, { name: 'count', defaultValue: 100 }],
    entities: [
      {
        id: 'e',
        receivers: [
          on('loop', { actions: [add('runs'), ...Array(2).fill({ actionType: 'emit_signal', signalName: 'loop' })] }),
          { listenSourceType: 'variable', ...when('count', '<', 100), ...add('count', -1) },
          { listenSourceType: 'variable', ...when('never', '==', 1), ...sound('never') },
        ],
      },
    ],
  });
  engine.emitSignal('loop');
  expect(events).toEqual([expect.stringContaining('触发链')]);
  // The chain is cut after exactly 10,000 runs.
  expect(engine.getVariableValue('runs')).toBe(10_000);
  // The rule waits for `count < 100` and lowers `count`, which leads further into its own
  // condition. It acts once, from 99 to 98, and doesn't repeat itself.
  engine.setVariable('count', 99);
  expect(engine.getVariableValue('count')).toBe(98);
  engine.emitSignal('loop');
  // The limit belongs to a chain and not to the engine: a new signal runs again and earns a
  // warning of its own.
  expect(events).toHaveLength(2);
});

test('a rule for a variable acts once while it holds, keeps its limit, and tries locked ways on after every change', () => {
  const rule = (receiver: ReceiverInput): ReceiverInput => ({
    listenSourceType: 'variable',
    ...when('hits', '>', 2),
    ...receiver,
  });
  // Puts `hits` back to 3 whenever it gets higher. The condition `hits > 2` still holds at 3, so
  // this doesn't end the rule.
  const limit = { variableMutation: { variableName: 'local:hits', operator: 'set' as const, value: 3 } };
  const { engine, click } = play({
    localVariables: ['hits', 'bonus', 'late', 'keys'].map((name) => ({ name })),
    outputs: [{ id: 'door', name: '', requiredConditions: [{ variableName: 'keys', operator: '==', value: 1 }] }],
    entities: [
      { id: 'target', emitters: [{ mutation: { variableName: 'hits' } }] },
      {
        id: 'rules',
        receivers: [
          rule({ actions: [add('bonus'), { actionType: 'modify_variable', ...limit }, sound('won')] }),
          rule({ ...add('late'), delaySec: 1 }),
          rule({ actionType: 'emit_signal', signalName: 'open' }),
          on('open', { ...when('keys', '==', 1), ...sound('creak') }),
          on('open', { actions: [sound('knock'), { actionType: 'trigger_output', targetOutputId: 'door' }] }),
          rule({ actionType: 'set_entity_state', entityState: { opacity: 0.5 } }),
        ],
      },
    ],
  });
  engine.start();
  for (let press = 0; press < 5; press++) click('target');
  // A change that has nothing to do with the rules makes the engine look at them again, but must
  // not repeat their effects.
  engine.updateGlobalVariables({ __countdown_remaining: 9 });
  vi.advanceTimersByTime(2000);
  // The third click makes the condition true. The fourth and fifth raise `hits` to 4 and are set
  // back to 3, while `bonus` and the delayed `late` stay at 1.
  expect(['hits', 'bonus', 'late'].map((name) => engine.getVariableValue(name))).toEqual([3, 1, 1]);
  expect(events.filter((event) => !event.startsWith('warn'))).toEqual(['knock', '未满足出口【door】的前置条件', 'won']);
  events = [];
  // The rule for the opacity still holds, so the next change of a variable brings back the state
  // that was reset.
  engine.resetEntityState('rules');
  engine.setVariable('keys', 1);
  expect(engine.getEntityStateOverride('rules')).toEqual({ opacity: 0.5 });
  engine.updateGlobalVariables({ __countdown_remaining: 8 });
  // The pattern drops toasts and warnings. The guard for `creak` has become true and lets it
  // through once, `knock` isn't repeated, and the exit is tried on both changes, of `keys` and of
  // the countdown.
  expect(events.filter((event) => /^[a-z ]+$/.test(event))).toEqual(['creak', 'output door', 'output door']);
  // Leaving the condition and coming back arms the rule again, so `bonus` is paid a second time.
  engine.setVariable('hits', 0);
  engine.setVariable('hits', 3);
  expect(engine.getVariableValue('bonus')).toBe(2);
});

// The last three columns are the change, the value set and the end. In the first case 250 becomes
// 150 and then 50, after two runs. In the second, -5 becomes 5, 15 and 25, after three.
test.each([
  ['points for levels', '>' as const, 99, -100, 250, [50, 2]],
  ['money for fuel', '<' as const, 20, 10, -5, [25, 3]],
  ['a score that is added up', '>' as const, 0, -1, 1000, [0, 1000]],
])(
  'a rule that uses up what it waits for acts until too little is left: %s',
  (_, operator, limit, change, start, end) => {
    const rule = { listenSourceType: 'variable' as const, ...when('left', operator, limit) };
    const receivers = [{ ...rule, actions: [add('left', change), add('times')] }];
    const { engine } = play({
      localVariables: [{ name: 'left', defaultValue: 50 }, { name: 'times' }],
      entities: [{ id: 'e', receivers }],
    });
    engine.setVariable('left', start);
    expect([engine.getVariableValue('left'), engine.getVariableValue('times')]).toEqual(end);
  },
);

/**
 * The level is raised before the points are paid. That first change makes the engine look at the
 * rules while the points are still 250, and it must not hand out another level for the same
 * hundred.
 */
const levelUp = { actions: [add('level'), add('points', -100)] };
test.each<[string, ReceiverInput]>([
  ['at once', levelUp],
  ['later', { ...levelUp, delaySec: 1 }],
  ['by a signal', { actionType: 'emit_signal', signalName: 'level up' }],
  ['by another rule', set('isUp', 1)],
])('a rule that uses up its points last gives one level for each hundred: %s', (_, rule) => {
  const points = { listenSourceType: 'variable' as const, ...when('points', '>', 99) };
  // The condition on `isUp` replaces the one from `points`, so this receiver waits for the flag
  // alone and clears it at its end.
  const whenUp = { ...points, ...when('isUp', '==', 1), actions: [...levelUp.actions, set('isUp', 0)] };
  const receivers = [{ ...points, ...rule }, on('level up', { ...levelUp, delaySec: 1 }), whenUp];
  const localVariables = ['points', 'level', 'isUp'].map((name) => ({ name }));
  const stage = { localVariables, entities: [{ id: 'e', receivers }] };
  const { engine } = play(stage);
  engine.setVariable('points', 250);
  // Half a second at a time, the same stage is parsed and loaded again and an unrelated variable
  // changes. Neither may lose a delayed payment or start a second one. The 4.5 s are enough for
  // two delays of 1 s.
  for (let second = 0; second < 9; second++) {
    engine.updateStage(UniversalStageDataSchema.parse(stage));
    engine.updateGlobalVariables({ second });
    vi.advanceTimersByTime(500);
  }
  expect([engine.getVariableValue('points'), engine.getVariableValue('level')]).toEqual([50, 2]);
});

/**
 * Joins several results of `when` in one rule, which acts when all of its conditions hold.
 */
const rule = (conditions: ReturnType<typeof when>[], ...actions: ReceiverInput[]) => ({
  listenSourceType: 'variable' as const,
  variableConditions: { conditions: conditions.map((one) => one.variableCondition) },
  actions,
});

test('a workshop with room for 7 planks uses up its wood, whether the wood or the tool comes last', () => {
  const needs = [when('tool', '==', 1), when('wood', '>', 1), when('planks', '<', 7)];
  const saw = rule(needs, add('wood', -2), add('planks'));
  const localVariables = ['tool', 'wood', 'planks'].map((name) => ({ name }));
  const { engine } = play({ localVariables, entities: [{ id: 'e', receivers: [saw] }] });
  // The wood alone does nothing without the tool. Once the tool is there, 10 wood are used up in
  // five runs of 2.
  engine.setVariable('wood', 10);
  engine.setVariable('tool', 1);
  expect(engine.getVariableValue('planks')).toBe(5);
  // Now the wood comes last: two more runs make 5 + 2 = 7 planks, which is also the limit.
  engine.setVariable('wood', 4);
  expect(engine.getVariableValue('planks')).toBe(7);
});

test('a hit costs one of the lives that its rule needs, whatever other rules take or give meanwhile', () => {
  const hurt = rule([when('hit', '==', 1), when('lives', '>', 0)], add('lives', -1));
  const tryAgain = rule([when('lives', '==', 0), when('tries', '>', 0)], add('tries', -1), set('lives', 5));
  const { engine } = play({ localVariables: [{ name: 'hit' }] });
  // `hurt` is listed twice on purpose, so a hit costs two lives, one for each rule.
  const stage = {
    localVariables: [{ name: 'hit' }, { name: 'lives', defaultValue: 5 }, { name: 'tries', defaultValue: 3 }],
    entities: [{ id: 'e', receivers: [hurt, hurt, tryAgain] }],
  };
  // The author adds all this in the simulator.
  engine.updateStage(UniversalStageDataSchema.parse(stage));
  // The rules act when `hit` turns to 1, and the 0 in between arms them again. Two hits take four
  // lives, 5 - 4 = 1, though `lives > 0` goes on holding.
  for (const hit of [1, 0, 1]) engine.setVariable('hit', hit);
  expect(engine.getVariableValue('lives')).toBe(1);
  for (const hit of [0, 1]) engine.setVariable('hit', hit);
  // The last life goes, and `tryAgain` pays one try and sets the lives to 5. Two more are then
  // taken from the new five, which leaves 3.
  expect([engine.getVariableValue('lives'), engine.getVariableValue('tries')]).toEqual([3, 2]);
});

test('a light that a rule puts out after three seconds burns as long the next time', () => {
  const putOut = {
    actionType: 'modify_variable' as const,
    delaySec: 3,
    variableMutation: { variableName: 'lit', operator: 'set' as const, value: 0 },
  };
  const rule = { listenSourceType: 'variable' as const, ...when('lit', '==', 1), ...putOut };
  const { engine } = play({ localVariables: [{ name: 'lit' }], entities: [{ id: 'e', receivers: [rule] }] });
  // The light is read at the end of each second. The delay of 3 s has passed at the third reading,
  // which gives 1, 1, 0. It is lit again at second 4 with the same result, so the changes of
  // `second` neither shorten nor restart the delay.
  const seconds = Array.from({ length: 8 }, (_, second) => {
    if (second % 4 === 0) engine.setVariable('lit', 1);
    engine.updateGlobalVariables({ second });
    vi.advanceTimersByTime(1000);
    return engine.getVariableValue('lit');
  });
  expect(seconds).toEqual([1, 1, 0, 0, 1, 1, 0, 0]);
});

test.each([0, 1])('a rule that pays for an exit pays and leaves once, also after %d s', (delaySec) => {
  const exit = { actionType: 'trigger_output' as const, targetOutputId: 'up', delaySec };
  const rule = { listenSourceType: 'variable' as const, ...when('points', '>', 99) };
  // Stops the transport when the exit is taken, as a host might do. It uses `engine` before the
  // line that declares it, which works because it isn't called until the engine exists.
  const leave = (id: string) => {
    events.push(`output ${id}`);
    engine.setTransportPaused(true);
  };
  const { engine } = play(
    {
      localVariables: [{ name: 'points' }],
      outputs: [{ id: 'up', name: '' }],
      entities: [{ id: 'e', receivers: [{ ...rule, actions: [add('points', -100), exit] }] }],
    },
    { onOutputTriggered: leave, onToast: undefined },
  );
  engine.setVariable('points', 350);
  vi.advanceTimersByTime(1000);
  // With 250 points left the condition still holds, but the rule may not pay again, neither while
  // the exit is waiting for its delay nor after it was taken.
  expect([engine.getVariableValue('points'), events]).toEqual([250, ['output up']]);
});

const emit = (signalName: string) => ({ actionType: 'emit_signal' as const, signalName });
const won = { actions: [add('score', 10), emit('cheer')] };
// In the second case the guard needs `gems`, so the signal sent for `hits` finds no one. When
// `gems` turns to 1, the earlier signal could be tried again and the second rule sends it too;
// together they may count once.
test.each<[string, string, ReceiverInput]>([
  ['variables change on the way', 'other', won],
  ['two rules have sent the signal', 'won', { ...when('gems', '==', 1), ...won }],
])('what rules set off by signals happens once, though %s', (_, second, receiver) => {
  const receivers = [
    { listenSourceType: 'variable' as const, ...when('hits', '==', 3), ...emit('won') },
    { listenSourceType: 'variable' as const, ...when('gems', '==', 1), ...emit(second) },
    on('won', receiver),
    on('cheer', sound('hurray')),
  ];
  const { engine } = play({
    localVariables: ['hits', 'gems', 'score'].map((name) => ({ name })),
    entities: [{ id: 'e', receivers }],
  });
  engine.setVariable('hits', 3);
  engine.setVariable('gems', 1);
  expect([engine.getVariableValue('score'), events]).toEqual([10, ['hurray']]);
});

test('a signal that a rule has sent strikes once: with or without a shield, whatever changes later', () => {
  const exit = { actionType: 'trigger_output' as const, targetOutputId: 'door' };
  // The map gives the name `strike` to all receivers because the first one needs it to send the
  // signal. A receiver's own fields would win.
  const receivers = [
    { listenSourceType: 'variable' as const, ...when('turn', '==', 1), actionType: 'emit_signal' as const },
    on('strike', { ...when('shield', '>', 0), ...add('shield', -1) }),
    on('strike', { ...when('shield', '==', 0), ...add('health', -10) }),
    on('strike', { ...when('keys', '==', 1), ...exit }),
  ].map((receiver) => ({ signalName: 'strike', ...receiver }));
  const { engine } = play(
    {
      localVariables: [{ name: 'turn' }, { name: 'shield', defaultValue: 1 }, { name: 'health', defaultValue: 30 }],
      outputs: [{ id: 'door', name: '' }],
      entities: [{ id: 'e', receivers }],
    },
    { globalVariables: { keys: 0 }, onToast: undefined },
  );
  engine.setVariable('turn', 1);
  for (let second = 0; second < 3; second++) engine.updateGlobalVariables({ second });
  // The shield of 1 takes the blow and drops to 0. From then on the guard of the second receiver
  // would hold, yet the same strike must not reach `health`, which stays at 30.
  expect([engine.getVariableValue('shield'), engine.getVariableValue('health'), events]).toEqual([0, 30, []]);
  // The exit is different: it was locked when the signal came, and it is taken as soon as the key
  // is there.
  engine.updateGlobalVariables({ keys: 1 });
  expect(events).toEqual(['output door']);
});

test('a sticker that a rule lights up for three seconds stays dark afterwards', () => {
  const look = (opacity: number, delaySec = 0) => ({
    actionType: 'set_entity_state' as const,
    entityState: { opacity },
    delaySec,
  });
  const rule = { listenSourceType: 'variable' as const, ...when('hits', '>', 2), actions: [look(1), look(0.2, 3)] };
  const { engine } = play({ localVariables: [{ name: 'hits' }], entities: [{ id: 'lamp', receivers: [rule] }] });
  engine.setVariable('hits', 3);
  const looks = Array.from({ length: 5 }, (_, second) => {
    vi.advanceTimersByTime(1000);
    engine.updateGlobalVariables({ second });
    return engine.getEntityStateOverride('lamp')?.opacity;
  });
  // The look of 0.2 takes over after 3 s, at the third reading. `hits` is still 3, so the rule
  // holds, but later changes must not bring back its first look.
  expect(looks).toEqual([1, 1, 0.2, 0.2, 0.2]);
});

test('copies of a sticker show how much health is left, each for itself, also once the stage was edited', () => {
  const rule = (limit: number, opacity: number) => ({
    listenSourceType: 'variable' as const,
    ...when('health', '<', limit),
    actionType: 'set_entity_state' as const,
    entityState: { opacity },
  });
  const hearts = ['a', 'b'].map((id) => ({ id, receivers: [rule(80, 0.5), rule(20, 0.1)] }));
  const stage = { localVariables: [{ name: 'health', defaultValue: 100 }], entities: hearts };
  const { engine } = play(stage);
  // At 50 the limit of 80 applies and gives 0.5; at 10 the limit of 20 applies as well, and its
  // 0.1 comes on top.
  for (const health of [50, 10]) engine.setVariable('health', health);
  engine.updateStage(UniversalStageDataSchema.parse(stage));
  // The rule for 80 has held all the time. Since the one for 20 no longer does, the look has to go
  // back to 0.5, for both copies.
  engine.setVariable('health', 50);
  expect(hearts.map(({ id }) => engine.getEntityStateOverride(id)?.opacity)).toEqual([0.5, 0.5]);
});

test('a countdown by rules that is stopped and goes on at once keeps its speed', () => {
  const variableConditions = {
    conditions: [when('left', '>', 0), when('on', '==', 1)].map((one) => one.variableCondition),
  };
  const rule = { listenSourceType: 'variable' as const, variableConditions, ...add('left', -1), delaySec: 1 };
  const { engine } = play({
    localVariables: [{ name: 'left', defaultValue: 60 }, { name: 'on' }],
    entities: [{ id: 'e', receivers: [rule] }],
  });
  for (const on of [1, 0, 1]) engine.setVariable('on', on);
  vi.advanceTimersByTime(20_000);
  // In 20 s the value falls by 21: one step a second and a single extra one from switching off and
  // on. Two countdowns side by side would take about 40.
  expect(engine.getVariableValue('left')).toBe(39);
});

test('a clock by rules goes on when another rule sets it back', () => {
  // The clock feeds on its own change of `time`. The second rule sets `time` to 0 in the middle of
  // this, and the clock must take that as a reason to go on, not to stop.
  const receivers = [
    { ...when('time', '<', 999), delaySec: 1, actions: [add('beat'), add('time')] },
    { ...when('beat', '==', 3), actions: [set('beat', 0), set('time', 0), add('foes')] },
  ].map((rule) => ({ listenSourceType: 'variable' as const, ...rule }));
  const localVariables = ['time', 'beat', 'foes'].map((name) => ({ name }));
  const { engine } = play({ localVariables, entities: [{ id: 'e', receivers }] });
  // `time < 999` holds from the beginning, so no change of a variable is needed to set the clock
  // going.
  engine.start();
  vi.advanceTimersByTime(10_000);
  // There is one beat a second, so the third, sixth and ninth second bring a foe each.
  expect(engine.getVariableValue('foes')).toBe(3);
});

test('a stopwatch whose signal starts itself again stays one, though a rule has started it', () => {
  const tick = { actionType: 'emit_signal' as const, signalName: 'tick' };
  // The rule sends the first `tick`, and from then on the receiver sends the next one itself. If
  // the rule sent another whenever `seconds` changes, the stopwatch would split into several and
  // run faster and faster.
  const receivers = [
    { listenSourceType: 'variable' as const, ...when('running', '==', 1), ...tick },
    on('tick', { delaySec: 1, actions: [add('seconds'), tick] }),
  ];
  const { engine } = play({
    localVariables: [{ name: 'running' }, { name: 'seconds' }],
    entities: [{ id: 'e', receivers }],
  });
  engine.setVariable('running', 1);
  vi.advanceTimersByTime(60_000);
  expect(engine.getVariableValue('seconds')).toBe(60);
  // Piled-up delays would show here even if the count of seconds were right.
  expect(vi.getTimerCount()).toBeLessThan(5);
});

test('a lever that is touched again at its target counts once, and tries again what was locked', () => {
  const exit = { actionType: 'trigger_output' as const, targetOutputId: 'door' };
  const { engine, entity } = play(
    {
      localVariables: [{ name: 'pulls' }, { name: 'keys' }],
      outputs: [{ id: 'door', name: '', requiredConditions: [{ variableName: 'keys', operator: '==', value: 1 }] }],
      entities: [
        {
          id: 'lever',
          emitters: [{ event: 'drag_reach_target', signalName: 'pulled', mutation: { variableName: 'pulls' } }],
          receivers: [on('pulled', { actions: [sound('clunk'), exit] })],
        },
      ],
    },
    { onLog: undefined, onToast: undefined },
  );
  const arrive = (isAgain: boolean) =>
    engine.handleEntityMotionStream(entity('lever'), { phase: 'reached_target', isAgain });
  // The first arrival counts the pull and makes the sound, but finds the exit locked for want of
  // `keys`.
  arrive(false);
  engine.setVariable('keys', 1);
  // A repeated arrival may catch up on the exit, without a second pull or `clunk`.
  arrive(true);
  expect([engine.getVariableValue('pulls'), events]).toEqual([1, ['clunk', 'output door']]);
});

test('a lever that came too early leads on when touched again, though others have sent its signal meanwhile', () => {
  const { engine, entity } = play(
    {
      localVariables: [{ name: 'water' }, { name: 'keys' }],
      outputs: [{ id: 'door', name: '', requiredConditions: [{ variableName: 'keys', operator: '==', value: 1 }] }],
      entities: [
        {
          id: 'lever',
          emitters: [{ event: 'drag_reach_target', signalName: 'pump' }],
          receivers: [on('pump', { ...when('water', '==', 1), actionType: 'trigger_output', targetOutputId: 'door' })],
        },
      ],
    },
    { onLog: undefined, onToast: undefined },
  );
  const arrive = (isAgain: boolean) =>
    engine.handleEntityMotionStream(entity('lever'), { phase: 'reached_target', isAgain });
  // With `water` at 0 the guard stops this first arrival before the exit is even tried.
  arrive(false);
  engine.setVariable('water', 1);
  // This time the guard lets the signal through, but the exit is locked. The signal doesn't come
  // from the lever, and it must not use up the lever's own right to try again.
  engine.emitSignal('pump');
  engine.setVariable('keys', 1);
  arrive(true);
  expect(events).toEqual(['output door']);
});

test('media and countdown events reach their own receivers once, and those that listen for the signal by name', () => {
  const takeover = vi.fn<NonNullable<StageRuntimeEngineOptions['onTakeoverAnimation']>>();
  const { engine } = play(
    {
      entities: [
        {
          id: 'e',
          receivers: [
            { listenSourceType: 'media_start', ...sound('media') },
            on('SYS:MEDIA_START', sound('by name')),
            { listenSourceType: 'countdown_tick', ...sound('tick') },
            { listenSourceType: 'countdown_progress', ...sound('progress') },
            { listenSourceType: 'countdown_progress', id: 'stream', actionType: 'stream_opacity' },
            on('SYS:COUNTDOWN_END', sound('end')),
          ],
        },
      ],
    },
    { onTakeoverAnimation: takeover },
  );
  engine.handleMediaStart();
  // With a total of 0 there is no share to work out, so this call brings a tick but no progress.
  // The next one gives 3 / 10 = 0.3.
  engine.handleCountdownTick(3, 0);
  engine.handleCountdownTick(3, 10);
  engine.handleCountdownEnd(10);
  expect(events).toEqual(['media', 'by name', 'tick', 'tick', 'progress', 'end']);
  // The receiver that listens for the signal by name counts too; there is none with
  // `countdown_end` as its source.
  expect(engine.hasCountdownEndReceiver()).toBe(true);
  // The streaming action reaches the host once, through the takeover callback, with the progress
  // in its payload.
  expect(takeover.mock.calls).toEqual([
    [
      expect.objectContaining({
        receiver: expect.objectContaining({ id: 'stream' }),
        payload: expect.objectContaining({ progress: 0.3 }),
      }),
    ],
  ]);
});

test('a drag drives the animations that follow it and ends as a gesture', () => {
  const followed: string[] = [];
  const { engine, entity } = play(
    {
      entities: [
        {
          id: 'handle',
          emitters: [
            { event: 'drag_move', signalName: 'drag' },
            { event: 'drag_reach_target', signalName: 'reached' },
            { event: 'hold_stream', signalName: 'drag' },
          ],
        },
        { id: 'by-id', animated: { listenMotionSignal: 'handle' }, receivers: [on('reached', sound('reached'))] },
        { id: 'by-signal', animated: { listenMotionSignal: 'drag' } },
        {
          id: 'by-receiver',
          receivers: [on('drag', { actions: [{ actionType: 'takeover_animation' }] }), on('drag', sound('signal'))],
        },
      ],
    },
    { onTakeoverAnimation: ({ targetEntityId, payload }) => followed.push(`${targetEntityId} ${payload.progress}`) },
  );
  // A movement is followed by those that name its signal and by the one that names the entity's
  // id. The ordinary receiver for `drag` stays silent, since sounds would otherwise repeat with
  // each movement.
  engine.handleEntityMotionStream(entity('handle'), { phase: 'moving', progress: 0.5 });
  engine.handleEntityMotionStream(entity('handle'), { phase: 'reached_target', progress: 1 });
  // The comparison covers the first three entries, those of the movement; what follows on reaching
  // the target is left open.
  expect(followed.slice(0, 3)).toEqual(['by-signal 0.5', 'by-receiver 0.5', 'by-id 0.5']);
  expect(events).toEqual(['reached']);
  // The array is emptied in place because the callback holds on to this very one.
  followed.length = 0;
  // As a gesture, the same signal name carries a progress of 1 and now reaches the ordinary
  // receiver as well. The follower by id gets nothing.
  engine.handleEntityGesture(entity('handle'), 'hold_stream');
  expect([followed, events]).toEqual([
    ['by-signal 1', 'by-receiver 1'],
    ['reached', 'signal'],
  ]);
});

test('a reset rewinds the run and drops what is pending; story variables go only when new ones are given', () => {
  const onStateChange = vi.fn<() => void>();
  const { engine } = play(
    {
      localVariables: [{ name: 'x', defaultValue: 7 }],
      entities: [{ id: 'e', receivers: [on('go', sound('late', { delaySec: 1 }))] }],
    },
    { globalVariables: { story: 1 }, onStateChange },
  );
  expect(onStateChange).not.toHaveBeenCalled();
  engine.setVariable('x', 1);
  engine.setEntityState('e', { scale: 1.2 });
  // The second call adds to the state and doesn't replace it, so the scale of 1.2 is kept.
  engine.setEntityState('e', { opacity: 0.5 });
  expect(engine.getEntityStateOverride('e')).toEqual({ scale: 1.2, opacity: 0.5 });
  engine.emitSignal('go');
  // Without an argument the story's variables survive, while `x` returns to its default of 7, the
  // entity's state is dropped and the waiting sound is not heard.
  engine.reset();
  vi.advanceTimersByTime(5000);
  expect([engine.getVariableValue('x'), engine.getVariableValue('story'), events]).toEqual([7, 1, []]);
  expect(engine.getEntityStateOverride('e')).toBeUndefined();
  engine.reset({});
  expect(engine.getVariableValue('story')).toBeUndefined();

  onStateChange.mockClear();
  engine.updateGlobalVariables({ story: 2 });
  // The same value again is no change, so the host is told once and not twice.
  engine.updateGlobalVariables({ story: 2 });
  expect(onStateChange).toHaveBeenCalledTimes(1);
});

test('a stage that rewinds itself at a moment starts over from 0', () => {
  const { engine } = play(
    {
      entities: [
        {
          id: 'e',
          receivers: [
            { listenSourceType: 'time_elapsed', timeThreshold: 2, actionType: 'system_retry' },
            { listenSourceType: 'time_elapsed', timeThreshold: 1, ...sound('1s') },
          ],
        },
      ],
    },
    {
      // The host rewinds the engine from within the callback, while the engine is still busy with
      // the moment that set it off. What is left of the old run must not spill into the new one.
      onSystemAction: () => {
        engine.reset();
        engine.start(500);
      },
      onToast: undefined,
    },
  );
  engine.start(500);
  // The first run sounds at 1 s and rewinds at 2 s. The new one counts from 0 again, so its sound
  // is due at 3 s in all.
  vi.advanceTimersByTime(3000);
  expect(events).toEqual(['1s', '1s']);
});
