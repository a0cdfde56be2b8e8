import { normalizeInteractionExits, type PloqSnapshot, resolveActiveTheme } from '#schema';
import { openDocument, type OpenWork } from '../document/openWork.ts';
import { isScene, type StoryNode } from '../edits/connections.ts';
import { findSelectedNode } from './selectedNode.ts';
import { getView } from './viewState.ts';

/** Returns what extension panels, their labels and their `when` clauses get from the open work. */
export function workContextOfPanels(
  work: OpenWork = openDocument.work,
  snapshot: PloqSnapshot | null = openDocument.getView().snapshot,
  view = getView(),
) {
  const themes = snapshot?.main.themes ?? [];
  const selectedNode = findSelectedNode(snapshot, view);
  return {
    projectRoot: work.projectRoot,
    snapshot,
    /** Takes the new work, or a function that changes the latest one. */
    onUpdateSnapshot: (
      next: PloqSnapshot | ((latest: PloqSnapshot) => PloqSnapshot),
      meta?: Parameters<OpenWork['edit']>[1],
    ) => work.edit(typeof next === 'function' ? next : () => next, meta),
    selectedChapterIndex: view.selectedChapterIndex,
    selectedNode: selectedNode ? recordOf(selectedNode) : null,
    selectedNodeIds: view.selectedNodeIds,
    defaultScreenOrientation: snapshot?.main.meta.screenOrientation,
    baseTheme: resolveActiveTheme(themes),
    baseEndingTheme: resolveActiveTheme(themes, 'ending'),
  };
}

/** Caches each node's record, so that effects of panels run again only when the node changes. */
const records = new WeakMap<StoryNode, ReturnType<typeof toRecord>>();

function recordOf(node: StoryNode) {
  const record = records.get(node) ?? toRecord(node);
  records.set(node, record);
  return record;
}

function toRecord(node: StoryNode) {
  const kind = isScene(node) ? 'scene' : 'interaction';
  const shown = isScene(node)
    ? { duration: node.totalDuration }
    : { prompt: node.choicePrompt, optionCount: normalizeInteractionExits(node).length };
  return { id: node.id, kind, position: node.canvasPosition ?? { x: 0, y: 0 }, data: { ...node, kind, ...shown } };
}
