/** The editor of the open work's story graph, tied to the window's selection and to the project's recycle bin. */
import { openDocument, type OpenWork, useOpenWork } from '../document/openWork.ts';
import { remapDetachedReferences } from '../export/assetReferences.ts';
import { pathFollowers } from '../files/pathFollowers.ts';
import { followReference } from '../files/renamedPaths.ts';
import { getView, selectChapter, selectNodes, subscribeView } from '../view/viewState.ts';
import { ChapterEditor, type ChapterEditorInput } from './chapterEditor.ts';
import { appendRecycleBinEntry, followMovedFiles, type RecycleBinEntry, removeRestoredEntry } from './recycleBin.ts';

const editors = new WeakMap<OpenWork, ChapterEditor>();
const clipboard: ChapterEditorInput['clipboard'] = { nodes: null };

pathFollowers.add((projectRoot, changes) => {
  // Nodes copied in another work name that work's files.
  if (clipboard.projectRoot === projectRoot)
    clipboard.nodes = remapDetachedReferences(clipboard.nodes, (file) => followReference(file, changes));
  inBackground(followMovedFiles(projectRoot, changes));
});

export const useChapterEditor = (): ChapterEditor => chapterEditorOf(useOpenWork());

export function chapterEditorOf(work: OpenWork): ChapterEditor {
  const editor = editors.get(work) ?? createEditor(work);
  editors.set(work, editor);
  return editor;
}

function createEditor(work: OpenWork): ChapterEditor {
  return new ChapterEditor({
    work,
    clipboard,
    get selectedChapterIndex() {
      return getView().selectedChapterIndex;
    },
    selectChapter,
    selectNodes,
    ...recycleBinOf(work.projectRoot),
  });
}

/** Updates the selected chapter after undo, redo and tool edits. Returns a function that stops this. */
export function keepSelectionInStep(): () => void {
  const editor = () => chapterEditorOf(openDocument.work);
  let { snapshot } = openDocument.getView();
  let { selectedChapterIndex } = getView();
  editor().refreshSelectedChapter();
  const stops = [
    openDocument.subscribe(() => {
      if (snapshot === openDocument.getView().snapshot) return;
      ({ snapshot } = openDocument.getView());
      editor().refreshSelectedChapter();
    }),
    subscribeView(() => {
      if (selectedChapterIndex === getView().selectedChapterIndex) return;
      ({ selectedChapterIndex } = getView());
      editor().refreshSelectedChapter();
    }),
  ];
  return () => stops.forEach((stop) => stop());
}

export const restoreRecycleBinEntry = (work: OpenWork, entry: RecycleBinEntry): boolean =>
  chapterEditorOf(work).restoreFromRecycleBin(entry, entry.id);

const inBackground = (task: Promise<unknown>) =>
  void task.catch((error: unknown) => console.warn('[recycleBin] 回收池写入失败', error));

/** Returns callbacks that put deleted nodes into the project's recycle bin, and remove them when that is undone. */
function recycleBinOf(
  projectRoot: string | null,
): Pick<ChapterEditorInput, 'onNodesDeleted' | 'onNodesRestoredViaUndo'> {
  if (!projectRoot) return {};
  return {
    onNodesDeleted: (record, operationId) => inBackground(appendRecycleBinEntry(projectRoot, record, operationId)),
    onNodesRestoredViaUndo: (_, operationId) => inBackground(removeRestoredEntry(projectRoot, operationId)),
  };
}
