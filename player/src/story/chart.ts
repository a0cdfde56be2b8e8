/** Decides what a chapter's star chart shows, given the viewer's progress. */
import { arrangeStarChart, type ChartEdge, type ChartNode, type StarChartPoint, type StarChartRect } from '#core';
import type { PloqButtonConfig, PloqChapter, PloqScene } from '#schema';
import type { StoryDataSource, StoryDataSourceNode } from 'vts-runtime-sdk';
import { foldGroups } from './chartGroups.ts';

export interface ChartStop extends ChartNode {
  state: 'locked' | 'reached' | 'current';
  coverRef: string;
  /** The scene's own border colour. */
  borderColor?: string | undefined;
  /** How the scene's own cover fills its card. */
  coverFit?: PloqScene['coverScaleMode'] | undefined;
}

export type LineState = 'unknown' | 'former' | 'live';

export interface Chart {
  /** Computes the positions of cards, dots and lines, fast enough for each move of a dragged card. */
  place: ReturnType<typeof arrangeStarChart<ChartStop>>;
  stateOf: (edge: ChartEdge) => LineState;
}

/** Describes one chapter's chart. With `chapter` given, its nodes show the author's groups and colours. */
export function drawChart(
  source: StoryDataSource,
  chapterIndex: number,
  starMap: PloqButtonConfig,
  orientation = starMap.presentation.orientation,
  chapter?: PloqChapter,
): Chart {
  const { nodes, edges, progress } = chapter ? foldGroups(source, chapter) : source;
  const scenes = new Map(chapter?.scenes.map((scene) => [scene.id, scene]));
  const visited = new Set(progress.visitedNodeIds);
  const toStop = ({ id, type, label, coverRef = '' }: StoryDataSourceNode): ChartStop => {
    const state = id === progress.currentNodeId ? 'current' : visited.has(id) ? 'reached' : 'locked';
    const { borderOverrideColor: borderColor, coverScaleMode: coverFit } = scenes.get(id) ?? {};
    return { id, type, label, state, coverRef, borderColor, coverFit };
  };
  const own = nodes.filter((node) => node.chapterIndex === chapterIndex);
  const stops = own.map(toStop).filter(({ state }) => state !== 'locked' || !starMap.lockedHidden);

  const explored = new Set(progress.exploredEdgeIds);
  const live = new Set(progress.liveEdgeIds);
  const lines = edges.filter(({ id }) => explored.has(id) || !starMap.lockedHidden);
  const entry = own.find(({ isEntry }) => isEntry);
  return {
    place: arrangeStarChart(stops, lines, entry?.id, { ...starMap, orientation }),
    stateOf: ({ id }) => (live.has(id) ? 'live' : explored.has(id) ? 'former' : 'unknown'),
  };
}

/** Whether the bounding box of the points touches the area. */
export function isInArea(points: readonly StarChartPoint[], { x, y, width, height }: StarChartRect): boolean {
  const isApart = (axis: 'x' | 'y', from: number, length: number) =>
    points.every((point) => point[axis] < from) || points.every((point) => point[axis] > from + length);
  return !isApart('x', x, width) && !isApart('y', y, height);
}
