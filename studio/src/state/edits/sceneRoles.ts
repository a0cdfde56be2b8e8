/** The roles of scenes: each chapter's entry, and its victories. */
import { leadsOn } from '#core';
import type { PloqConnection, PloqScene } from '#schema';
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

/** Removes the victory ending from scenes from whose end the story goes on. */
export function withoutVictories(scenes: PloqScene[], connections: readonly PloqConnection[]): PloqScene[] {
  return mapChanged(scenes, (scene) =>
    scene.endingType === 'victory' && leadsOn(scene, connections) ? { ...scene, endingType: 'failure' } : scene,
  );
}

/**
 * Does so for a chapter's opening scene alone: new works are made with a victory there, which no author chose. Other scenes
 * keep theirs, so that they are good endings again once what was added behind them is deleted.
 */
export const withoutOpeningVictory = (scenes: PloqScene[], connections: readonly PloqConnection[]): PloqScene[] =>
  mapChanged(scenes, (scene) => (scene.isEntry ? withoutVictories([scene], connections)[0]! : scene));
