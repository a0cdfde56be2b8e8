import { STAGE_SYSTEM_SIGNALS, type StageEntity, type StageSignalReceiver } from '#schema';
import type { MutationHandler } from './callbacks.ts';
import { isStageStreamActionType } from './runtimeHelpers.ts';

/** "start" and "moving" take over the animations that follow the stream; the other phases release them. */
export type StageMotionPhase = 'start' | 'moving' | 'snapped' | 'reached_target' | 'rebounding' | 'idle';

/** One sample of a continuous stream: a drag, a held press or the countdown. */
export interface StageMotionPayload {
  phase: StageMotionPhase;
  /** From 0 to 1; a countdown falls from 1 to 0. */
  progress?: number;
  entityId?: string;
  angleDeg?: number;
  currentPos?: { x: number; y: number };
  deltaPos?: { x: number; y: number };
  isTargetReached?: boolean;
  /** Whether the entity has been at its target since an earlier drag. */
  isAgain?: boolean;
  remainingSec?: number;
  totalSec?: number;
}

/** A sample of a stream for an entity that follows it, by a receiver or by its animation's motion signal. */
export interface StageTakeoverEvent {
  targetEntityId: string;
  signalName: string;
  payload: StageMotionPayload;
  receiver?: StageSignalReceiver;
}

export type TakeoverHandler = (event: StageTakeoverEvent) => void;

/** Hands a sample to every entity that follows the signal. The receivers' guards don't apply to streams. */
export function dispatchContinuousMotionStream(
  entities: readonly StageEntity[],
  signalName: string,
  payload: StageMotionPayload,
  onTakeoverAnimation?: TakeoverHandler,
): void {
  const signal = signalName.trim();
  if (!signal || !onTakeoverAnimation) return;
  const isCountdown = signal === STAGE_SYSTEM_SIGNALS.COUNTDOWN_PROGRESS;
  for (const entity of entities) {
    for (const receiver of entity.receivers ?? []) {
      const listens =
        receiver.listenSignal?.trim() === signal || (isCountdown && receiver.listenSourceType === 'countdown_progress');
      if (!listens || !hasStreamAction(receiver)) continue;
      onTakeoverAnimation({ targetEntityId: entity.id, signalName: signal, payload, receiver });
    }
    if (entity.animated?.listenMotionSignal?.trim() === signal) {
      onTakeoverAnimation({ targetEntityId: entity.id, signalName: signal, payload });
    }
  }
}

function hasStreamAction(receiver: StageSignalReceiver): boolean {
  if (isStageStreamActionType(receiver.actionType)) return true;
  return receiver.actions?.some((item) => isStageStreamActionType(item.actionType)) ?? false;
}

export function dispatchCountdownProgressStream(
  entities: readonly StageEntity[],
  progress: number,
  remainingSec: number,
  totalSec: number,
  onTakeoverAnimation?: TakeoverHandler,
): void {
  const payload: StageMotionPayload = { progress, remainingSec, totalSec, phase: 'moving' };
  dispatchContinuousMotionStream(entities, STAGE_SYSTEM_SIGNALS.COUNTDOWN_PROGRESS, payload, onTakeoverAnimation);
}

export interface StageMotionStreamDispatch {
  entity: StageEntity;
  payload: StageMotionPayload;
  allEntities: readonly StageEntity[];
  onMutation?: MutationHandler;
  onTakeoverAnimation?: TakeoverHandler;
  onReachTarget: () => void;
  onRelease: () => void;
}

/** Sends a sample of a drag to all that follow the entity's drag signals, and to animations that follow the entity. */
export function dispatchStageMotionStream(dispatch: StageMotionStreamDispatch): void {
  const { entity, payload, allEntities, onMutation, onTakeoverAnimation, onReachTarget, onRelease } = dispatch;
  for (const { event, signalName, mutation } of entity.emitters ?? []) {
    if (event !== 'drag_move' || !signalName?.trim()) continue;
    if (mutation) onMutation?.(mutation.variableName, mutation.operator, mutation.value);
    dispatchContinuousMotionStream(allEntities, signalName, payload, onTakeoverAnimation);
  }
  for (const follower of allEntities) {
    if (follower.animated?.listenMotionSignal?.trim() !== entity.id) continue;
    onTakeoverAnimation?.({ targetEntityId: follower.id, signalName: entity.id, payload });
  }
  if (payload.phase === 'reached_target') onReachTarget();
  if (payload.phase === 'rebounding' || payload.phase === 'idle') onRelease();
}
