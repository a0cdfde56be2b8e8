/** Edits of a stage's branches: exits into the story, each as a rule with a button. Nothing when there is nothing to do. */
import { withoutStageOutput } from '#core';
import type { StageEntity, StageOutput, UniversalStageData } from '#schema';
import { withFields } from '#studio/state/edits/records.ts';
import { syncOptionNameToBoundStickers } from '#studio/state/stages/optionNames.ts';

const placeOf = ({ outputs }: UniversalStageData, outputId: string) => outputs.findIndex(({ id }) => id === outputId);

/** A new name is passed on to the buttons that carried the old one. */
export function changeBranch(
  stage: UniversalStageData,
  outputId: string,
  fields: Partial<StageOutput>,
): UniversalStageData | null {
  const place = placeOf(stage, outputId);
  const output = stage.outputs[place];
  if (!output) return null;
  const { name } = fields;
  return {
    ...stage,
    ...(name !== undefined && { entities: syncOptionNameToBoundStickers(stage, outputId, name).entities }),
    outputs: stage.outputs.with(place, withFields(output, fields)),
  };
}

export type MoveDirection = 'up' | 'down';

/** Of several branches whose conditions hold, the first is taken automatically. */
export function moveBranch(
  stage: UniversalStageData,
  outputId: string,
  direction: MoveDirection,
): UniversalStageData | null {
  const place = placeOf(stage, outputId);
  const otherPlace = place + (direction === 'up' ? -1 : 1);
  const [output, other] = [stage.outputs[place], stage.outputs[otherPlace]];
  if (!output || !other) return null;
  return { ...stage, outputs: stage.outputs.with(place, other).with(otherPlace, output) };
}

/** A button goes with its branch unless it also answers to something else. */
export function removeBranch(stage: UniversalStageData, outputId: string): UniversalStageData | null {
  if (placeOf(stage, outputId) < 0) return null;
  const unbound = withoutStageOutput(stage, outputId);
  const wasItsButton = ({ triggerBinding }: StageEntity) =>
    triggerBinding.mode === 'output' && triggerBinding.outputId === outputId;
  return {
    ...unbound,
    entities: unbound.entities.filter(
      ({ receivers }, index) => receivers.length > 0 || !wasItsButton(stage.entities[index]!),
    ),
  };
}
