/** Edits a stage's exits, and the variables that exist only on this stage. */
import { optionHandleId } from '#core';
import type { PloqSnapshot, StageLocalVariable, StageOutput, UniversalStageData } from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { filterChanged, mapChanged, withFields } from '../edits/records.ts';
import type { StageAddress } from './endings.ts';
import { uniqueTimeId } from './newStickers.ts';
import { namedAfterExit, syncOptionNameToBoundStickers } from './optionNames.ts';
import { findTargetInteraction } from './stageData.ts';

type Stage = UniversalStageData;
type ExitRules = Pick<StageOutput, 'id' | 'name' | 'requiredConditions' | 'variableEffects'>;

export function createDefaultStageOutput(name: string, outputs: readonly StageOutput[] = []): StageOutput {
  return { id: uniqueTimeId('out', outputs), name, requiredConditions: [], variableEffects: [] };
}

export function withBoundOutput(stage: Stage, stickerId: string, name: string): Stage {
  const index = stage.entities.findIndex(({ id }) => id === stickerId);
  if (index < 0) throw new Error(`未找到贴片实体 ${stickerId}`);
  const output = createDefaultStageOutput(name, stage.outputs);
  // `namedAfterExit` looks up the new exit by its id, so it needs the list that already holds it.
  const [sticker, outputs] = [stage.entities[index]!, [...stage.outputs, output]];
  // Replaces the whole binding. An exit that the sticker led to before stays in the stage's
  // outputs.
  const bound = { ...sticker, triggerBinding: { mode: 'output' as const, outputId: output.id } };
  return { ...stage, outputs, entities: stage.entities.with(index, namedAfterExit(sticker, bound, outputs)) };
}

export function updateStageOutput(stage: Stage, id: string, patch: Partial<StageOutput>): Stage {
  const outputs = mapChanged(stage.outputs, (output) => (output.id === id ? withFields(output, patch) : output));
  // Must get the stage from before the patch: stickers are recognised by the exit's old name. On a
  // change from "Left" to "Right", a bound button that reads "Left" follows, while one that reads
  // "Go" keeps its text.
  const { entities } = patch.name === undefined ? stage : syncOptionNameToBoundStickers(stage, id, patch.name);
  return withFields(stage, { outputs, entities });
}

/** An exit of the node that isn't an output of its stage. */
export interface StageExternalExit extends ExitRules {
  type: 'timeout';
  handleId: string;
}

/** An exit of the node: an output of its stage (`local`) or the timeout (`external`). */
export interface ResolvableStageExit extends ExitRules {
  origin: 'local' | 'external';
  /**
   * Set only on external exits.
   */
  externalType?: StageExternalExit['type'];
  handleId: string;
  /**
   * True for the timeout, which comes from the interaction's time limit and has no entry in the
   * stage's outputs to edit.
   */
  isReadOnly: boolean;
}

const timeoutExit = (t: TranslateFn): StageExternalExit => ({
  id: 'timeout',
  name: t('canvas.timeout', '倒计时超时'),
  type: 'timeout',
  requiredConditions: [],
  variableEffects: [],
  handleId: 'timeout',
});

export function extractStageExternalExits(
  target: StageAddress | null,
  snapshot: PloqSnapshot | null,
): StageExternalExit[] {
  // A missing target or snapshot, or a target that isn't an interaction, gives no interaction and
  // so an empty list.
  const interaction = target && snapshot && findTargetInteraction(snapshot, target);
  // A limit that is absent, zero or negative means that there is no timeout exit.
  return (interaction?.timeoutSeconds ?? 0) > 0 ? [timeoutExit(translate)] : [];
}

/**
 * Brings both kinds of exit into one shape, external ones first. The placeholder for an unnamed
 * output exists only in this result; the stored name stays empty. Each output's handle is derived
 * from its id, so renaming an exit leaves its handle unchanged.
 */
export function resolveAllStageExits(
  outputs: readonly StageOutput[] = [],
  externalExits: readonly StageExternalExit[] = [],
): ResolvableStageExit[] {
  return [
    ...externalExits.map(({ type, ...exit }) => ({
      ...exit,
      origin: 'external' as const,
      externalType: type,
      isReadOnly: true,
    })),
    ...outputs.map(({ id, name, requiredConditions, variableEffects }) => ({
      id,
      name: name || translate('canvas.untitled_exit', '未命名出口'),
      origin: 'local' as const,
      handleId: optionHandleId(id),
      isReadOnly: false,
      requiredConditions,
      variableEffects,
    })),
  ];
}

/** Adds a variable, unless its name is empty or taken. */
export function addStageVariable(
  stage: Stage,
  givenName: string,
  type: StageLocalVariable['type'] = 'number',
  defaultValue: StageLocalVariable['defaultValue'] = 0,
): Stage {
  // Trimmed before the comparison, so " score " counts as taken if "score" exists. Case still
  // matters.
  const name = givenName.trim();
  // Returning the same object tells `updateStageSessionSnapshot` that nothing has changed.
  if (!name || stage.localVariables.some((variable) => variable.name === name)) return stage;
  const variable = { id: crypto.randomUUID(), name, type, defaultValue, description: '' };
  return { ...stage, localVariables: [...stage.localVariables, variable] };
}

/**
 * Finds the variable by its name, not its id. `addStageVariable` refuses a taken name, which lets
 * the name serve as the key.
 */
export function updateStageVariable(stage: Stage, name: string, patch: Partial<StageLocalVariable>): Stage {
  const patched = (variable: StageLocalVariable) => (variable.name === name ? withFields(variable, patch) : variable);
  return withFields(stage, { localVariables: mapChanged(stage.localVariables, patched) });
}

/**
 * Goes by name too, and removes each variable that bears it.
 */
export function deleteStageVariable(stage: Stage, name: string): Stage {
  return withFields(stage, {
    localVariables: filterChanged(stage.localVariables, (variable) => variable.name !== name),
  });
}
