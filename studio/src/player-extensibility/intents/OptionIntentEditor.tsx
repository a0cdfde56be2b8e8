/*
 * Edits the keywords and example sentences by which an answer is matched to an option. The hints
 * belong to the parent: edits from the rows and sentences from the model are merged into its
 * latest value and handed back through `onChange`. Each row reports just the field that changed,
 * and `writeHints` puts it together with the rest. A model request can take a while, so its result
 * is merged into the hints as they are when it arrives.
 */
import { ChevronRight, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { OptionIntentHints, OptionIntents } from '#core';
import type { StandardPloqOption } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { runHostInspectorAction, STUDIO_HOST_CAPABILITIES } from '#studio/registries/host-inspector/registry.ts';
import { type ExpansionResult, mergeExpansions } from './expansion.ts';
import { missingStickersText } from './missingStickers.ts';
import { parseList, parseSentences } from './typedHints.ts';

export interface OptionIntentEditorProps {
  options: StandardPloqOption[];
  exitsWithoutSticker: string[];
  value: OptionIntents;
  onChange: (value: OptionIntents) => void;
  prompt?: string;
}

/** Edits what viewers may say or type for each option. */
export function OptionIntentEditor({ options, exitsWithoutSticker, value, onChange, prompt }: OptionIntentEditorProps) {
  const { t } = useLanguage();
  const failed = t('inspector.intent.expand_failed', '生成失败，稍后重试');
  // Callbacks that run after a wait would otherwise see the props of the render in which they were
  // created.
  const latest = useLatest({ value, onChange });
  const [isExpanding, setIsExpanding] = useState(false);
  const [notice, setNotice] = useState('');
  const missing = missingStickersText(exitsWithoutSticker);
  // Also shown below the rows when some options can be edited, since other exits may still lack a
  // sticker.
  const warning = missing && <p className="prop-help text-warn">{missing}</p>;
  // This return must stay below the hooks: React needs the same hooks in the same order on every
  // render, also when the last option is removed.
  if (!options.length)
    return (
      warning || (
        <p className="prop-caption">{t('inspector.intent.no_options', '先添加交互分支，再为每个分支配置识别线索')}</p>
      )
    );

  // Keeps the hints of other options and the field that wasn't edited. If option "a" has
  // `keywords: ['x']` and `utterances: ['y']`, an edit of `{ keywords: ['z'] }` leaves "y" in
  // place. An option without hints starts from nothing, since spreading undefined adds no fields.
  const writeHints = (optionId: string, edited: OptionIntentHints) => {
    const hints = latest.current.value;
    latest.current.onChange({ ...hints, [optionId]: { ...hints[optionId], ...edited } });
  };
  // Asks the model for further sentences for all the options in one call. The request carries the
  // hints from the moment of the click.
  const expand = async () => {
    setIsExpanding(true);
    setNotice('');
    try {
      const args = { options, hints: value, prompt, capabilities: STUDIO_HOST_CAPABILITIES };
      const result = (await runHostInspectorAction('intent.expandUtterances', args)) as ExpansionResult;
      // The action can report a failure in its result as well as by throwing. The hints stay
      // unchanged in both cases. A message that came with the failure is preferred to the general
      // texts.
      if (result.failure) {
        setNotice(
          result.message || (result.failure === 'credits' ? t('inspector.intent.no_credits', '积分不足') : failed),
        );
      } else {
        // Merging into `value` instead would undo whatever the author typed while the model was
        // working.
        latest.current.onChange(mergeExpansions(latest.current.value, result.expansions));
        // Counts the sentences in the answer across the options: 3 for one and 4 for another give
        // 7.
        const count = Object.values(result.expansions).flat().length;
        setNotice(t('inspector.intent.expanded', '已追加 {count} 条说法，可展开逐条删改', { count }));
      }
    } catch (error) {
      // If the error yields no text, the general one is shown, so the author isn't left without a
      // notice.
      setNotice(errorText(error) || failed);
    } finally {
      // Without this the button would stay disabled after a failure.
      setIsExpanding(false);
    }
  };
  return (
    <div className="intent-editor">
      <div className="prop-actions">
        <StudioButton
          size="compact"
          title={t('inspector.intent.expand_tip', '调模型一次性批量生成玩家可能的说法，只在创作期花钱')}
          disabled={isExpanding}
          onClick={expand}
        >
          <Sparkles className={isExpanding ? 'animate-pulse' : undefined} />
          {isExpanding ? t('inspector.intent.expanding', '生成中…') : t('inspector.intent.expand', 'AI 扩充说法')}
        </StudioButton>
        <span className="prop-caption" role="status" title={notice}>
          {notice}
        </span>
      </div>
      {options.map((option) => (
        <OptionHints
          key={option.id}
          option={option}
          hints={value[option.id] ?? {}}
          onEdit={(edited) => writeHints(option.id, edited)}
        />
      ))}
      {warning}
    </div>
  );
}

interface OptionHintsProps {
  option: Pick<StandardPloqOption, 'id' | 'text'> & { type?: string };
  hints: OptionIntentHints;
  /**
   * `edited` holds only the changed field. Sending both would write back the other one as this row
   * last saw it.
   */
  onEdit: (edited: OptionIntentHints) => void;
}

/**
 * Shows one option as a row that unfolds into two text fields. The fields hold plain text, which
 * is split into a list on commit. Their debounce is infinite, so that half-typed text isn't split
 * and joined again under the author's cursor.
 */
function OptionHints({ option: { id, text, type }, hints, onEdit }: OptionHintsProps) {
  // `lang` picks the separator of the keywords: "a" and "b" are shown as "a，b" on a Chinese page
  // and as "a, b" otherwise.
  const { t, lang } = useLanguage();
  const keywordsLabel = t('inspector.intent.keywords', '关键词');
  const sentencesLabel = t('inspector.intent.sentences', '示例说法');
  // Rows are keyed by option id, so an open row stays open when the options change places.
  const [isOpen, setIsOpen] = useState(false);
  const { keywords = [], utterances = [] } = hints;
  // One keyword or one sentence is enough to count as configured.
  const isSet = keywords.length + utterances.length > 0;
  return (
    <div className="intent-option">
      <button
        type="button"
        className="intent-option-head"
        aria-expanded={isOpen}
        title={text || id}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChevronRight />
        <span>
          {text ||
            (type === 'advanced'
              ? t('inspector.intent.screen_option', '画面选项')
              : t('inspector.intent.nameless', '选项 ({id})', { id }))}
        </span>
        <small data-set={isSet}>
          {isSet
            ? t('inspector.intent.hints_count', '{words}词 / {sentences}句', {
                words: keywords.length,
                sentences: utterances.length,
              })
            : t('inspector.intent.no_hints', '未配置')}
        </small>
      </button>
      {isOpen && (
        <div className="intent-option-body">
          <PropertyRow label={keywordsLabel}>
            <DebouncedTextField
              value={keywords.join(lang === 'zh' ? '，' : ', ')}
              onCommit={(typed) => onEdit({ keywords: parseList(typed) })}
              debounceMs={Infinity}
              placeholder={t('inspector.intent.keywords_example', '绕，背后，偷偷')}
              ariaLabel={keywordsLabel}
            />
          </PropertyRow>
          <PropertyRow label={sentencesLabel}>
            <DebouncedTextField
              textarea
              rows={3}
              value={utterances.join('\n')}
              onCommit={(typed) => onEdit({ utterances: parseSentences(typed, utterances) })}
              debounceMs={Infinity}
              placeholder={t('inspector.intent.sentences_example', '偷偷绕过去\n从背后摸上去')}
              ariaLabel={sentencesLabel}
            />
          </PropertyRow>
        </div>
      )}
    </div>
  );
}
