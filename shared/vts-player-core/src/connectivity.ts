/** Names a connection of a chapter; those that agree in both ends and their handle share a name. */
export function createConnectivityEdgeId(
  chapterIndex: number,
  source: string,
  target: string,
  sourceHandle: string,
): string {
  return JSON.stringify([chapterIndex, source, target, sourceHandle]);
}

type EdgeParts = [chapterIndex: number, source: string, target: string, sourceHandle: string];

/** The node that a connection of this name leaves. */
export const connectivityEdgeSource = (edgeId: string): string => (JSON.parse(edgeId) as EdgeParts)[1];

/** The name of the same connection once its chapter stands at that position. */
export function moveConnectivityEdge(edgeId: string, chapterIndex: number): string {
  const [, source, target, sourceHandle] = JSON.parse(edgeId) as EdgeParts;
  return createConnectivityEdgeId(chapterIndex, source, target, sourceHandle);
}
