import type { PloqScene } from '#schema';
import type { InteractionNode, Origin, StoryGraph } from './graph.ts';

/** What is shown behind an interaction's stage. */
export type InteractionBackground =
  | { kind: 'video'; videoAssetId: string; volume: number }
  /** A piece of the scene's video on repeat. */
  | { kind: 'slice'; scene: PloqScene; start: number; duration: number; volume: number }
  | { kind: 'still'; scene: PloqScene; time: number }
  /** An earlier interaction's own film, as a still. */
  | { kind: 'held'; videoAssetId: string; time: number }
  | { kind: 'none' };

export function chooseBackground(
  graph: StoryGraph,
  { interaction }: InteractionNode,
  origin: Origin | undefined,
): InteractionBackground {
  if (interaction.videoAssetId) {
    return { kind: 'video', videoAssetId: interaction.videoAssetId, volume: interaction.videoVolume };
  }
  const before = origin?.film && graph.find(origin.film.interactionId);
  if (before?.kind === 'interaction' && before.interaction.videoAssetId) {
    return { kind: 'held', videoAssetId: before.interaction.videoAssetId, time: origin!.film!.time };
  }
  return sceneBackground(graph, origin);
}

/** Picks the scene that led to the interaction: the frame where it was left, or a loop if its handle asks for one. */
export function sceneBackground(graph: StoryGraph, origin: Origin | undefined): InteractionBackground {
  const node = origin && graph.find(origin.sceneId);
  if (!origin || node?.kind !== 'scene') return { kind: 'none' };
  const { scene } = node;
  const handle = scene.handles.find(({ id }) => id === origin.handleId);
  const { time } = origin;
  if (!handle?.loopDuration || !scene.videoAssetId) return { kind: 'still', scene, time };
  const volume = (scene.videoVolume * handle.loopVolume) / 100;
  return { kind: 'slice', scene, start: time, duration: handle.loopDuration, volume };
}
