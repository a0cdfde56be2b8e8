/** Small operations on stage values that the runtime, the renderers and the editors share. */
import type { z } from 'zod';
import type { StageSignalEmitterSchema, StageSignalReceiverSchema } from './ploq/stage-behaviour.ts';
import type { StageMotionSpecSchema, StagePressFeedback } from './ploq/stage-motion.ts';
import type { StageNumericInput, StageProgressConfig, StageVisualConfig } from './ploq/stage.ts';
import {
  get,
  has,
  isStageVariableReadOnly,
  stageVariableScope,
  systemVariableDefaults,
  type StageVariableScope,
  type StageVariableStore,
} from './ploq/system-variables.ts';
import type { VariableValue } from './ploq/reading.ts';

export interface ReadStageVariableOptions {
  /** One store for both scopes, with keys like "local:hp", "global:hp" or "hp". */
  variables?: StageVariableStore | null;
  /** A store for each scope, both keyed by bare names; when either is given, `variables` is not read. */
  local?: StageVariableStore | null;
  global?: StageVariableStore | null;
  /** The scope to read, which takes precedence over a prefix of the name. */
  scope?: StageVariableScope;
  /** The scope when neither `scope` nor a prefix gives one. */
  defaultScope?: StageVariableScope;
  /** Names that the host owns besides the system variables. */
  readOnlyGlobalVariables?: Iterable<string>;
  /** If true, the host's variables can be read in the local scope too. */
  allowReadOnlyAliases?: boolean;
  /** If false, "local:hp" never falls back to the key "hp" in `variables`. */
  allowUnscopedFallback?: boolean;
}

export function readStageVariable(name: string | null | undefined, options: ReadStageVariableOptions): unknown {
  if (!name) return undefined;
  const { name: bareName, scope: prefix } = stageVariableScope(name);
  if (!bareName) return undefined;

  const asked = options.scope ?? prefix ?? options.defaultScope;
  const hostOwned = isStageVariableReadOnly(name, options.readOnlyGlobalVariables);
  if (hostOwned && asked === 'local' && !options.allowReadOnlyAliases) return undefined;
  const scope = hostOwned ? 'global' : asked;

  const { variables, local, global } = options;
  if (local || global) {
    if (scope) return get(scope === 'local' ? local : global, bareName);
    return get(has(local, bareName) ? local : global, bareName);
  }
  if (!scope) {
    const key = [`local:${bareName}`, `global:${bareName}`].find((scoped) => has(variables, scoped));
    return get(variables, key ?? bareName);
  }
  if (has(variables, `${scope}:${bareName}`)) return get(variables, `${scope}:${bareName}`);
  const belongsToOther = has(variables, `${scope === 'local' ? 'global' : 'local'}:${bareName}`);
  return belongsToOther || options.allowUnscopedFallback === false ? undefined : get(variables, bareName);
}

function numericValue(input: StageNumericInput, variables: StageVariableStore): unknown {
  if (input.sourceType === 'fixed') return input.value;
  return readStageVariable(input.variableName, {
    variables,
    scope: input.sourceType === 'local_var' ? 'local' : 'global',
  });
}

/** Calculates how full a progress bar is, from 0 to 1. `valid` is false if its values aren't usable numbers. */
export function resolveStageProgress(
  progress: StageProgressConfig,
  variables: StageVariableStore = {},
): { ratio: number; valid: boolean } {
  const value = numericValue(progress.input, variables);
  const full = numericValue(progress.fullValue, variables);
  if (!isFiniteNumber(value) || !isFiniteNumber(full) || full <= 0) return { ratio: 0, valid: false };
  const ratio = clampUnit(value / full);
  return { ratio: progress.reverse ? 1 - ratio : ratio, valid: true };
}

/** Calculates the filled part of a progress bar, as fractions of its track. */
export function resolveStageProgressFillGeometry(
  direction: StageProgressConfig['direction'],
  ratio: number,
): { left: number; top: number; width: number; height: number } {
  const filled = isFiniteNumber(ratio) ? clampUnit(ratio) : 0;
  switch (direction) {
    case 'right_to_left':
      return { left: 1 - filled, top: 0, width: filled, height: 1 };
    case 'bottom_to_top':
      return { left: 0, top: 1 - filled, width: 1, height: filled };
    case 'top_to_bottom':
      return { left: 0, top: 0, width: 1, height: filled };
    case 'left_to_right':
    default:
      return { left: 0, top: 0, width: filled, height: 1 };
  }
}

type MotionSpecInput = z.input<typeof StageMotionSpecSchema>;

/** The motion of a pressed entity, which holds until a release motion takes over. */
export function pressMotion({ scale, backgroundColor, spring }: Partial<StagePressFeedback>): MotionSpecInput {
  return {
    kind: 'spring',
    channels: { scale: { to: scale ?? 0.92 }, ...(backgroundColor && { backgroundColor: { to: backgroundColor } }) },
    ...(spring && { spring }),
    fill: 'hold',
    interrupt: 'blend',
  };
}

/** Turns press feedback into ordinary emitters and receivers for the entity. */
export function expandPressFeedback(
  entityId: string,
  feedback: Partial<StagePressFeedback>,
  baseVisual?: Partial<StageVisualConfig> | null,
): { emitters: z.input<typeof StageSignalEmitterSchema>[]; receivers: z.input<typeof StageSignalReceiverSchema>[] } {
  const signal = (moment: string) => `PF:${entityId}:${moment}`;
  const emitterId = (moment: string) => `em-pf-${entityId}-${moment}`;
  const restColor = feedback.backgroundColor && baseVisual?.backgroundColor;
  const releaseMotion: MotionSpecInput = {
    ...pressMotion(feedback),
    channels: { scale: { to: 1 }, ...(restColor && { backgroundColor: { to: restColor } }) },
    fill: 'none',
  };
  const playOn = (moment: string, motionSpec: MotionSpecInput) => ({
    id: `rc-pf-${entityId}-${moment}`,
    listenSourceType: 'signal' as const,
    listenSignal: signal(moment),
    actionType: 'play_motion' as const,
    motionSpec,
  });
  const { repeat } = feedback;
  return {
    emitters: [
      { id: emitterId('down'), event: 'press', signalName: signal('down') },
      { id: emitterId('up'), event: 'release', signalName: signal('up') },
      // No receiver below listens to the repeat signal: it is for the author's own receivers.
      ...(repeat?.enabled
        ? [
            {
              id: emitterId('rep'),
              event: 'hold_stream' as const,
              signalName: signal('rep'),
              intervalMs: repeat.intervalMs ?? 200,
            },
          ]
        : []),
    ],
    receivers: [playOn('down', pressMotion(feedback)), playOn('up', releaseMotion)],
  };
}

export function finiteNonNegative(value: unknown): number {
  return isFiniteNumber(value) ? Math.max(0, value) : 0;
}

/** Builds the countdown variables that the host gives to a stage. */
export function buildCountdownVariables(remainingSec?: unknown, totalSec?: unknown): Record<string, VariableValue> {
  return {
    ...systemVariableDefaults('countdown'),
    __countdown_remaining: finiteNonNegative(remainingSec),
    __countdown_total: finiteNonNegative(totalSec),
  };
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function clampUnit(value: number): number {
  return Math.min(1, Math.max(0, value));
}
