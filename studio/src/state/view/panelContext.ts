import { type PloqSnapshot, resolveActiveTheme } from '#schema';
import { openDocument, type OpenWork } from '../document/openWork.ts';
import { getView } from './viewState.ts';

/** What the panels of extensions, their labels and their `when` clauses learn of the open work. */
export function workContextOfPanels(
  work: OpenWork = openDocument.work,
  snapshot: PloqSnapshot | null = openDocument.getView().snapshot,
  { selectedChapterIndex, selectedNode, selectedNodeIds } = getView(),
) {
  const themes = snapshot?.main.themes ?? [];
  return {
    projectRoot: work.projectRoot,
    snapshot,
    /** Takes the next work, or a function of the latest one. */
    onUpdateSnapshot: (
      next: PloqSnapshot | ((latest: PloqSnapshot) => PloqSnapshot),
      meta?: Parameters<OpenWork['edit']>[1],
    ) => work.edit(typeof next === 'function' ? next : () => next, meta),
    selectedChapterIndex,
    selectedNode,
    selectedNodeIds,
    defaultScreenOrientation: snapshot?.main.meta.screenOrientation,
    baseTheme: resolveActiveTheme(themes),
    baseEndingTheme: resolveActiveTheme(themes, 'ending'),
  };
}
