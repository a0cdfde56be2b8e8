/*
 * Stateless helpers for playing a stage: they sort and translate actions, pick the receivers that
 * run on entry, and answer whether an output is open or what a variable holds. Conditions and
 * variable scopes are left to `areStageOutputConditionsMet` and the schema's functions.
 */
import {
  readStageVariable,
  stageVariableScope,
  type StageActionType,
  type StageEntity,
  type StageOutput,
  type StageSignalReceiver,
  type StageSystemActionType,
  type VariableValue,
} from '#schema';
import { areStageOutputConditionsMet, type VariableReader } from './conditions.ts';

/** Actions that follow a stream, such as a drag, instead of running once. */
const STAGE_STREAM_ACTION_TYPES = Object.freeze([
  'takeover_animation',
  'stream_opacity',
  'stream_rotation',
  'stream_audio_pulse',
  'stream_audio_varispeed',
] as const satisfies readonly StageActionType[]);

export type StageStreamActionType = (typeof STAGE_STREAM_ACTION_TYPES)[number];

export function isStageStreamActionType(value: unknown): value is StageStreamActionType {
  // The list is widened to `unknown` because `includes` would otherwise reject a value that isn't
  // yet known to be a member.
  return (STAGE_STREAM_ACTION_TYPES as readonly unknown[]).includes(value);
}

export function mapSystemActionToStageActionType(action: StageSystemActionType | undefined): StageActionType {
  if (action === 'retry') return 'system_retry';
  // Whatever is neither `retry` nor `restart` ends here, `undefined` included, so a missing action
  // leads to the star map.
  return action === 'restart' ? 'system_restart' : 'system_starmap';
}

export function triggerStageEnterReceivers(
  entities: readonly StageEntity[] | null | undefined,
  run: (entity: StageEntity, receiver: StageSignalReceiver) => void,
): void {
  // Missing entities or receivers count as empty lists. Receivers run in the order of the
  // entities, then in their own.
  for (const entity of entities ?? []) {
    for (const receiver of entity.receivers ?? []) {
      if (receiver.listenSourceType === 'stage_enter') run(entity, receiver);
    }
  }
}

/** Whether an output can be taken now. */
export function isStageOutputEnabled(
  outputs: readonly StageOutput[],
  outputId: string,
  context: { getVariableValue: VariableReader },
  isRunning: boolean,
): boolean {
  // A stage that isn't running has no open outputs, and an unknown id is closed too; in both cases
  // no condition is evaluated.
  const output = isRunning ? outputs.find(({ id }) => id === outputId) : undefined;
  return !!output && areStageOutputConditionsMet(output, context);
}

/** Reads a variable. The stage's own comes before the story's, unless the host owns the name. */
export function getStageVariableValue(
  name: string,
  local: ReadonlyMap<string, VariableValue>,
  global: ReadonlyMap<string, VariableValue>,
  readOnlyNames: Iterable<string> = [],
): VariableValue | undefined {
  const options = { local, global, readOnlyGlobalVariables: readOnlyNames, allowReadOnlyAliases: true };
  return readStageVariable(name, options) as VariableValue | undefined;
}

/** The name without its scope. */
export function cleanName(name: string): string {
  return stageVariableScope(name).name;
}
