/**
 * The window messages between the studio's star-map viewport and the player page that draws the chart. They travel in
 * the simulator's envelope.
 */
import type { PloqSnapshot } from '#schema';
import type { StarChartRect } from '../starchart/index.ts';
import type { SentWork } from './workChanges.ts';

export interface StarChartProps {
  snapshot: PloqSnapshot;
  chapterIndex: number;
  /** The node that is selected in the studio. */
  activeNodeId: string | null;
  /** The whole chapter, or what a new viewer would see of it. */
  previewMode: 'full' | 'fog';
  isEditingLayout: boolean;
  orientation: 'horizontal' | 'vertical';
}

export type SentStarChart = Omit<StarChartProps, 'snapshot'> & SentWork;

export type StarChartCommand =
  | ({ type: 'INIT_STARCHART'; projectRoot?: string } & SentStarChart)
  | ({ type: 'UPDATE_STARCHART_PROPS' } & SentStarChart)
  | { type: 'STARCHART_FIT_VIEW' | 'STARCHART_ZOOM_IN' | 'STARCHART_ZOOM_OUT' | 'STARCHART_RESET_ZOOM' };

export type StarChartEvent =
  | { type: 'STARCHART_READY'; capabilities?: readonly string[] }
  | { type: 'STARCHART_ZOOM_CHANGED'; zoomPercent: number }
  /** Moved nodes and changed regions are sent at the end of a drag, so that each drag is one undo step. */
  | { type: 'STARCHART_NODE_MOVED'; nodeId: string; x: number; y: number; pinned: boolean }
  | { type: 'STARCHART_REGION_CHANGED'; regionId: string; rect: StarChartRect }
  | { type: 'STARCHART_REGION_DELETED'; regionId: string }
  /** Asks the studio to show this node in the story canvas. */
  | { type: 'STARCHART_FOCUS_NODE'; nodeId: string }
  | { type: 'STARCHART_CHAPTER_CHANGED'; chapterIndex: number }
  | { type: 'STARCHART_SEEK_NODE'; nodeId: string; chapterIndex: number };
