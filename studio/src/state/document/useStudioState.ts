/*
 * Joins the hooks of the open work into the one object that the root view uses. The snapshot comes
 * from `usePloqProject` and goes to the chapter editor, the meta editor, the derived data and
 * publishing; the two editors send changes back through `updateSnapshot`. View state and selection
 * hang on the project key, so the key is worked out before them.
 */
import { useCallback, useLayoutEffect } from 'react';
import { useLanguage } from '#studio/auth/language.tsx';
import { useProjectRoot } from '#studio/auth/projectRoot.tsx';
import type { DeletedNodesRecord } from '../edits/nodes.ts';
import { appendRecycleBinEntry, type RecycleBinEntry, removeRecycleBinEntry } from '../edits/recycleBin.ts';
import { useChapterEditor } from '../edits/useChapterEditor.ts';
import { useDerivedData } from './derived.ts';
import { useDocumentEditShortcuts } from './editHistoryHooks.ts';
import { useMetaEditor } from './metaEditor.ts';
import { usePublishing } from './publishing.ts';
import { usePloqProject } from './usePloqProject.ts';
import { useProjectLifecycle } from './useProjectLifecycle.ts';
import { useViewportState, useWorkbenchViewState } from './viewState.ts';

/** Everything through which the window's root view reaches the open work. */
export function useStudioState() {
  const project = usePloqProject();
  const { snapshot, snapshotRef, updateSnapshot, vtsResult } = project;
  useDocumentEditShortcuts();
  const projectRoot = useProjectRoot();
  // The folder takes precedence as the key, so two folders count as different works even if their
  // bundle ids are equal. Null means that there is neither a folder nor a snapshot.
  const projectKey = projectRoot ?? snapshot?.main.meta.bundleId ?? null;

  const viewport = useViewportState(projectKey);
  const { focusMode, setFocusMode, consoleVisibleBeforeFocusRef } = viewport;
  const exitFocus = useCallback(() => {
    consoleVisibleBeforeFocusRef.current = null;
    setFocusMode(false);
  }, [consoleVisibleBeforeFocusRef, setFocusMode]);
  const selection = useProjectLifecycle(projectKey, focusMode, exitFocus);
  const workbench = useWorkbenchViewState(projectKey);

  const { selectedChapterIndex, selectedNode, setSelectedNode, setSelectedChapterIndex, handleSelectNode } = selection;
  const chapterEditor = useChapterEditor({
    snapshotRef,
    updateSnapshot,
    selectedChapterIndex,
    selectedNode,
    setSelectedNode,
    setSelectedChapterIndex,
    handleSelectNode,
    ...recycleBinOf(projectRoot),
  });
  // Runs before the paint whenever the snapshot changes, so that a selected node taken from the
  // previous snapshot doesn't stay on screen.
  useLayoutEffect(() => chapterEditor.refreshSelectedNode(), [chapterEditor, snapshot]);
  useLayoutEffect(
    () => chapterEditor.refreshSelectedChapter(projectKey),
    [chapterEditor, projectKey, snapshot, selectedChapterIndex],
  );
  const handleRestoreRecycleBinEntry = useCallback(
    (entry: RecycleBinEntry): boolean => {
      // The entry's id is also the id of the deletion that made it. Once the nodes are back,
      // undoing that deletion would restore them a second time, so its undo is dropped. If the
      // restore fails, the undo stays.
      const isRestored = chapterEditor.handleRestoreDeletedNodes(entry);
      if (isRestored) chapterEditor.invalidateUndoForOperation(entry.id);
      return isRestored;
    },
    [chapterEditor],
  );

  const { lang: language } = useLanguage();
  const derived = useDerivedData({ snapshot, vtsResult, selectedChapterIndex, language });
  const metaEditor = useMetaEditor({ snapshot, snapshotRef, updateSnapshot, setSelectedNode });
  const { downloadPloq } = usePublishing(snapshot);

  // Where two parts share a key, the later one wins, so the order of the spreads matters.
  return {
    ...project,
    ...viewport,
    ...workbench,
    ...selection,
    ...derived,
    downloadPloq,
    ...chapterEditor,
    handleRestoreRecycleBinEntry,
    ...metaEditor,
  };
}

export type StudioState = ReturnType<typeof useStudioState>;

/** Deleted nodes go to the recycle bin of the project folder, and leave it when their deletion is undone. */
function recycleBinOf(projectRoot: string | null) {
  // Without a folder the chapter editor gets no callbacks, and deletions leave no entry.
  if (!projectRoot) return {};
  // The edit doesn't wait for the bin. A failed write is only logged, and the deletion or undo
  // stands.
  const inBackground = (task: Promise<unknown>) =>
    void task.catch((error: unknown) => console.warn('[recycleBin] 回收池写入失败', error));
  return {
    onNodesDeleted: (record: DeletedNodesRecord, operationId: string) =>
      inBackground(appendRecycleBinEntry(projectRoot, record, operationId)),
    onNodesRestoredViaUndo: (record: DeletedNodesRecord, operationId: string) =>
      inBackground(removeRecycleBinEntry(projectRoot, operationId, record.chapterUnitId)),
  };
}
