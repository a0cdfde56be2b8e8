/*
 * Links the shared state of the studio to the chapter list. The open work supplies the chapters
 * and images, the view state supplies the selected index, and the chapter editor supplies the
 * callbacks that add, delete, reorder and update.
 */
import { useLanguage } from '#studio/i18n/language.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { useChapterEditor } from '#studio/state/edits/useChapterEditor.ts';
import { selectChapter, setView, useView } from '#studio/state/view/viewState.ts';
import { StoryChaptersSection } from './StoryChaptersSection.tsx';

/**
 * Selecting also switches the viewport to the blueprint tab, whichever tab was forced before.
 */
function showChapter(index: number): void {
  selectChapter(index);
  setView({ forceViewportTab: 'blueprint' });
}

/** The work as a whole. */
export function StoryAssetsPanel() {
  const { t } = useLanguage();
  const chapters = useWork((work) => work.chapters);
  const images = useWork((work) => work.resources?.images);
  const selectedChapterIndex = useView((view) => view.selectedChapterIndex);
  const editor = useChapterEditor();
  // Only a missing list shows this text; an empty array still renders the section.
  if (!chapters) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;
  return (
    <StoryChaptersSection
      {...{ chapters, images, selectedChapterIndex }}
      onSelectChapter={showChapter}
      onAddChapter={editor.handleAddChapter}
      onDeleteChapter={editor.handleDeleteChapter}
      onReorderChapter={editor.handleReorderChapters}
      onUpdateChapter={editor.handleUpdateChapterData}
    />
  );
}
