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

/**
 * Two scenes to each interaction: the first leads to it, its two buttons lead on to later scenes, and the second follows the
 * first of the next row. The author has placed all of it in a grid. The prefix tells the nodes of several chapters apart.
 */
export function placedChapter(interactions = 1000, columns = 60, prefix = '') {
  const place = (index: number) => ({
    canvasPosition: { x: (index % columns) * 320, y: Math.floor(index / columns) * 240 },
  });
  const sceneId = (index: number) => `${prefix}scene-${index % (2 * interactions)}`;
  const rows = Array.from({ length: interactions }, (_, index) => index);
  return buildChapter({
    scenes: rows.flatMap((row) => [
      buildScene(sceneId(2 * row), { isEntry: row === 0, ...place(3 * row) }),
      buildScene(sceneId(2 * row + 1), place(3 * row + 1)),
    ]),
    interactions: rows.map((row) =>
      buildInteraction(`${prefix}choice-${row}`, {
        stage: buildStage(`${prefix}row-${row}`, 2),
        ...place(3 * row + 2),
      }),
    ),
    connections: rows.flatMap((row) => [
      buildConnection(sceneId(2 * row), `${sceneId(2 * row)}-end`, `${prefix}choice-${row}`),
      buildConnection(`${prefix}choice-${row}`, `option-${prefix}row-${row}-0`, sceneId(2 * row + 1)),
      buildConnection(`${prefix}choice-${row}`, `option-${prefix}row-${row}-1`, sceneId(2 * row + 3)),
      buildConnection(sceneId(2 * row + 1), `${sceneId(2 * row + 1)}-end`, sceneId(2 * row + 2)),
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
