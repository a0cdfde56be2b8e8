import {
  createStageBranch,
  type InteractionLayout,
  type StageEntity,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';

export function withNewBranch(
  stage: UniversalStageData | undefined,
  themeLayout: InteractionLayout | undefined,
): UniversalStageData {
  const { entities, outputs, ...rest } = stage ?? UniversalStageDataSchema.parse({});
  const name = translate('inspector.interaction.new_branch_default_name', '分支 {n}', { n: outputs.length + 1 });
  const { output, button } = createStageBranch({ name, themeLayout, existingEntities: entities });
  return {
    ...rest,
    entities: [...entities, { ...button, ...placeAmongFreeButtons(entities) }],
    outputs: [...outputs, output],
  };
}

/** Between two buttons, as a share of the frame's height. */
const GAP = 0.03;

/**
 * The theme's row knows nothing of buttons that the author has placed by hand, and would lie across them. Where all are placed
 * so, the new one is like the last of them and takes the nearest free place above or below it.
 */
function placeAmongFreeButtons(entities: readonly StageEntity[]): Partial<StageEntity> {
  const buttons = entities.filter(({ type, triggerBinding }) => type === 'button' && triggerBinding.mode === 'output');
  const last = buttons.at(-1);
  if (!last || buttons.some(({ layoutMode }) => layoutMode === 'layout')) return {};
  const { anchorMode, anchorCanvasId, referenceRatio, transform } = last;
  const { x, w, h } = transform;
  const isFree = (y: number) =>
    Math.abs(y) + h / 2 <= 0.5 &&
    buttons.every(
      ({ transform: other }) =>
        Math.abs(other.x - x) >= (other.w + w) / 2 || Math.abs(other.y - y) >= (other.h + h) / 2,
    );
  const steps = buttons.flatMap((_, index) => [-(index + 1), index + 1]);
  const y = steps.map((step) => transform.y + step * (h + GAP)).find(isFree);
  if (y === undefined) return {};
  return { layoutMode: 'free', anchorMode, anchorCanvasId, referenceRatio, transform: { ...transform, y } };
}
