/*
 * Asks for the name, category, related characters and description of a piece of evidence and adds
 * it to the open work. The typed texts share one state object, while the category has its own.
 * Creating checks the name, turns the character text into a list, builds the clue and appends it
 * in a single edit. Only if that edit succeeds are the texts cleared and the dialog closed.
 */
import { useState } from 'react';
import type { PloqProp } from '#schema';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { newClue } from './presets.ts';

/**
 * Both the starting state and the state after a successful entry. The category isn't part of it,
 * so the last one chosen stays selected for the next clue.
 */
const EMPTY = { name: '', characters: '', description: '' };

/** The dialog for a new piece of evidence. It stays mounted while closed, so typed text is kept. */
export function CreatePropModal({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  const [texts, setTexts] = useState(EMPTY);
  const [category, setCategory] = useState<PloqProp['category']>('physical');
  // Has to stay below the hooks, as React requires the same hooks in each render, whether the
  // dialog is open or not.
  if (!isOpen) return null;

  // Called by the confirm button and by Enter in the name field, except while an input method is
  // still composing text.
  const create = () => {
    const name = texts.name.trim();
    // A name of nothing but spaces is empty after trimming. It is refused with a notice, and the
    // dialog stays open as it was.
    if (!name) return void notify('error', t('left_sidebar.detective.clue_nameless', '请输入线索或物证名称'));
    // Splits at Latin and Chinese commas alike. "露比, 市长，" yields 露比 and 市长: the space is trimmed
    // and the empty piece after the last comma is dropped. A name typed twice is kept twice.
    const relatedCharacters = texts.characters
      .split(/[,，]/)
      .map((character) => character.trim())
      .filter(Boolean);
    // The time alone would repeat for two clues made in the same millisecond, so random digits
    // follow it.
    const prop = newClue(`prop-${Date.now()}-${randomDigits(6)}`, {
      name,
      category,
      relatedCharacters,
      description: texts.description.trim(),
    });
    // Builds new objects and a new array around the existing clues and leaves the old work
    // unchanged. If the edit is not accepted, the function ends here, and the author's texts
    // remain for another attempt.
    if (!edit((work) => ({ ...work, variables: { ...work.variables, props: [...work.variables.props, prop] } })))
      return;
    notify('success', t('left_sidebar.detective.clue_created', '已成功录入物证「{name}」', { name }));
    setTexts(EMPTY);
    onClose();
  };
  // Each text is used twice, as the visible label of the row and as the accessible name of its
  // input.
  const labels = {
    name: t('left_sidebar.detective.clue_name', '物证名称'),
    characters: t('left_sidebar.items.suspects', '关联嫌疑人'),
    description: t('left_sidebar.detective.clue_notes', '勘验证词 / 说明'),
  };
  const categoryLabel = t('left_sidebar.items.category', '线索类别');
  const categories = [
    { value: 'physical', label: t('left_sidebar.items.category_physical', '核心物证 (Physical)') },
    { value: 'testimony', label: t('left_sidebar.items.category_testimony', '人证口供 (Testimony)') },
    { value: 'timeline', label: t('left_sidebar.items.category_timeline', '时间线线索 (Timeline)') },
  ] as const;
  // The props that the three text inputs have in common. The key selects both the label and the
  // entry in `texts`; a change replaces that entry and keeps the other two.
  const field = (name: keyof typeof EMPTY) => ({
    className: 'studio-input',
    'aria-label': labels[name],
    value: texts[name],
    onChange: (event: { target: { value: string } }) => setTexts({ ...texts, [name]: event.target.value }),
  });
  return (
    <DialogWindow
      title={t('left_sidebar.detective.clue_title', '录入案情物证 / 线索')}
      width={420}
      height="fit-content"
      onClose={onClose}
      footer={
        <>
          <StudioButton onClick={onClose}>{t('common.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" onClick={create}>
            {t('left_sidebar.detective.clue_create', '确认录入')}
          </StudioButton>
        </>
      }
    >
      <div className="prop-rows">
        <PropertyRow label={labels.name}>
          <input
            {...field('name')}
            autoFocus
            onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && create()}
            placeholder={t('left_sidebar.detective.clue_name_example', '如：带血的裁纸刀 / 凶器螺丝钉')}
          />
        </PropertyRow>
        <PropertyRow label={categoryLabel}>
          <RowSelect<PloqProp['category']>
            ariaLabel={categoryLabel}
            options={categories}
            value={category}
            onChange={setCategory}
          />
        </PropertyRow>
        <PropertyRow label={labels.characters}>
          <input
            {...field('characters')}
            placeholder={t('left_sidebar.items.suspects_example', '如：露比, 市长（逗号分隔）')}
          />
        </PropertyRow>
        <PropertyRow label={labels.description}>
          <textarea
            {...field('description')}
            rows={3}
            placeholder={t('left_sidebar.detective.clue_notes_example', '在此记录案发现场发现该线索的具体细节...')}
          />
        </PropertyRow>
      </div>
    </DialogWindow>
  );
}
