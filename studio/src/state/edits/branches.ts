/** Edits a stage's branches: its exits with their conditions and buttons. */
import { type Extent, extentOf, isOver, placeStageEntity, resolveStageBaseBoxes, withoutStageOutput } from '#core';
import {
  createStageBranch,
  type InteractionLayout,
  type StageBranchRequest,
  type StageEntity,
  type StageOutput,
  type StageTransform,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { syncOptionNameToBoundStickers } from '../stages/optionNames.ts';
import { withFields } from './records.ts';

export function withNewBranch(
  stage: UniversalStageData | undefined,
  themeLayout: InteractionLayout | undefined,
): UniversalStageData {
  const before = stage ?? UniversalStageDataSchema.parse({});
  return withBranch(before, { name: newBranchName(before.outputs.length + 1), themeLayout });
}

export const newBranchName = (n: number): string =>
  translate('inspector.interaction.new_branch_default_name', '分支 {n}', { n });

export function withBranch(stage: UniversalStageData, request: StageBranchRequest): UniversalStageData {
  const { output, button } = createStageBranch({ ...request, existingEntities: stage.entities });
  return {
    ...stage,
    entities: [...stage.entities, { ...button, ...placeAmongFreeButtons(stage) }],
    outputs: [...stage.outputs, output],
  };
}

/** The gap between two buttons, as a share of the frame's height. */
const GAP = 0.03;

/**
 * Finds room for a new button near the last one if the author has placed all by hand. Else the theme places it. The
 * button covers no other sticker if there is room, except those that lie over or under a button already, such as a
 * background.
 */
function placeAmongFreeButtons(stage: UniversalStageData): Partial<StageEntity> {
  const { entities } = stage;
  const buttons = entities.filter(({ type, triggerBinding }) => type === 'button' && triggerBinding.mode === 'output');
  const last = buttons.at(-1);
  if (!last || buttons.some(({ layoutMode }) => layoutMode === 'layout')) return {};
  const { anchorMode, anchorCanvasId, referenceRatio, transform } = last;
  const { y, h } = transform;

  const boxes = resolveStageBaseBoxes(stage);
  const extentIn = (entity: StageEntity) =>
    extentOf(placeStageEntity(entity, { boxes, baseBoxes: boxes }, entities).geometry, entity.transform.rotation);
  const taken = buttons.map(extentIn);
  const others = entities.filter(isSeenInItsPlace).map(extentIn);
  const apart = others.filter((other) => !taken.some((button) => isOver(button, other)));
  const isClearOf = (extents: readonly Extent[]) => (place: StageTransform) =>
    !extents.some((extent) => isOver(extent, extentIn({ ...last, transform: place })));

  const steps = Array.from({ length: Math.ceil(1 / (h + GAP)) }, (_, index) => [-(index + 1), index + 1]).flat();
  const places = steps
    .map((step) => ({ ...transform, y: y + step * (h + GAP) }))
    .filter((place) => Math.abs(place.y) + h / 2 <= 0.5)
    .filter(isClearOf(taken));
  const place = places.find(isClearOf(apart)) ?? places[0];
  return place ? { layoutMode: 'free', anchorMode, anchorCanvasId, referenceRatio, transform: place } : {};
}

/** Whether the sticker is something to see or press at its stored place. Canvases are only frames. */
const isSeenInItsPlace = ({ type, layoutMode, visual, ignoreEvents }: StageEntity): boolean =>
  type !== 'canvas' && layoutMode !== 'layout' && (visual.opacity > 0 || !ignoreEvents);

const placeOf = ({ outputs }: UniversalStageData, outputId: string) => outputs.findIndex(({ id }) => id === outputId);

/** Changes a branch's fields. Its buttons that show the old name get the new one. */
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

/** Moves a branch by one place. Earlier branches are preferred when the viewer doesn't choose. */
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

/** Removes a branch with its button. A button that also has other actions (`receivers`) stays. */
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
