/** What of a chapter its star chart shows to somebody who has come so far. */
import { type ChartEdge, type ChartNode, layoutStarChart, type StarChartLayout } from '#core';
import type { PloqButtonConfig } from '#schema';
import type { StoryDataSource, StoryDataSourceNode } from '../../story/dataSource.ts';

export interface ChartStop extends ChartNode {
  state: 'locked' | 'reached' | 'current';
  coverRef: string;
}

/**
 * A `former` line was explored but isn't live now; an `unknown` one is neither.
 */
export type LineState = 'unknown' | 'former' | 'live';

export interface Chart extends StarChartLayout<ChartStop> {
  stateOf: (edge: ChartEdge) => LineState;
}

export function drawChart(
  { nodes, edges, progress }: StoryDataSource,
  chapterIndex: number,
  starMap: PloqButtonConfig,
  orientation = starMap.presentation.orientation,
): Chart {
  const visited = new Set(progress.visitedNodeIds);
  const toStop = ({ id, type, label, coverRef = '' }: StoryDataSourceNode): ChartStop => {
    // The current node is tested first, because it may be among the visited ones too.
    const state = id === progress.currentNodeId ? 'current' : visited.has(id) ? 'reached' : 'locked';
    return { id, type, label, state, coverRef };
  };
  const own = nodes.filter((node) => node.chapterIndex === chapterIndex);
  // Hidden stops are dropped before the layout, so they take up no place in it.
  const stops = own.map(toStop).filter(({ state }) => state !== 'locked' || !starMap.lockedHidden);

  const explored = new Set(progress.exploredEdgeIds);
  const live = new Set(progress.liveEdgeIds);
  // Edges are chosen by exploration alone, not by chapter or by whether their ends are among
  // `stops`.
  const lines = edges.filter(({ id }) => explored.has(id) || !starMap.lockedHidden);
  // Sought in `own`, not in `stops`, so the layout gets the entry's id even when that stop is
  // hidden.
  const entry = own.find(({ isEntry }) => isEntry);
  const layout = layoutStarChart(stops, lines, entry?.id, { ...starMap, orientation });
  return {
    ...layout,
    // The sets belong to this call, so new progress needs a new chart.
    stateOf: ({ id }) => (live.has(id) ? 'live' : explored.has(id) ? 'former' : 'unknown'),
  };
}
