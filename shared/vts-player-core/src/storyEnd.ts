import type { PloqConnection, PloqScene, PloqSnapshot } from '#schema';
import { connectionsFrom, getChapterGraph, leadsBack } from './chapterGraph.ts';
import { defaultConnection, listSceneExits } from './sceneExits.ts';
import { hasReached, sceneLength } from './sceneTimes.ts';

/**
 * Whether the story can end at the scene's own end: nothing leads on from there, and no question in mid-film always
 * leads away before.
 */
export function canEndStory({ chapters, main }: Pick<PloqSnapshot, 'chapters' | 'main'>, scene: PloqScene): boolean {
  const chapter = chapters.find((each) => getChapterGraph(each).scenes.has(scene.id));
  if (!chapter) return true;
  const graph = getChapterGraph(chapter);
  const connections = [...connectionsFrom(graph, scene.id), ...main.globalConnections];
  const { exits, isLeftAtEnd } = readExitsOf(scene, connections);
  return !isLeftAtEnd && exits.every(({ connection }) => !connection || leadsBack(graph, connection.target));
}

/** Whether a connection leads on from the scene's end. */
export const leadsOn = (scene: PloqScene, connections: readonly PloqConnection[]): boolean =>
  readExitsOf(scene, connections).isLeftAtEnd;

function readExitsOf(scene: PloqScene, connections: readonly PloqConnection[]) {
  const own = connections.filter(({ source }) => source === scene.id);
  const length = sceneLength(scene) ?? Number.MAX_VALUE;
  const exits = listSceneExits(scene, own, length);
  const last = exits.findLast(({ at }) => hasReached(at, length));
  return { exits, isLeftAtEnd: Boolean(last?.connection ?? defaultConnection(scene, own, exits)) };
}
