import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqChapter,
  type PloqHandle,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
} from '#schema';

/** An exit this close to the end of its scene counts as an exit at the end. */
const VIDEO_TAIL_PAD_TRIGGER_TOLERANCE_SEC = 0.35;
const VIDEO_TAIL_PAD_SEC = 0.4;

/** Returns the seconds that a build adds to scene videos, so that an interaction can wait over their last frame. */
export function collectVideoTailPads({ chapters }: Pick<PloqSnapshot, 'chapters'>): Record<string, number> {
  const scenes = chapters.flatMap((chapter) => chapter.scenes.map((scene) => ({ scene, chapter })));
  const padded = scenes.filter(
    ({ scene, chapter }) =>
      scene.videoAssetId !== '' &&
      scene.totalDuration > 0 &&
      Number.isFinite(scene.totalDuration) &&
      scene.handles.some((handle) => handleNeedsTailPad(handle, scene, chapter)),
  );
  return Object.fromEntries(padded.map(({ scene }) => [scene.videoAssetId, VIDEO_TAIL_PAD_SEC]));
}

function handleNeedsTailPad(handle: PloqHandle, scene: PloqScene, chapter: PloqChapter): boolean {
  const exit = chapter.connections.find(
    ({ source, sourceHandle }) => source === scene.id && sourceHandle === handle.id,
  );
  const interaction = exit && chapter.interactions.find(({ id }) => id === exit.target);
  if (!interaction || interaction.videoAssetId || interaction.timeoutSeconds === 0 || handle.loopDuration > 0) {
    return false;
  }
  const isAtEnd = Math.abs(handle.timestamp - scene.totalDuration) <= VIDEO_TAIL_PAD_TRIGGER_TOLERANCE_SEC;
  return isAtEnd && waitsForPlayer(interaction, chapter);
}

function waitsForPlayer(interaction: PloqInteraction, { connections }: PloqChapter): boolean {
  const node = interaction.options.length > 0 ? normalizeInteractionNode(interaction) : interaction;
  return (
    normalizeInteractionExits(node).length > 0 ||
    connections.some(({ source, sourceHandle }) => source === interaction.id && sourceHandle.startsWith('timeout'))
  );
}
