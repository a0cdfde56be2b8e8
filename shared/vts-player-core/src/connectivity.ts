/** Builds a connection's id. Connections between the same nodes that leave by the same handle share one id. */
export function createConnectivityEdgeId(
  chapterIndex: number,
  source: string,
  target: string,
  sourceHandle: string,
): string {
  return JSON.stringify([chapterIndex, source, target, sourceHandle]);
}

type EdgeParts = [chapterIndex: number, source: string, target: string, sourceHandle: string];

/** The connection's source node. */
export const connectivityEdgeSource = (edgeId: string): string => (JSON.parse(edgeId) as EdgeParts)[1];

/** The connection's id after its chapter has moved to the given position. */
export function moveConnectivityEdge(edgeId: string, chapterIndex: number): string {
  const [, source, target, sourceHandle] = JSON.parse(edgeId) as EdgeParts;
  return createConnectivityEdgeId(chapterIndex, source, target, sourceHandle);
}
