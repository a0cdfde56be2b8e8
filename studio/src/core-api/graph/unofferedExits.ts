/** Warns of exits that viewers are never offered, since no sticker leads to them. */
import { OFFICIAL_VOICE_ID, readExits } from '#core';
import type { PloqInteraction, PloqSnapshot } from '#schema';
import { projectInteractionLayerBindings } from '../interactions/layers.ts';

function unofferedExits(work: PloqSnapshot, node: PloqInteraction) {
  const { id, timeoutSeconds } = node;
  const exits = readExits(node);
  const loose = exits.filter(({ boundEntityIds }) => boundEntityIds.length === 0);
  // A countdown takes such an exit while no sticker's exit is open. With a limit of 0 s, the conditions alone decide.
  const mayBeTaken =
    timeoutSeconds === 0 ||
    (timeoutSeconds > 0 && exits.every((exit) => loose.includes(exit) || exit.requiredConditions.length > 0));
  if (mayBeTaken || loose.length === 0) return [];
  // A game takes any exit, but a spoken or typed answer only one that has a sticker.
  const layers = projectInteractionLayerBindings(work, id);
  return layers.some(({ enabled, extensionId }) => enabled && extensionId !== OFFICIAL_VOICE_ID) ? [] : loose;
}

/** Warns of all such exits of an interaction, or only of the one with the given handle. */
export const unofferedWarnings = (work: PloqSnapshot, node: PloqInteraction, handleId?: string): string[] =>
  unofferedExits(work, node)
    .filter((exit) => !handleId || exit.handleId === handleId)
    .map(
      (exit) =>
        `还没有贴片通向出口「${exit.name || exit.id}」，观众选不到它；请用 stage_addEntity 添加按钮，并传 triggerBinding: {"outputId":"${exit.id}"}`,
    );
