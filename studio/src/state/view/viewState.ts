/** What the workbench shows of the open work: tab, selection, open stage, previewed file. Reset for each work. */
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
  /** A tool has opened the stage to take a picture of it. Closing it doesn't change the selected chapter. */
  isForPicture?: boolean | undefined;
  /** A preset is a file with one stage, or with one for each ending. */
  presetFilePath?: string | undefined;
  presetKind?: 'interaction' | 'ending' | undefined;
  /** The stage editor shows the sticker of this output. A higher `focusRequestId` repeats the request. */
  focusOutputId?: string | undefined;
  focusRequestId?: number | undefined;
}

const createView = () => ({
  viewportTab: 'blueprint' as ViewportTab,
  consoleVisible: false,
  /** Hides the sidebars' panels and the console. */
  focusMode: false,
  consoleVisibleBeforeFocus: null as boolean | null,

  selectedChapterIndex: 0,
  /** The selected nodes of the shown chapter. */
  selectedNodeIds: [] as readonly string[],
  /** Rises when a node is clicked, so that a click on the selected node opens its inspector too. */
  nodeClickToken: 0,
  /** The sticker that is selected on the stage. */
  selectedEntityId: null as string | null,

  stageContext: null as StageTarget | null,
  /** Project-relative path of the file that is open in the media editor. */
  mediaEditAsset: null as string | null,
  /** A project-relative path, or the name of a remote file. */
  previewAsset: null as string | null,
  /** The address of a previewed remote file; null for a file of the project. */
  previewUrl: null as string | null,
  /** Fetches the previewed remote file into the project. */
  previewDownload: null as (() => void) | null,

  // The asset pane's state. Kept here, so that it isn't lost when a click on a node closes the pane.
  assetSearch: '',
  assetCategory: 'all',
  /** Paths of the open folders in the asset tree. The project folder's path is empty. */
  openAssetFolders: new Set(['']) as ReadonlySet<string>,

  // Requests, reset to null by the view that handles them.
  forceViewportTab: null as ViewportTab | null,
  forceLeftTab: null as string | null,
  forcePaneTab: null as string | null,
  forceThemesNodeType: null as string | null,
  /** A node that the canvas should show. A higher `focusNodeSeq` repeats the request. */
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

// Resets the view state as soon as another work is open, so that this work is never drawn with the old state.
let shownWork = openDocument.work;
openDocument.subscribe(() => {
  if (shownWork === openDocument.work) return;
  shownWork = openDocument.work;
  setView(createView());
});

/** Selects nodes of the shown chapter. A single node ends focus mode, which would hide the node's inspector. */
export function selectNodes(nodeIds: readonly string[]): void {
  // Draw the latest work now, so that a node that was just created appears together with its selection.
  openDocument.showLatest();
  const ids = nodesInChapter(nodeIds, getView().selectedChapterIndex);
  if (!isSameSelection(getView().selectedNodeIds, ids)) setView({ selectedNodeIds: ids });
  if (ids.length === 1) exitFocusMode();
}

/** Leaves out nodes of other chapters. Returns the same list if nothing is left out. */
function nodesInChapter(nodeIds: readonly string[], chapterIndex: number): readonly string[] {
  const { scenes = [], interactions = [] } = openDocument.current?.chapters[chapterIndex] ?? {};
  const held = new Set([...scenes, ...interactions].map(({ id }) => id));
  return nodeIds.every((id) => held.has(id)) ? nodeIds : nodeIds.filter((id) => held.has(id));
}

export function isSameSelection(a: readonly string[], b: readonly string[]): boolean {
  return a === b || (a.length === b.length && a.every((id, index) => id === b[index]));
}

/** Shows a chapter and deselects nodes that it doesn't contain. Also call it after a change that removes nodes. */
export function selectChapter(selectedChapterIndex: number): void {
  // Draw the latest work now: after chapters were moved, the drawn work still has another chapter at this index.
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

/** Ends focus mode without reopening the console. */
export const exitFocusMode = (): void => setView({ focusMode: false, consoleVisibleBeforeFocus: null });
