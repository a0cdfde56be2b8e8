import type { StageEntity, StageOutput, StageSignalReceiver } from '#schema';
import type { ReceiverRunner } from './callbacks.ts';
import { areOutputConditionsMet, type ConditionJudge } from './conditions.ts';

/** Whether an entity may show at a time. Entities hidden by default have no time window: only actions show them. */
export function isEntityInTimeWindow(entity: StageEntity, timeSec: number): boolean {
  if (entity.defaultVisibility === 'hidden') return true;
  const from = entity.timeWindow?.from ?? 0;
  const to = entity.timeWindow?.to ?? -1;
  return timeSec >= from && (to === -1 || timeSec <= to);
}

/** Shows entities all the time, as over a still picture, which has no timeline. Untimed ones stay the same object. */
export function withoutTimeWindows(entities: readonly StageEntity[]): StageEntity[] {
  return entities.map((entity) => {
    const { from = 0, to = -1 } = entity.timeWindow ?? {};
    return from === 0 && to === -1 ? entity : { ...entity, timeWindow: undefined };
  });
}

/** Whether a time receiver's threshold is reached between two moments. Its operator is not consulted. */
function isTimeReceiverEdgeTriggered(
  receiver: StageSignalReceiver,
  prevElapsed: number,
  elapsed: number,
  prevVideoRel: number,
  videoRel: number,
): boolean {
  const { listenSourceType: source, timeThreshold } = receiver;
  if (source !== 'time_elapsed' && source !== 'time_video') return false;
  const previous = source === 'time_elapsed' ? prevElapsed : prevVideoRel;
  const current = source === 'time_elapsed' ? elapsed : videoRel;
  if (previous < timeThreshold && current >= timeThreshold) return true;
  return previous === 0 && current === 0 && timeThreshold === 0;
}

const firedKey = (entity: StageEntity, position: number) => `${entity.id}_${position}`;

/** After a jump back, lets the time receivers ahead fire once more. */
function rearmTimeWatchers(
  entities: readonly StageEntity[],
  elapsed: number,
  videoRel: number,
  triggeredTimeReceivers: Set<string>,
): void {
  if (triggeredTimeReceivers.size === 0) return;
  for (const entity of entities) {
    entity.receivers?.forEach(({ listenSourceType: source, timeThreshold }, position) => {
      const liesAhead =
        (source === 'time_elapsed' && timeThreshold > elapsed) || (source === 'time_video' && timeThreshold > videoRel);
      if (liesAhead) triggeredTimeReceivers.delete(firedKey(entity, position));
    });
  }
}

/** Runs the time receivers whose moment has come, each once until it is re-armed. */
export function evaluateTimeWatchers(
  entities: readonly StageEntity[],
  prevElapsed: number,
  elapsed: number,
  prevVideoRel: number,
  videoRel: number,
  triggeredTimeReceivers: Set<string>,
  runReceiver: ReceiverRunner,
): void {
  for (const entity of entities) {
    const { receivers } = entity;
    for (let position = 0; position < (receivers?.length ?? 0); position++) {
      const receiver = receivers[position];
      if (!receiver || !isTimeReceiverEdgeTriggered(receiver, prevElapsed, elapsed, prevVideoRel, videoRel)) continue;
      const key = firedKey(entity, position);
      if (triggeredTimeReceivers.has(key)) continue;
      triggeredTimeReceivers.add(key);
      runReceiver(entity, receiver);
    }
  }
}

/** Whether some entity is in its time window at only one of two moments. */
function hasEntityVisibilityCrossedBoundary(
  entities: readonly StageEntity[],
  prevWindowTime: number,
  currentTime: number,
): boolean {
  return entities.some(
    (entity) =>
      entity.timeWindow && isEntityInTimeWindow(entity, prevWindowTime) !== isEntityInTimeWindow(entity, currentTime),
  );
}

export interface StageTimeStep {
  entities: readonly StageEntity[];
  prevElapsed: number;
  prevVideoRel: number;
  nextElapsed?: number;
  nextVideoRel?: number;
  /** "elapsed" keeps time windows on the elapsed time even when the step carries a video time. */
  timeWindowClock?: string;
  triggeredTimeReceivers: Set<string>;
  onTriggerReceiver: ReceiverRunner;
  /** False for a seek: the times move, but no time receiver fires. */
  evaluateReceivers?: boolean;
}

export interface StageTimeStepResult {
  elapsedTime: number;
  videoRelativeTime: number;
  /** The time by which time windows are judged. */
  currentTime: number;
  hasStateChanged: boolean;
}

export function advanceStageTimeTick(step: StageTimeStep): StageTimeStepResult {
  const { entities, prevElapsed, prevVideoRel, nextElapsed, nextVideoRel, triggeredTimeReceivers: fired } = step;
  const elapsedTime = nextElapsed === undefined ? prevElapsed : Math.max(0, nextElapsed);
  const videoRelativeTime = nextVideoRel === undefined ? prevVideoRel : Math.max(0, nextVideoRel);
  const followsVideo = nextVideoRel !== undefined && step.timeWindowClock !== 'elapsed';
  const currentTime = followsVideo ? videoRelativeTime : elapsedTime;

  if (elapsedTime < prevElapsed || videoRelativeTime < prevVideoRel) {
    rearmTimeWatchers(entities, elapsedTime, videoRelativeTime, fired);
  }
  const firedBefore = fired.size;
  if (step.evaluateReceivers !== false) {
    const { onTriggerReceiver } = step;
    evaluateTimeWatchers(entities, prevElapsed, elapsedTime, prevVideoRel, videoRelativeTime, fired, onTriggerReceiver);
  }
  const prevWindowTime = followsVideo ? prevVideoRel : prevElapsed;
  const hasStateChanged =
    fired.size !== firedBefore || hasEntityVisibilityCrossedBoundary(entities, prevWindowTime, currentTime);
  return { elapsedTime, videoRelativeTime, currentTime, hasStateChanged };
}

export interface EntityVisibilityOptions {
  /** Hides entities that lead only to outputs which cannot be taken now. */
  hideDisabledOutputs?: boolean;
  outputs?: readonly StageOutput[];
}

export function evaluateEntityVisibility(
  entity: StageEntity,
  timeSec: number,
  override?: boolean,
  evaluateCondition: ConditionJudge = () => true,
  { hideDisabledOutputs, outputs }: EntityVisibilityOptions = {},
): boolean {
  if (override !== undefined) return override;
  if (!isEntityInTimeWindow(entity, timeSec)) return false;
  if (hideDisabledOutputs && leadsNowhere(entity, outputs, evaluateCondition)) return false;
  if (entity.defaultVisibility === 'hidden') return false;
  if (entity.defaultVisibility !== 'variable_match' || !entity.visibilityCondition) return true;
  return evaluateCondition(entity.visibilityCondition);
}

/** Whether an entity leads to outputs of which none can be taken now. */
export function leadsNowhere(
  entity: StageEntity,
  outputs: readonly StageOutput[] = [],
  evaluateCondition: ConditionJudge,
): boolean {
  if (outputs.length === 0) return false;
  const bound = boundOutputIds(entity);
  const isReachable = (id: string) => {
    const output = outputs.find((candidate) => candidate.id === id);
    return !output || areOutputConditionsMet(output, evaluateCondition);
  };
  return bound.length > 0 && !bound.some(isReachable);
}

function boundOutputIds({ triggerBinding, receivers }: StageEntity): string[] {
  const ids = triggerBinding?.mode === 'output' ? [triggerBinding.outputId] : [];
  for (const receiver of receivers ?? []) {
    if (receiver.actionType === 'trigger_output') ids.push(receiver.targetOutputId);
    for (const item of receiver.actions ?? []) if (item.actionType === 'trigger_output') ids.push(item.targetOutputId);
  }
  return ids.filter((id) => !!id) as string[];
}
