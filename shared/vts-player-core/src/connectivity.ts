/** Names a connection of a chapter; those that agree in both ends and their handle share a name. */
export function createConnectivityEdgeId(
  chapterIndex: number,
  source: string,
  target: string,
  sourceHandle: string,
): string {
  return JSON.stringify([chapterIndex, source, target, sourceHandle]);
}

/** The node that a connection of this name leaves. */
export const connectivityEdgeSource = (edgeId: string): string => (JSON.parse(edgeId) as string[])[1]!;
