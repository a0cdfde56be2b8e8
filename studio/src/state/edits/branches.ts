import { createStageBranch, type InteractionLayout, type UniversalStageData, UniversalStageDataSchema } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

export function withNewBranch(
  stage: UniversalStageData | undefined,
  themeLayout: InteractionLayout | undefined,
): UniversalStageData {
  const { entities, outputs, ...rest } = stage ?? UniversalStageDataSchema.parse({});
  const name = translate('inspector.interaction.new_branch_default_name', '分支 {n}', { n: outputs.length + 1 });
  const { output, button } = createStageBranch({ name, themeLayout, existingEntities: entities });
  return { ...rest, entities: [...entities, button], outputs: [...outputs, output] };
}
