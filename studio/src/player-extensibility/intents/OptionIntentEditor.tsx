import { ChevronRight, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { OptionIntentHints, OptionIntents } from '#core';
import type { StandardPloqOption } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { runHostInspectorAction, STUDIO_HOST_CAPABILITIES } from '#studio/registries/host-inspector/registry.ts';
import { type ExpansionResult, mergeExpansions } from './expansion.ts';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { errorText } from '#studio/platform/errorText.ts';

export interface OptionIntentEditorProps {
  options: StandardPloqOption[];
  value: OptionIntents;
  onChange: (value: OptionIntents) => void;
  prompt?: string;
}

/** Splits what an author types into entries: by commas of every kind and by lines. */
const parseList = (text: string): string[] =>
  text
    .split(/[,，、\r\n]+/)
    .map((entry) => entry.trim())
    .filter(Boolean);

const EXPANSION_FAILED = '生成失败，稍后重试';

/** What players may say or type for each option. */
export function OptionIntentEditor({ options, value, onChange, prompt }: OptionIntentEditorProps) {
  const latest = useLatest({ value, onChange });
  const [isExpanding, setIsExpanding] = useState(false);
  const [notice, setNotice] = useState('');
  if (!options.length) return <p className="prop-caption">先添加交互分支，再为每个分支配置识别线索</p>;

  const writeHints = (optionId: string, edited: OptionIntentHints) => {
    const hints = latest.current.value;
    latest.current.onChange({ ...hints, [optionId]: { ...hints[optionId], ...edited } });
  };
  const expand = async () => {
    setIsExpanding(true);
    setNotice('');
    try {
      const args = { options, hints: value, prompt, capabilities: STUDIO_HOST_CAPABILITIES };
      const result = (await runHostInspectorAction('intent.expandUtterances', args)) as ExpansionResult;
      if (result.failure) {
        setNotice(result.message || (result.failure === 'credits' ? '积分不足' : EXPANSION_FAILED));
      } else {
        latest.current.onChange(mergeExpansions(latest.current.value, result.expansions));
        setNotice(`已追加 ${Object.values(result.expansions).flat().length} 条说法，可展开逐条删改`);
      }
    } catch (error) {
      setNotice(errorText(error) || EXPANSION_FAILED);
    } finally {
      setIsExpanding(false);
    }
  };
  return (
    <div className="intent-editor">
      <div className="prop-actions">
        <StudioButton
          size="compact"
          title="调模型一次性批量生成玩家可能的说法，只在创作期花钱"
          disabled={isExpanding}
          onClick={expand}
        >
          <Sparkles className={isExpanding ? 'animate-pulse' : undefined} />
          {isExpanding ? '生成中…' : 'AI 扩充说法'}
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
    </div>
  );
}

interface OptionHintsProps {
  option: Pick<StandardPloqOption, 'id' | 'text'> & { type?: string };
  hints: OptionIntentHints;
  onEdit: (edited: OptionIntentHints) => void;
}

function OptionHints({ option: { id, text, type }, hints, onEdit }: OptionHintsProps) {
  const [isOpen, setIsOpen] = useState(false);
  const { keywords = [], utterances = [] } = hints;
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
        <span>{text || (type === 'advanced' ? '画面选项' : `选项 (${id})`)}</span>
        <small data-set={isSet}>{isSet ? `${keywords.length}词 / ${utterances.length}句` : '未配置'}</small>
      </button>
      {isOpen && (
        <div className="intent-option-body">
          {/* Only what was typed is read again: a generated sentence may hold a comma. */}
          <PropertyRow label="关键词">
            <DebouncedTextField
              value={keywords.join('，')}
              onCommit={(typed) => onEdit({ keywords: parseList(typed) })}
              debounceMs={Infinity}
              placeholder="绕，背后，偷偷"
              ariaLabel="关键词"
            />
          </PropertyRow>
          <PropertyRow label="示例说法">
            <DebouncedTextField
              textarea
              rows={3}
              value={utterances.join('\n')}
              onCommit={(typed) => onEdit({ utterances: parseList(typed) })}
              debounceMs={Infinity}
              placeholder={'偷偷绕过去\n从背后摸上去'}
              ariaLabel="示例说法"
            />
          </PropertyRow>
        </div>
      )}
    </div>
  );
}
