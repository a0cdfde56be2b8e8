/*
 * Asks for a preset's name and hands it, trimmed, to the caller, which does the saving. The button
 * and the Enter key both go through `save`, which ignores an empty name and a call while a save is
 * under way. Whether the stage is an ending changes the wording and nothing else.
 */
import { useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';

/**
 * Ties the label to the input. It is a constant, so two of these dialogs must not be open at once.
 */
const NAME_FIELD_ID = 'stage-preset-name-input';

interface SaveStagePresetDialogProps {
  defaultName: string;
  isEnding: boolean;
  /** The caller closes the dialog once the preset is saved. */
  onConfirm: (name: string) => Promise<void>;
  onCancel: () => void;
}

export function SaveStagePresetDialog({ defaultName, isEnding, onConfirm, onCancel }: SaveStagePresetDialogProps) {
  const { t } = useLanguage();
  // Starts from `defaultName` and keeps spaces as typed. A later change of `defaultName` does not
  // replace the text.
  const [typed, setTyped] = useState(defaultName);
  const [isSaving, setIsSaving] = useState(false);
  const name = typed.trim();
  const save = async () => {
    // The disabled button does not stop the Enter key, so an empty name is refused here too.
    if (!name || isSaving) return;
    setIsSaving(true);
    await onConfirm(name);
    // Frees the button again, for a caller that reports a failed save itself and leaves the dialog
    // open.
    setIsSaving(false);
  };
  const texts = isEnding
    ? {
        title: t('stage.preset.save_ending_title', '保存为结局预制件'),
        description: t(
          'stage.preset.save_ending_desc',
          '将当前结局排版、贴片与动作另存为通用结局预制件，好结局与坏结局均可自由复用。',
        ),
        label: t('stage.preset.ending_name_label', '结局预制件名称'),
        placeholder: t('stage.preset.ending_name_placeholder', '例如：通用结算·预制件'),
      }
    : {
        title: t('stage.preset.save_title', '保存为预制件'),
        description: t(
          'stage.preset.save_desc',
          '将当前整个页面排版、贴片与逻辑插槽另存为组件预制件，以便在其他场景或章节快速复用。',
        ),
        label: t('stage.preset.name_label', '预制件名称'),
        placeholder: t('stage.preset.name_placeholder', '例如：战斗结算·预制件'),
      };
  return (
    <DialogWindow
      title={texts.title}
      width={380}
      height="fit-content"
      onClose={onCancel}
      footer={
        <>
          <StudioButton onClick={onCancel}>{t('common.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" disabled={!name} loading={isSaving} onClick={() => void save()}>
            {t('common.save', '保存')}
          </StudioButton>
        </>
      }
    >
      <p className="text-muted">{texts.description}</p>
      <label htmlFor={NAME_FIELD_ID} className="mt-3 mb-1 block">
        {texts.label}
      </label>
      <input
        autoFocus
        id={NAME_FIELD_ID}
        className="studio-input"
        placeholder={texts.placeholder}
        value={typed}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && void save()}
      />
    </DialogWindow>
  );
}
