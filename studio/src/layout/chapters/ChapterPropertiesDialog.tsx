/*
 * Edits a chapter's title, cover and cover fill as a draft that reaches the parent only on saving.
 * The fields show the chapter overlaid with `changes`; `save` hands over the changed fields and
 * then closes the dialog, while cancelling drops them. Two parts reach beyond the draft. The
 * access controls get just the chapter's index and pass nothing back here, and the automatic cover
 * is left to the parent, which returns an asset id through `setCover`.
 */
import { Image } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import type { PloqAssetFolder, PloqChapter } from '#schema';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { ChapterAccessControl } from '#studio/layout/commercial/TargetControls.tsx';

interface ChapterPropertiesDialogProps {
  chapter: PloqChapter;
  chapterIndex: number;
  /** The work's images. Without them the cover can't be changed. */
  images: PloqAssetFolder | undefined;
  /**
   * Its button is hidden if this is undefined. The id given to `onCover` joins the unsaved
   * changes.
   */
  onAutoExtractCover: ((onCover: (coverAssetId: string) => void) => void) | undefined;
  /**
   * Gets an empty object if the author saves without changing a field.
   */
  onSave: (fields: Partial<PloqChapter>) => void;
  onClose: () => void;
}

export function ChapterPropertiesDialog(props: ChapterPropertiesDialogProps) {
  const { chapter, chapterIndex, images, onAutoExtractCover, onSave, onClose } = props;
  const { t } = useLanguage();
  // Holds only the fields that the author has changed, so saving doesn't undo other edits.
  const [changes, setChanges] = useState<Partial<PloqChapter>>({});
  // Merges into the latest draft, not the one of this render. A cover that arrives late therefore
  // doesn't undo a title typed in the meantime.
  const change = (fields: Partial<PloqChapter>) => setChanges((earlier) => ({ ...earlier, ...fields }));
  // Fields that the author hasn't touched follow `chapter` if it changes while the dialog is open.
  // Choosing 'inherit' only sets `coverScaleModeCustomized` to false; the last `coverScaleMode`
  // stays, and the select ignores it.
  const { title, coverImageAssetId, coverScaleMode, coverScaleModeCustomized } = { ...chapter, ...changes };
  const setCover = (cover: string) => change({ coverImageAssetId: cover });
  // A title made of spaces counts as empty.
  const canSave = title.trim() !== '';
  const fillLabel = t('left_sidebar.outline.cover_fill', '封面填充模式');
  const save = () => {
    // The title is trimmed only if it was changed: " Act 1 " is saved as "Act 1". Otherwise
    // nothing is spread, and the title stays out of the saved fields.
    onSave({ ...changes, ...(changes.title && { title: changes.title.trim() }) });
    onClose();
  };
  const saveOnEnter = (event: KeyboardEvent) => {
    // While text is being composed, Enter confirms the characters and must not save. `canSave` is
    // tested again because the disabled button doesn't stop the key.
    if (event.key === 'Enter' && !isComposing(event) && canSave) save();
  };
  return (
    <DialogWindow
      title={t('left_sidebar.outline.dialog_title', '章节属性与访问')}
      ariaLabel={t('left_sidebar.outline.dialog_label', '编辑章节')}
      width={380}
      height="fit-content"
      className="chapter-dialog"
      onClose={onClose}
      footer={
        <>
          <StudioButton onClick={onClose}>{t('common.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" disabled={!canSave} onClick={save}>
            {t('left_sidebar.outline.save_chapter', '保存章节')}
          </StudioButton>
        </>
      }
    >
      <label>
        {t('left_sidebar.outline.chapter_name', '章节名称')}
        <input
          className="studio-input"
          autoFocus
          value={title}
          onChange={(event) => change({ title: event.target.value })}
          onFocus={(event) => event.target.select()}
          onKeyDown={saveOnEnter}
        />
      </label>
      {images && (
        <div role="group" aria-label={t('left_sidebar.outline.chapter_cover', '章节封面')}>
          <div className="chapter-cover-head">
            <Image /> {t('left_sidebar.outline.chapter_cover', '章节封面')}
            {onAutoExtractCover && (
              <StudioButton size="compact" onClick={() => onAutoExtractCover(setCover)}>
                {t('left_sidebar.outline.auto_scene_covers', '自动生成场景封面')}
              </StudioButton>
            )}
          </div>
          <VideoAssetPicker
            root={images}
            kind="images"
            value={coverImageAssetId}
            emptyLabel={t('left_sidebar.outline.without_cover', '— 无封面 —')}
            onChange={setCover}
          />
        </div>
      )}
      <div role="group" aria-label={fillLabel}>
        {fillLabel}
        <RowSelect
          ariaLabel={fillLabel}
          value={coverScaleModeCustomized ? coverScaleMode : 'inherit'}
          options={[
            { value: 'inherit', label: t('inspector.scene.scale_inherit', '沿用星路图全局默认') },
            { value: 'cover', label: t('inspector.scene.scale_cover', '等比裁剪填满 (Cover)') },
            { value: 'contain', label: t('inspector.scene.scale_show_all', '等比完整显示 (Contain)') },
          ]}
          onChange={(fill: PloqChapter['coverScaleMode'] | 'inherit') =>
            change({
              coverScaleModeCustomized: fill !== 'inherit',
              ...(fill !== 'inherit' && { coverScaleMode: fill }),
            })
          }
        />
      </div>
      <ChapterAccessControl chapterIndex={chapterIndex} />
      <p className="hv-note">
        {t(
          'left_sidebar.outline.chapter_save_note',
          '访问设置与自动生成封面即时保存，可撤销；名称与手动选择的封面点击确认后保存。',
        )}
      </p>
    </DialogWindow>
  );
}
