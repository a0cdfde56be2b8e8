import type { PloqConnection, PloqScene } from '#schema';
import { listTimedHandles, type TimedHandle } from './sceneTimes.ts';

export interface SceneExit extends TimedHandle {
  connection: PloqConnection | undefined;
}

/** The scene's handles in the order in which the video reaches them, with the connection that each follows. */
export function listSceneExits(
  scene: PloqScene,
  connections: readonly PloqConnection[],
  length: number | undefined,
): SceneExit[] {
  if (length === undefined) return [];
  return listTimedHandles(scene, length).map(({ handle, at }, position) => ({
    handle,
    at,
    connection: connections.find(({ sourceHandle }) => sourceHandle === handle.id || (position === 0 && !sourceHandle)),
  }));
}

/** The connection that a finished scene follows when none of its handles leads anywhere. */
export function defaultConnection(
  scene: PloqScene,
  connections: readonly PloqConnection[],
  exits: readonly SceneExit[],
): PloqConnection | undefined {
  if (exits.some(({ connection }) => connection)) return undefined;
  return connections.find(({ sourceHandle }) => !sourceHandle || !scene.handles.some(({ id }) => id === sourceHandle));
}
