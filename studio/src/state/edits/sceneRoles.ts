/** The roles of scenes: each chapter's entry, and its victories. */
import type { PloqConnection, PloqScene } from '#schema';
import { findEndExit } from './endExits.ts';
import { mapChanged, withFields } from './records.ts';

/** Removes the entry role from all scenes but the given one. */
export function enforceSingleEntry(scenes: PloqScene[], sceneId: string): PloqScene[] {
  return mapChanged(scenes, (scene) => (scene.id === sceneId ? scene : withFields(scene, { isEntry: false })));
}

/** Makes the first scene the entry of a chapter that has none. */
export function ensureFallbackEntry(scenes: PloqScene[]): PloqScene[] {
  const [first, ...others] = scenes;
  return !first || scenes.some(({ isEntry }) => isEntry) ? scenes : [{ ...first, isEntry: true }, ...others];
}

/**
 * Whether a connection leads on from the scene's end. After a question in mid-scene the scene plays on, so it may still
 * be the last one.
 */
export function leadsOnFrom(
  { id, handles, totalDuration }: PloqScene,
  connections: readonly PloqConnection[],
): boolean {
  const endExit = findEndExit(id, handles, totalDuration);
  const isMidway = (exitId: string) => handles.some((exit) => exit.id === exitId && exit !== endExit);
  return connections.some(({ source, sourceHandle }) => source === id && !isMidway(sourceHandle));
}

/** Removes the victory ending from scenes from whose end the story goes on. */
export function withoutVictories(scenes: PloqScene[], connections: readonly PloqConnection[]): PloqScene[] {
  return mapChanged(scenes, (scene) =>
    scene.endingType === 'victory' && leadsOnFrom(scene, connections) ? { ...scene, endingType: 'failure' } : scene,
  );
}
