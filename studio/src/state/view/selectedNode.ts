/** The selected story node. The view state holds only ids, so the node itself is read from the work. */
import type { PloqSnapshot } from '#schema';
import { openDocument, useWork } from '../document/openWork.ts';
import { findStoryNode, type StoryNode } from '../edits/connections.ts';
import { getView, useView, type WorkbenchView } from './viewState.ts';

type Selection = Pick<WorkbenchView, 'selectedChapterIndex' | 'selectedNodeIds'>;

/** Returns undefined unless exactly one node is selected. */
export function findSelectedNode(
  work: PloqSnapshot | null = openDocument.current,
  { selectedChapterIndex, selectedNodeIds }: Selection = getView(),
): StoryNode | undefined {
  const chapter = work?.chapters[selectedChapterIndex];
  return chapter && selectedNodeIds.length === 1 ? findStoryNode(chapter, selectedNodeIds[0]!) : undefined;
}

/** Returns a part of the selected node, for drawing only. `select` must not make a new object. */
export function useSelectedNode<Part>(select: (node: StoryNode) => Part): Part | undefined {
  const selectedChapterIndex = useView((view) => view.selectedChapterIndex);
  const selectedNodeIds = useView((view) => view.selectedNodeIds);
  return useWork((work) => {
    const node = findSelectedNode(work, { selectedChapterIndex, selectedNodeIds });
    return node && select(node);
  });
}
