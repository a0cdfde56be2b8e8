import type { UniversalStageData, VariableValue } from '#schema';
import type { Clock, GameClockView } from '../clock/index.ts';
import type { StageHostCallbacks } from './callbacks.ts';
import type { StageMotionPayload, TakeoverHandler } from './streams.ts';
import type { StageVariableController } from './variables.ts';

export interface StageRuntimeEngineOptions extends StageHostCallbacks {
  stage: UniversalStageData;
  clock?: Clock;
  /** While the game is inactive, delays stand still. */
  gameClock?: GameClockView;
  /** The story's variables. */
  globalVariables?: Readonly<Record<string, VariableValue>>;
  /** Names that the host owns: the stage may read them only. */
  readOnlyGlobalVariables?: readonly string[];
  /** Variables to share with another engine. */
  variableController?: StageVariableController;
  /** "elapsed" keeps time windows on the elapsed time; else they follow the video whenever a tick carries its time. */
  timeWindowClock?: string;
  /** Whether entities hide while none of their outputs can be taken. True by default. */
  hidesDisabledOutputs?: () => boolean;
  /** The stage has to be drawn anew. */
  onStateChange?: () => void;
  /** A mutation wrote one of the story's variables. */
  onVariableMutation?: (name: string, value: VariableValue) => void;
  onTakeoverAnimation?: TakeoverHandler;
  onMotionStream?: (payload: StageMotionPayload) => void;
}

export type StageLifecycle = 'idle' | 'running' | 'paused' | 'disposed';

export interface StageExitInfo {
  preset: string;
  durationSec: number;
}

/** Seconds on the stage and in its reference video; an absent time stays as it is. */
export interface StageTimeParams {
  elapsedSec?: number;
  videoRelativeSec?: number;
}
