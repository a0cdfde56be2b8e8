/*
 * Connects the chapter list to the open work: chapters and images come from the document, the
 * selection from the view state, and changes go back through the chapter editor.
 */
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { useChapterEditor } from '#studio/state/edits/useChapterEditor.ts';
import { showChapter } from '#studio/state/view/navigation.ts';
import { useView } from '#studio/state/view/viewState.ts';
import { StoryChaptersSection } from '../chapters/StoryChaptersSection.tsx';

export function WorkChapters() {
  const chapters = useWork((work) => work.chapters);
  const images = useWork((work) => work.resources?.images);
  const selectedChapterIndex = useView((view) => view.selectedChapterIndex);
  // Without a project folder the list gets no handler for extracting covers; with one, the handler
  // opens a dialog for the chapter at the given index.
  const { projectRoot } = useOpenWork();
  const editor = useChapterEditor();
  // Stays below the hooks, which must run on every render.
  if (!chapters) return null;
  return (
    <StoryChaptersSection
      {...{ chapters, images, selectedChapterIndex }}
      onSelectChapter={showChapter}
      onAddChapter={editor.addChapter}
      onDeleteChapter={editor.deleteChapter}
      onReorderChapter={editor.reorderChapters}
      onAutoExtractCovers={
        projectRoot
          ? (index, onChapterCover) =>
              dialogRegistry.open('builtin.dialog.autoExtractCover', {
                chapterId: chapters[index]!.unitId,
                onChapterCover,
              })
          : undefined
      }
      onUpdateChapter={editor.updateChapterData}
    />
  );
}
