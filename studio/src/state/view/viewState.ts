/** What the workbench shows of the open work: tab, selection, open stage, previewed file. Each work starts afresh. */
import { useSyncExternalStore } from 'react';
import type { StageEditingContext } from '#core';
import type { EndingType } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { consoleVisibilityTracker } from '#studio/registries/signals/trackers.ts';
import { openDocument } from '../document/openWork.ts';

export type ViewportTab = 'blueprint' | 'stage' | 'play' | 'preview' | 'starmap' | 'media-edit';

/** The stage that is open in the stage tab. */
export interface StageTarget extends StageEditingContext {
  targetType: 'interaction' | 'ending' | 'ending-default' | 'loading' | 'preset';
  targetLabel: string;
  chapterTitle: string;
  endingVariant?: EndingType | undefined;
  /** A tool has opened it to take its picture. The author stays in the chapter that was selected. */
  isForPicture?: boolean | undefined;
  /** Presets are files of their own, with one stage or one for each ending. */
  presetFilePath?: string | undefined;
  presetKind?: 'interaction' | 'ending' | undefined;
  /** Brings the sticker of this output into view; a higher number asks again. */
  focusOutputId?: string | undefined;
  focusRequestId?: number | undefined;
}

const createView = () => ({
  viewportTab: 'blueprint' as ViewportTab,
  consoleVisible: false,
  /** Leaves the viewport alone on the screen. */
  focusMode: false,
  consoleVisibleBeforeFocus: null as boolean | null,

  selectedChapterIndex: 0,
  /** The selected story nodes, all of the shown chapter. */
  selectedNodeIds: [] as readonly string[],
  /** Rises with every click on a node, since a click on the selected one opens its inspector too. */
  nodeClickToken: 0,
  /** The sticker that is selected on the stage. */
  selectedEntityId: null as string | null,

  stageContext: null as StageTarget | null,
  /** Project-relative path of the file that is open in the media editor. */
  mediaEditAsset: null as string | null,
  /** A project-relative path, or the name of a remote file. */
  previewAsset: null as string | null,
  /** Where a previewed remote file lies; null for a file of the project. */
  previewUrl: null as string | null,
  /** Fetches the previewed remote file into the project. */
  previewDownload: null as (() => void) | null,

  // What the asset pane lists. A click on a node takes the pane away, and the author comes back to the same files.
  assetSearch: '',
  assetCategory: 'all',
  /** Paths of the folders that are open in its tree; the project's own is empty. */
  openAssetFolders: new Set(['']) as ReadonlySet<string>,

  // Requests: the view that serves one sets it back to null.
  forceViewportTab: null as ViewportTab | null,
  forceLeftTab: null as string | null,
  forcePaneTab: null as string | null,
  forceThemesNodeType: null as string | null,
  /** A node for the canvas to bring into view; a higher `focusNodeSeq` asks again. */
  focusNodeId: null as string | null,
  focusNodeSeq: 0,
});

export type WorkbenchView = ReturnType<typeof createView>;

const store = createSignalStore(createView());

export const getView = store.get;
export const subscribeView = store.subscribe;

/** Draws again only when the selected part changes. `select` must not make a new object. */
export function useView<Part>(select: (view: WorkbenchView) => Part): Part {
  return useSyncExternalStore(store.subscribe, () => select(store.get()));
}

export function setView(changes: Partial<WorkbenchView>): void {
  const view = store.get();
  const names = Object.keys(changes) as (keyof WorkbenchView)[];
  if (names.every((name) => Object.is(changes[name], view[name]))) return;
  store.set({ ...view, ...changes });
  if (changes.consoleVisible) consoleVisibilityTracker.markOpened();
}

// Resets in the same task as the change of work, so that the next work is never drawn with the last one's view state.
let shownWork = openDocument.work;
openDocument.subscribe(() => {
  if (shownWork === openDocument.work) return;
  shownWork = openDocument.work;
  setView(createView());
});

/** Selects nodes of the shown chapter. A single one opens its inspector, so that focus mode ends. */
export function selectNodes(nodeIds: readonly string[]): void {
  // A node that was just made is drawn together with its selection.
  openDocument.showLatest();
  const ids = nodesInChapter(nodeIds, getView().selectedChapterIndex);
  if (!isSameSelection(getView().selectedNodeIds, ids)) setView({ selectedNodeIds: ids });
  if (ids.length === 1) exitFocusMode();
}

/** Leaves out nodes that lie elsewhere. The list stays the same object when none do. */
function nodesInChapter(nodeIds: readonly string[], chapterIndex: number): readonly string[] {
  const { scenes = [], interactions = [] } = openDocument.current?.chapters[chapterIndex] ?? {};
  const held = new Set([...scenes, ...interactions].map(({ id }) => id));
  return nodeIds.every((id) => held.has(id)) ? nodeIds : nodeIds.filter((id) => held.has(id));
}

export function isSameSelection(a: readonly string[], b: readonly string[]): boolean {
  return a === b || (a.length === b.length && a.every((id, index) => id === b[index]));
}

/** Shows a chapter, or takes up a change of the shown one. Nodes that it doesn't hold are no longer selected. */
export function selectChapter(selectedChapterIndex: number): void {
  // Where chapters were just moved, the drawn work still has another one at this place.
  openDocument.showLatest();
  const { selectedChapterIndex: before, selectedNodeIds, focusNodeId } = getView();
  setView({
    selectedChapterIndex,
    selectedNodeIds: nodesInChapter(selectedNodeIds, selectedChapterIndex),
    focusNodeId: selectedChapterIndex === before ? focusNodeId : null,
  });
}

export const toggleConsole = (): void => setView({ consoleVisible: !getView().consoleVisible });

export function toggleFocusMode(): void {
  const { focusMode, consoleVisible, consoleVisibleBeforeFocus } = getView();
  if (focusMode) setView({ focusMode: false, consoleVisible: consoleVisibleBeforeFocus ?? consoleVisible });
  else setView({ focusMode: true, consoleVisible: false, consoleVisibleBeforeFocus: consoleVisible });
}

/** The console stays as it is now, whatever it was before focus mode. */
export const exitFocusMode = (): void => setView({ focusMode: false, consoleVisibleBeforeFocus: null });
