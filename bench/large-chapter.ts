import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { createStageBranch, type StageBranchRequest, UniversalStageDataSchema } from '#schema';

/** As large as chapters get: every scene leads to an interaction, whose buttons lead on. */
export function largeChapter(scenes = 500, buttons = 6) {
  const sceneIds = Array.from({ length: scenes }, (_, index) => `scene-${index}`);
  return buildChapter({
    scenes: sceneIds.map((id, index) => buildScene(id, { isEntry: index === 0 })),
    interactions: sceneIds.map((id) => buildInteraction(`choice-${id}`, { stage: buildStage(id, buttons) })),
    connections: sceneIds.flatMap((id, index) => [
      buildConnection(id, `${id}-end`, `choice-${id}`),
      ...Array.from({ length: buttons }, (_, button) =>
        buildConnection(`choice-${id}`, `option-${id}-${button}`, sceneIds[(index + button + 1) % scenes]!),
      ),
    ]),
  });
}

function buildStage(id: string, buttons: number) {
  const branches = Array.from({ length: buttons }, (_, button) => {
    const request: StageBranchRequest = { outputId: `${id}-${button}`, name: `选项 ${button + 1}` };
    return createStageBranch(request);
  });
  return UniversalStageDataSchema.parse({
    entities: branches.map(({ button }) => button),
    outputs: branches.map(({ output }) => output),
  });
}
