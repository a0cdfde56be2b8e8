/*
 * Runs an insertion on the open work and reports the outcome, with separate errors for a missing
 * work and a missing chapter.
 */
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { focusChapterNode } from '#studio/state/view/navigation.ts';
import { getView } from '#studio/state/view/viewState.ts';
import type { InsertPreset, PresetInsertion } from './presets.ts';

interface Notices {
  done: (insertion: PresetInsertion) => string;
  noChapter: string;
}

/** Inserts a preset into the chapter on the canvas, and moves the view to its first node. */
export function useInsertPreset(): (insert: InsertPreset, notices: Notices) => void {
  const work = useOpenWork();
  return (insert, { done, noChapter }) => {
    const insertion = work.current && insert(work.current, getView().selectedChapterIndex);
    if (!insertion)
      return void notify(
        'error',
        work.current ? noChapter : translate('left_sidebar.detective.no_work', '当前未加载作品工程'),
      );
    // The edit comes before the focus, since the node to focus exists only in the new snapshot. An
    // insertion that returned null has left above without changing anything.
    work.edit(() => insertion.nextSnapshot);
    focusChapterNode(insertion.firstNewNodeId);
    notify('success', done(insertion));
  };
}
