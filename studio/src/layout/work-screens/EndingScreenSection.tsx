/*
 * Shows the settings of one ending type: a preview of the default stage, buttons to edit it or
 * apply it to scenes, fields for its texts, and the list of scenes that end this way. The scenes
 * come from the parent, while the texts are read from the open work. Changes to texts and the
 * batch change go through edit, which hands over the work to build the next one from. Layout
 * changes are left to the stage editor, opened either for the default or for a single scene.
 */
import { ChevronDown, ChevronRight, Palette } from 'lucide-react';
import { useState } from 'react';
import { type EndingType, resolveEndingCopy } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { applyDefaultEndingStage, copyVariantOf } from '#studio/state/stages/endings.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import { EndingDefaultApplyDialog } from './EndingDefaultApplyDialog.tsx';
import { EndingDefaultPreview } from './EndingDefaultPreview.tsx';
import { endingPresentationOf, type EndingSceneEntry, type EndingTextField, withEndingText } from './endingScreens.ts';

interface EndingScreenProps {
  variant: EndingType;
  typeLabel: string;
  scenes: readonly EndingSceneEntry[];
}

/**
 * Holds only whether the batch dialog is open. The dialog is mounted just for that time, so its
 * search and ticks start empty at each opening.
 */
export function EndingScreenSection({ variant, typeLabel, scenes }: EndingScreenProps) {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  const [isApplying, setIsApplying] = useState(false);
  // The default belongs to no scene, so the ending type serves as the target id as well as the
  // variant.
  const editDefault = () =>
    openStageEditor({
      targetType: 'ending-default',
      targetId: variant,
      endingVariant: variant,
      targetLabel: t('ending_defaults.editor_title', '默认{type}排版', { type: typeLabel }),
    });
  // Makes the chosen scenes follow the default again, as one edit for the whole choice. A scene
  // may have vanished from the work while the dialog was open, in which case the change is refused
  // with an error.
  const apply = (sceneIds: string[]) => {
    try {
      edit((work) => applyDefaultEndingStage(work, variant, sceneIds));
      // Must come after the edit: if the edit throws, this line is skipped, so the dialog stays
      // open with its ticks and the user can correct the choice.
      setIsApplying(false);
    } catch (error) {
      // Tells the user why, since the dialog itself has no place for an error.
      notify('error', errorText(error));
    }
  };
  return (
    <>
      <EndingDefaultPreview variant={variant} />
      <div className="prop-actions *:grow" data-hint-anchor="ending-default-layout">
        <StudioButton variant="primary" onClick={editDefault}>
          {t('ending_defaults.edit', '编辑默认排版')}
        </StudioButton>
        <StudioButton onClick={() => setIsApplying(true)}>{t('ending_defaults.batch', '批量应用…')}</StudioButton>
      </div>
      <EndingFields variant={variant} />
      <EndingScenesList variant={variant} typeLabel={typeLabel} scenes={scenes} />
      {isApplying && (
        <EndingDefaultApplyDialog
          scenes={scenes}
          typeLabel={typeLabel}
          onApply={apply}
          onClose={() => setIsApplying(false)}
        />
      )}
    </>
  );
}

/**
 * Edits the headline, the subtext and the button texts of the default ending. What is stored fills
 * the fields, and the built-in copy shows as the placeholder of an empty one.
 */
function EndingFields({ variant }: { variant: EndingType }) {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  // Without a work the theme list is empty, so the stored texts fall back to those of the default
  // theme.
  const stored = endingPresentationOf({ themes: useWork(({ main }) => main.themes) ?? [] }, variant);
  // Resolved without a stored presentation, so these are the plain texts for the type. They also
  // fix how many button fields there are, which is why a button with nothing stored still gets a
  // field.
  const defaults = resolveEndingCopy(copyVariantOf(variant), undefined, (key) => t(key, key));
  // Builds the commit handler for one text; a number stands for the button at that index. The new
  // text is merged into the work that edit passes in, not into the stored value of this render, so
  // two fields that commit shortly after one another don't undo each other's text.
  const writer = (field: EndingTextField) => (text: string) =>
    edit((work) => withEndingText(work, variant, field, text));
  const headlineLabel = t('inspector.ending_theme.headline_label', '标题');
  const subtextLabel = t('inspector.ending_theme.subtext_label', '说明');
  return (
    <>
      <PropertyRow label={headlineLabel}>
        <DebouncedTextField
          ariaLabel={headlineLabel}
          value={stored.headline}
          placeholder={defaults.headline}
          onCommit={writer('headline')}
        />
      </PropertyRow>
      <PropertyRow label={subtextLabel}>
        <DebouncedTextField
          textarea
          rows={2}
          ariaLabel={subtextLabel}
          value={stored.subtext}
          placeholder={defaults.subtext}
          onCommit={writer('subtext')}
        />
      </PropertyRow>
      <PropertyRow label={t('inspector.ending_theme.buttons_label', '按钮文本')}>
        {defaults.buttons.map((text, index) => (
          <DebouncedTextField
            key={index}
            className="min-w-18"
            ariaLabel={text}
            value={stored.buttons[index] ?? ''}
            placeholder={text}
            onCommit={writer(index)}
          />
        ))}
      </PropertyRow>
    </>
  );
}

/**
 * Lists the scenes under a heading that folds them away. The heading keeps the number of scenes in
 * view while folded. Each row opens the editor on that scene's own ending, with the scene id as
 * target, unlike the button for the default above.
 */
function EndingScenesList({ variant, typeLabel: type, scenes }: EndingScreenProps) {
  const { t } = useLanguage();
  const [isOpen, setIsOpen] = useState(true);
  return (
    <>
      <button
        type="button"
        className="mt-1 flex items-center gap-1 rounded-sm text-left text-muted hover:text-text"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isOpen ? <ChevronDown size={12} /> : <ChevronRight size={12} />}
        {t('left_sidebar.work_screens.scenes', '{type}场景 · {n}', { type, n: scenes.length })}
      </button>
      {isOpen && scenes.length === 0 && (
        <p className="prop-note">
          {t(
            'dialog.ending_screens.scenes_empty',
            '还没有{type}场景。没有后续连线的场景会成为结局，并可在属性里选择好/坏结局。',
            { type },
          )}
        </p>
      )}
      {isOpen &&
        scenes.map(({ id, label, chapterTitle, isCustom }) => (
          <div
            key={id}
            role="group"
            aria-label={label}
            className="flex flex-wrap items-center gap-1 rounded-md border border-line px-2 py-1.5"
          >
            <div className="min-w-0 flex-1 basis-24">
              <div className="truncate" title={label}>
                {label}
              </div>
              <div className="text-xs text-faint">
                {chapterTitle} ·{' '}
                {isCustom
                  ? t('dialog.ending_screens.scene_custom', '已自定义')
                  : t('left_sidebar.work_screens.scene_default', '沿用默认样式')}
              </div>
            </div>
            <StudioButton
              size="compact"
              onClick={() =>
                openStageEditor({ targetType: 'ending', targetId: id, targetLabel: label, endingVariant: variant })
              }
            >
              <Palette />
              {t('dialog.ending_screens.scene_edit', '编辑排版')}
            </StudioButton>
          </div>
        ))}
    </>
  );
}
