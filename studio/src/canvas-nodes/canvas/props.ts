import type { PloqSnapshot } from '#schema';
import type { SelectedNode } from '#studio/state/view/selection.ts';
import type { ChapterEditor } from '#studio/state/edits/chapterEditor.ts';

/** Edits go to the open work, which hands them back as the next snapshot. What is left out can't be done on this canvas. */
export interface CanvasProps {
  /** Holds the shown chapter alone. */
  snapshot: PloqSnapshot | null | undefined;
  /** The whole work: whether a player can come along a connection depends on the chapters before. */
  connectivitySnapshot?: PloqSnapshot | null;
  /** Of the shown chapter in the work. */
  chapterIndex?: number;
  view?: string;
  /** Whether the canvas is the tab in front. */
  isActive?: boolean;
  projectRoot?: string | null;
  /** Changes when media have to be looked up again. */
  assetResolverVersion?: number;

  onSelectNode?: (node: SelectedNode | null) => void;
  onSelectedNodeIdsChange?: (nodeIds: readonly string[]) => void;
  onNodeClick?: () => void;

  onAddNode?: ChapterEditor['handleAddNode'];
  onUpdateNode?: ChapterEditor['handleUpdateNodeData'];
  onDeleteNode?: ChapterEditor['handleDeleteNode'];
  onDeleteNodes?: ChapterEditor['handleDeleteNodes'];
  onUpdateConnections?: ChapterEditor['handleUpdateChapterConnections'];
  onUpdateNodePositions?: ChapterEditor['handleUpdateNodePositions'];
  onCopyNodes?: ChapterEditor['handleCopyNodes'];
  onPasteNodes?: ChapterEditor['handlePasteNodes'];
  onDuplicateNodes?: ChapterEditor['handleDuplicateNodes'];
  onBatchUpdateZoneMusic?: ChapterEditor['handleBatchUpdateZoneMusic'];
  onBatchUpdateGroupName?: ChapterEditor['handleBatchUpdateGroupName'];

  /** A node to bring into view; a higher number asks again. */
  focusNodeId?: string | null;
  focusNodeSeq?: number;
  onFocusNodeConsumed?: () => void;
}
