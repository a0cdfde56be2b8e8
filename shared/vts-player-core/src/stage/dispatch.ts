/*
 * Turns events on a stage into calls of the host's callbacks. Gestures and media events emit
 * signals by name; a broadcast finds the receivers that answer a name, judges their guards and
 * runs them. Variable receivers answer no signal and are checked by a separate pass. The functions
 * keep no state between calls: running, delaying, mutating and logging are all left to the
 * callbacks.
 */
import {
  STAGE_SYSTEM_SIGNALS,
  type StageEmitterEvent,
  type StageEntity,
  type StageListenSourceType,
  type StageSignalEmitter,
  type StageSignalReceiver,
  type UniversalStageData,
} from '#schema';
import type { DelayHandler, LogHandler, MutationHandler, ReceiverRunner } from './callbacks.ts';
import {
  conditionsOf,
  evaluateStageReceiverGuard,
  judgeNamedConditions,
  namesVariable,
  type ConditionGroupJudge,
  type ConditionJudge,
} from './conditions.ts';
import { dispatchContinuousMotionStream, type TakeoverHandler } from './streams.ts';

/** The built-in signal to which each of these receiver sources listens. Time and variable receivers listen to none. */
const SIGNAL_OF_SOURCE: Partial<Record<StageListenSourceType, string>> = {
  countdown_start: STAGE_SYSTEM_SIGNALS.COUNTDOWN_START,
  countdown_tick: STAGE_SYSTEM_SIGNALS.COUNTDOWN_TICK,
  countdown_progress: STAGE_SYSTEM_SIGNALS.COUNTDOWN_PROGRESS,
  countdown_end: STAGE_SYSTEM_SIGNALS.COUNTDOWN_END,
  media_start: STAGE_SYSTEM_SIGNALS.MEDIA_START,
  media_end: STAGE_SYSTEM_SIGNALS.MEDIA_END,
  stage_enter: STAGE_SYSTEM_SIGNALS.STAGE_ENTER,
};

/**
 * Only the source `signal` uses the authored name, trimmed like the broadcast's own. Other sources
 * go through the table, and one that isn't in it gives undefined, which equals no signal.
 */
function answersSignal(receiver: StageSignalReceiver, signal: string): boolean {
  const source = receiver.listenSourceType ?? 'signal';
  return (source === 'signal' ? receiver.listenSignal?.trim() : SIGNAL_OF_SOURCE[source]) === signal;
}

/**
 * Runs every receiver of a signal whose guard holds. All guards are judged before the first receiver runs. `onRefused`
 * gets the others, and whether one with a guard runs in their place.
 */
export function broadcastStageSignal(
  entities: readonly StageEntity[],
  signalName: string,
  evaluateCondition: ConditionJudge,
  runReceiver: ReceiverRunner,
  evaluateMultiCondition?: ConditionGroupJudge,
  onRefused?: (entity: StageEntity, receiver: StageSignalReceiver, isAnswered: boolean) => void,
): void {
  const signal = signalName.trim();
  // A blank name would otherwise match receivers whose own name is blank.
  if (!signal) return;
  const passes = (receiver: StageSignalReceiver) =>
    evaluateStageReceiverGuard(receiver, evaluateCondition, evaluateMultiCondition);
  // Judging is a pass of its own, so a variable written by one receiver can't change whether
  // another one passes in the same broadcast.
  const judged = entities.flatMap((entity) => {
    const receivers = entity.receivers?.filter((receiver) => answersSignal(receiver, signal)) ?? [];
    return receivers.map((receiver) => ({ entity, receiver, passes: passes(receiver) }));
  });
  // A receiver without a named condition doesn't count as an answer, even though it runs.
  const isAnswered = judged.some(({ receiver, passes }) => passes && conditionsOf(receiver).length > 0);
  for (const { entity, receiver, passes } of judged) {
    if (passes) runReceiver(entity, receiver, true);
    else onRefused?.(entity, receiver, isAnswered);
  }
}

/** Runs every variable receiver whose conditions hold now, whether or not they held before. */
export function checkStageVariableWatchers(
  entities: readonly StageEntity[],
  evaluateCondition: ConditionJudge,
  runReceiver: ReceiverRunner,
): void {
  for (const entity of entities) {
    for (const receiver of entity.receivers ?? []) {
      // Each receiver is judged right before it may run, unlike in a broadcast, so what an earlier
      // one wrote can count for a later one.
      if (receiver.listenSourceType !== 'variable') continue;
      const { variableConditions: group, variableCondition: single } = receiver;
      // The group decides if it names a variable, else the single condition. With neither, the
      // result is false: a signal's guard would pass here, but a watcher would then run at every
      // check.
      const passes =
        judgeNamedConditions(group, evaluateCondition) ?? (namesVariable(single) && evaluateCondition(single));
      if (passes) runReceiver(entity, receiver);
    }
  }
}

export interface StageGestureDispatch {
  entity: StageEntity;
  gesture: StageEmitterEvent;
  allEntities: readonly StageEntity[];
  onEmitSignal: (signalName: string) => void;
  onMutation: MutationHandler;
  onTakeoverAnimation?: TakeoverHandler;
  onScheduleDelay: DelayHandler;
  onLog?: LogHandler;
}

/** Fires the emitters of a gesture. A mutation comes before its signal, so that the receivers see the new value. */
export function dispatchEntityGestureEmitters(dispatch: StageGestureDispatch): void {
  const { entity, gesture, onScheduleDelay, onLog } = dispatch;
  // Counts only the emitters of this gesture, to tell their delays apart.
  let position = -1;
  for (const emitter of entity.emitters ?? []) {
    if (emitter.event !== gesture) continue;
    position++;
    const { delaySec, signalName } = emitter;
    // Written as a negation so that NaN or an absent delay also emits at once.
    if (!(delaySec > 0)) {
      emit(emitter, dispatch);
      continue;
    }
    onLog?.(
      'info',
      `[Stage:信号] 贴片【${entity.name}】触发手势 [${gesture}]，将在 ${delaySec}s 后发射信号 [${signalName || '匿名'}]`,
    );
    // The position separates emitters delayed in the same millisecond, and the time separates
    // repeated gestures. Mutation and signal both wait; the mutation isn't applied early.
    onScheduleDelay(`emitter_delay_${entity.id}_${position}_${Date.now()}`, delaySec, () => emit(emitter, dispatch));
  }
}

/**
 * The mutation and the signal are independent: an emitter without a signal name still writes its
 * variable, then stops.
 */
function emit({ mutation, signalName }: StageSignalEmitter, dispatch: StageGestureDispatch): void {
  const { entity, gesture, allEntities, onEmitSignal, onMutation, onTakeoverAnimation } = dispatch;
  if (mutation) onMutation(mutation.variableName, mutation.operator, mutation.value);
  if (!signalName) return;
  onEmitSignal(signalName);
  // Only a held stream also drives receivers of continuous motion, after the plain signal has gone
  // out.
  if (gesture !== 'hold_stream') return;
  // A hold has no path of its own, so it is reported as full progress without movement, at the
  // place stored in the entity's transform.
  dispatchContinuousMotionStream(
    allEntities,
    signalName,
    {
      entityId: entity.id,
      progress: 1,
      angleDeg: 0,
      currentPos: entity.transform,
      deltaPos: { x: 0, y: 0 },
      phase: 'moving',
      isTargetReached: false,
    },
    onTakeoverAnimation,
  );
}

export interface StageMediaDispatch {
  event: 'media_start' | 'media_end';
  onEmitSignal: (signalName: string) => void;
  onLog?: LogHandler;
}

/**
 * Both media events share this path, which logs first and then emits the built-in signal.
 * Receivers hear it only if the callback broadcasts that name.
 */
export function dispatchStageMediaEvent({ event, onEmitSignal, onLog }: StageMediaDispatch): void {
  const started = event === 'media_start';
  const signal = started ? STAGE_SYSTEM_SIGNALS.MEDIA_START : STAGE_SYSTEM_SIGNALS.MEDIA_END;
  onLog?.('info', `[Stage:系统事件] ${started ? '媒体开始播放' : '媒体完播或循环'} (${signal})`);
  onEmitSignal(signal);
}

/** Whether the stage handles the end of the countdown itself, in place of the node's automatic jump. */
export function hasStageCountdownEndListener(stage: UniversalStageData | null | undefined): boolean {
  // A receiver can listen through its source type or by naming the built-in signal itself. Its
  // conditions aren't judged, so it counts even if its guard would refuse later.
  const listens = (receiver: StageSignalReceiver) =>
    receiver.listenSourceType === 'countdown_end' ||
    receiver.listenSignal?.trim() === STAGE_SYSTEM_SIGNALS.COUNTDOWN_END;
  // A missing stage, or one without entities, has no listener.
  return stage?.entities?.some((entity) => entity.receivers?.some(listens)) ?? false;
}
