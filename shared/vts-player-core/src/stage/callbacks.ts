/*
 * Holds only types, the contract between the stage runtime and the host that draws, plays media
 * and moves the story. The runtime reports through `StageHostCallbacks`, and the handler types
 * describe functions for logging, delays, variable changes and running receivers. The callbacks
 * return nothing, so the runtime can't learn from them how a request went.
 */
import type {
  StageEntity,
  StageMotionSpec,
  StagePlayMode,
  StageEndBehavior,
  StageSegmentedConfig,
  StageSignalReceiver,
  StageSystemActionType,
  StageVariableMutationOperator,
  StageVisualTransition,
  VariableValue,
} from '#schema';

export type LogHandler = (level: 'info' | 'warn', message: string) => void;
export type DelayHandler = (key: string, delaySec: number, handler: () => void) => void;
export type MutationHandler = (
  variableName: string,
  operator: StageVariableMutationOperator,
  operand: VariableValue,
) => void;

/** A receiver to run. Those that the runtime builds itself have only the fields of an action. */
export type RunnableReceiver = Partial<StageSignalReceiver>;
/**
 * Takes a complete receiver, so a `RunnableReceiver`, whose fields are all optional, doesn't fit
 * without being completed or cast.
 */
export type ReceiverRunner = (entity: StageEntity, receiver: StageSignalReceiver, skipGuard?: boolean) => void;

export interface StageAnimationParams {
  axis?: 'x' | 'y' | 'both';
  amplitudePx?: number;
  iterations?: number;
  easing?: string;
}

/**
 * Carries the whole playback setup, not a difference: apart from the segments, each field is
 * required, even `freezeTimeSec` when the end behaviour doesn't use it.
 */
export interface StagePlayModeChange {
  entityId: string;
  playMode: StagePlayMode;
  speed: number;
  endBehavior: StageEndBehavior;
  freezeTimeSec: number;
  /**
   * Without segments, `StageAnimationDriver` uses an intro up to 1 second and a loop from 1 to 5.
   */
  segmentedConfig?: StageSegmentedConfig;
}

/** What a stage asks of its host: the runtime itself neither draws, nor plays media, nor moves the story. */
export interface StageHostCallbacks {
  /**
   * Each callback is optional, so a call has to allow for its absence.
   */
  onLog?: LogHandler;
  onAnimation?: (
    entityId: string,
    preset: string,
    intensity: string,
    durationSec: number,
    params?: StageAnimationParams,
  ) => void;
  onVisualTransition?: (entityId: string, transition: StageVisualTransition) => void;
  onMotion?: (entityId: string, spec: StageMotionSpec) => void;
  onPlayModeChange?: (change: StagePlayModeChange) => void;
  onOutputTriggered?: (outputId: string, outputName: string) => void;
  onSystemAction?: (action: StageSystemActionType, params?: { targetChapterIndex: number }) => void;
  onPluginAction?: (pluginId: string, actionId: string, payload?: Record<string, unknown>) => void;
  onToast?: (message: string, kind: 'info' | 'branch' | 'ending') => void;
  onPlayAudio?: (assetId: string) => void;
}
