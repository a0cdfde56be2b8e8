import type { PloqSnapshot } from '#schema';
import type { ChapterEditor } from '#studio/state/edits/chapterEditor.ts';

export interface CanvasProps {
  /** The work reduced to the shown chapter, or the whole work if there is no such chapter. */
  snapshot: PloqSnapshot | null;
  /** The whole work, because whether a viewer can reach a connection depends on earlier chapters too. */
  connectivitySnapshot: PloqSnapshot | null;
  /** The index of the shown chapter in the work. */
  chapterIndex: number;
  /** Edits the work. Each change comes back as the next snapshot. */
  editor: ChapterEditor;
  /** "2.5d" tilts the canvas. */
  view?: '2d' | '2.5d';
  /** Whether the canvas is the shown tab. */
  isActive: boolean;
  projectRoot: string | null;
  /** Changes when media have to be looked up again. */
  assetResolverVersion: number;

  onNodeClick: () => void;

  /** A node to bring into view. A new `focusNodeSeq` asks for it once more, even for the same node. */
  focusNodeId: string | null;
  focusNodeSeq: number;
  onFocusNodeConsumed: () => void;
}
