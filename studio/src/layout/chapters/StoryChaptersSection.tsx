/*
 * Shows the chapter outline of a work with a menu for each chapter, a delete confirmation and a
 * properties dialog. The list reports which chapter's menu to open, the menu's pick either opens
 * the dialog, starts cover extraction or asks before deleting, and the actual edits go out through
 * the callbacks in the props. The open menu and the edited chapter are kept as unit ids and turned
 * into indexes when needed, because the callbacks expect indexes.
 */
import { BookOpen, Image, Pencil, Plus, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { PloqAssetFolder, PloqChapter } from '#schema';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { setOutlineCommandHandlers } from '#studio/registries/handlers.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { ChapterList } from './ChapterList.tsx';
import { ChapterPropertiesDialog } from './ChapterPropertiesDialog.tsx';
import { chapterHeading, currentChapterLine } from './chapterTexts.ts';

/**
 * The optional callbacks decide what is offered: without `onAddChapter` there is no add button,
 * and without `onDeleteChapter` or `onAutoExtractCovers` the menu lacks that entry.
 */
export interface StoryChaptersSectionProps {
  chapters: readonly PloqChapter[];
  selectedChapterIndex: number;
  onSelectChapter: (index: number) => void;
  onAddChapter?: (() => void) | undefined;
  /** Called after the author has confirmed. */
  onDeleteChapter?: ((index: number) => void) | undefined;
  /**
   * Not read in this component; it reaches `ChapterList` with the rest of the props, as
   * `onSelectChapter` does.
   */
  onReorderChapter?: ((draggedIndex: number, targetIndex: number) => void) | undefined;
  /** Opens the dialog that makes scene covers. It calls `onChapterCover` if the chapter itself has got a new one. */
  onAutoExtractCovers?: ((index: number, onChapterCover?: (coverAssetId: string) => void) => void) | undefined;
  /**
   * The properties dialog receives these only if `onUpdateChapter` is given as well.
   */
  images: PloqAssetFolder | undefined;
  onUpdateChapter?: ((index: number, fields: Partial<PloqChapter>) => void) | undefined;
}

/**
 * The chapter whose menu is open, and the point the menu is anchored to. Null in the state below
 * means closed.
 */
interface OpenMenu {
  unitId: string;
  at: { x: number; y: number };
}

export function StoryChaptersSection(props: StoryChaptersSectionProps) {
  const { chapters, selectedChapterIndex, onAddChapter, onDeleteChapter, onAutoExtractCovers, onUpdateChapter } = props;
  const { t } = useLanguage();
  const projectRoot = useProjectRoot();
  const [isCollapsed, setIsCollapsed] = useState(false);
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [editedId, setEditedId] = useState<string | null>(null);
  // Chapters may move while a menu or dialog is open, so their indexes are looked up by id.
  const latest = useLatest(props);
  // Gives -1 for an undefined id or a chapter that is gone. `chapters[-1]` is undefined, so the
  // properties dialog disappears by itself when its chapter is deleted.
  const indexOf = (unitId: string | undefined) => chapters.findIndex((chapter) => chapter.unitId === unitId);
  const editedIndex = indexOf(editedId ?? undefined);
  const edited = chapters[editedIndex];

  // Runs after the confirmation, perhaps long after the render that created it, so it reads the
  // chapters through `latest`. If the chapter stood at index 2 when the question was asked and has
  // since moved to 0, index 0 is deleted. If it is gone, nothing happens.
  const deleteChapter = (unitId: string) => {
    const index = latest.current.chapters.findIndex((chapter) => chapter.unitId === unitId);
    if (index >= 0) onDeleteChapter?.(index);
  };
  // Only asks; the deletion itself waits for `onConfirm`. The heading and the counts in the text
  // are those of the moment of asking. The note about kept files needs a project root, since it
  // speaks of the work's folder.
  const confirmDelete = (chapter: PloqChapter) =>
    void dialogRegistry.open('builtin.dialog.confirm', {
      title: t('topbar.confirm.delete_chapter.title', '删除章节'),
      message: t('topbar.confirm.delete_chapter.message', '您确定要删除章节「{chapter}」吗？', {
        chapter: chapterHeading(chapter, indexOf(chapter.unitId), t),
      }),
      detail: t(
        'topbar.confirm.delete_chapter.detail',
        '其中的 {scenes} 个场景、{interactions} 个交互分流以及连线都将一起删除。可以撤销。',
        { scenes: chapter.scenes.length, interactions: chapter.interactions.length },
      ),
      note:
        projectRoot &&
        t('topbar.confirm.delete_chapter.kept', '撤销记录有限，章节文件会另外保留在作品文件夹的 {folder} 中。', {
          folder: '.HV/originals',
        }),
      confirmLabel: t('topbar.confirm.delete_chapter.confirm', '确认删除'),
      cancelLabel: t('topbar.confirm.delete_chapter.cancel', '取消'),
      danger: true,
      // Passes the id and not the index, which could point to another chapter by then.
      onConfirm: () => deleteChapter(chapter.unitId),
    });
  // Keeps at least one chapter in the work. With a single chapter the menu has no delete entry and
  // the command handler does nothing.
  const canDelete = Boolean(onDeleteChapter) && chapters.length > 1;
  // Extensions can delete a chapter by command. The author is asked to confirm then too.
  useEffect(() =>
    setOutlineCommandHandlers({
      // The effect has no dependency list, so it registers a new handler after each render. That
      // keeps `canDelete`, `chapters` and `confirmDelete` current; with an empty list the handler
      // would keep using the chapters of the first render. An index outside the list finds no
      // chapter and opens nothing.
      onDeleteChapter: (index) => canDelete && chapters[index] && confirmDelete(chapters[index]),
    }),
  );
  // Handles a pick from the menu for the chapter the menu was opened on, and does nothing if that
  // chapter no longer exists. The last branch takes any action other than `edit` and `covers`, so
  // a new menu entry needs a branch of its own, or it would ask to delete the chapter.
  const pick = (action: string) => {
    const index = indexOf(menu?.unitId);
    const chapter = chapters[index];
    if (!chapter) return;
    if (action === 'edit') setEditedId(chapter.unitId);
    else if (action === 'covers') onAutoExtractCovers?.(index);
    else confirmDelete(chapter);
  };

  const addLabel = t('left_sidebar.outline.add_chapter', '新增章节');
  const coversLabel = t('left_sidebar.outline.auto_scene_covers', '自动生成场景封面');
  return (
    <>
      <UnityComponent
        showChevron
        collapsed={isCollapsed}
        onToggleCollapsed={setIsCollapsed}
        title={
          <span className="chapters-title">
            <BookOpen />
            {t('left_sidebar.outline.section_title', '章节大纲')}
            <span>{chapters.length}</span>
          </span>
        }
        headerActions={
          onAddChapter && (
            <IconButton label={addLabel} onClick={onAddChapter}>
              <Plus />
            </IconButton>
          )
        }
        summary={
          <p className="chapters-current">
            {currentChapterLine(chapters[selectedChapterIndex], selectedChapterIndex, t)}
          </p>
        }
      >
        <ChapterList {...props} onOpenMenu={(unitId, at) => setMenu({ unitId, at })} />
      </UnityComponent>
      <DropdownMenu
        open={menu !== null}
        onOpenChange={(isOpen) => !isOpen && setMenu(null)}
        anchorPoint={menu?.at}
        ariaLabel={t('left_sidebar.outline.chapter_menu', '章节操作')}
        minWidth={180}
        onPick={pick}
        items={[
          { id: 'edit', label: t('left_sidebar.outline.dialog_title', '章节属性与访问'), icon: <Pencil /> },
          ...(onAutoExtractCovers ? [{ id: 'covers', label: coversLabel, icon: <Image /> }] : []),
          ...(canDelete
            ? [
                {
                  id: 'delete',
                  label: t('left_sidebar.outline.delete_chapter', '删除章节'),
                  icon: <Trash2 />,
                  danger: true,
                },
              ]
            : []),
        ]}
      />
      {edited && (
        <ChapterPropertiesDialog
          key={edited.unitId}
          chapter={edited}
          chapterIndex={editedIndex}
          images={onUpdateChapter && props.images}
          onAutoExtractCover={onAutoExtractCovers && ((onCover) => onAutoExtractCovers(editedIndex, onCover))}
          onSave={(fields) => onUpdateChapter?.(editedIndex, fields)}
          onClose={() => setEditedId(null)}
        />
      )}
    </>
  );
}
