import type { PloqSnapshot } from '#schema';
import type { ChapterEditor } from '#studio/state/edits/chapterEditor.ts';

export interface CanvasProps {
  /** A work that holds the shown chapter alone. */
  snapshot: PloqSnapshot | null;
  /** The whole work: whether a player can come along a connection depends on the chapters before. */
  connectivitySnapshot: PloqSnapshot | null;
  /** The index of the shown chapter in the work. */
  chapterIndex: number;
  /** Edits the work. Each change comes back as the next snapshot. */
  editor: ChapterEditor;
  /** "2.5d" tilts the canvas. */
  view?: '2d' | '2.5d';
  /** Whether the canvas is the tab in front. */
  isActive: boolean;
  projectRoot: string | null;
  /** Changes when media have to be looked up again. */
  assetResolverVersion: number;

  onNodeClick: () => void;

  /** A node to bring into view; a higher number asks again. */
  focusNodeId: string | null;
  focusNodeSeq: number;
  onFocusNodeConsumed: () => void;
}
