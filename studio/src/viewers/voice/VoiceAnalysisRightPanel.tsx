/*
 * Shows the analysis side of a voice record under three tabs: the verdict with its candidates, the
 * context given to the model, and the raw JSON. The panel receives finished `facts` and spreads
 * them into the tab's component, so nothing is parsed or loaded here. Its single piece of state is
 * the chosen tab. Texts that are missing arrive as empty strings or lists, and the components
 * leave out or replace the parts concerned.
 */
import clsx from 'clsx';
import {
  Bot,
  Check,
  CircleAlert,
  CircleCheck,
  CircleHelp,
  FileCode,
  GitBranch,
  Layers,
  Sparkles,
  Terminal,
} from 'lucide-react';
import { useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { FactRows, VoiceCard } from './VoiceCard.tsx';
import type { VoiceFacts } from './voiceFacts.ts';

/**
 * The `value` strings are the ones that the panel compares `activeTab` with, so a renamed tab must
 * be changed in both places. The list is a function because its labels depend on the current
 * language.
 */
const listTabs = (t: TranslateFn) => [
  { value: 'verdict', label: t('viewer.voice.tab_verdict', '决策结论与得分'), icon: <Sparkles /> },
  { value: 'context', label: t('viewer.voice.tab_context', '输入 AI 的完整上下文'), icon: <Terminal /> },
  { value: 'raw', label: t('viewer.voice.tab_raw', '原始 JSON'), icon: <FileCode /> },
];

/** Shows what the model was asked and what it answered. */
export function VoiceAnalysisRightPanel({ facts }: { facts: VoiceFacts }) {
  const { t } = useLanguage();
  // The start value must be one of the values in `listTabs`, or no content is drawn. Just the
  // active tab is mounted, so anything kept inside a tab is lost on switching.
  const [activeTab, setActiveTab] = useState('verdict');
  return (
    <div className="voice-column is-analysis">
      <SegmentedControl options={listTabs(t)} value={activeTab} onChange={setActiveTab} />
      {activeTab === 'verdict' && <Verdict {...facts} />}
      {activeTab === 'context' && <Context {...facts} />}
      {activeTab === 'raw' && <pre>{facts.json || t('viewer.voice.no_data', '无数据')}</pre>}
    </div>
  );
}

/**
 * An empty `matchedId` means that no branch was hit; it alone decides the icon, the title and the
 * highlight. The matched name, the reason and the raw output each appear only if they have text.
 */
function Verdict({ matchedId, matchedText, confidence, reason, rawContent, candidates }: VoiceFacts) {
  const { t } = useLanguage();
  // The confidence is compared with null and not tested for truth: a score of 0 still gets its
  // badge, with 0%, while null gets none. Candidates are marked by comparing ids. The test against
  // an empty `matchedId` is needed because a candidate with an empty id would otherwise count as
  // the hit when there was none.
  return (
    <>
      <div className={clsx('voice-verdict', matchedId && 'is-hit')}>
        <VoiceCard
          icon={matchedId ? <CircleCheck /> : <CircleAlert />}
          title={
            matchedId ? t('viewer.voice.hit', '模型判定命中有效分支') : t('viewer.voice.miss', '未命中任何候选分支')
          }
          extra={
            confidence !== null && (
              <span className="studio-badge">
                {t('viewer.voice.confidence', '置信得分 {percent}%', { percent: confidence })}
              </span>
            )
          }
        >
          {matchedText && <p>{t('viewer.voice.matched', '命中分支：{name}', { name: matchedText })}</p>}
        </VoiceCard>
      </div>
      {reason && (
        <VoiceCard icon={<Bot />} title={t('viewer.voice.reasoning', '模型决策思考依据 (Reasoning)')}>
          <p>“{reason}”</p>
        </VoiceCard>
      )}
      {rawContent && (
        <VoiceCard icon={<Terminal />} title={t('viewer.voice.raw_output', '大模型原始输出 (Raw Output)')}>
          <pre>{rawContent}</pre>
        </VoiceCard>
      )}
      <VoiceCard
        icon={<GitBranch />}
        title={t('viewer.voice.candidates', '候选分支匹配对比 ({count})', { count: candidates.length })}
      >
        {candidates.length === 0 && <p className="text-faint">{t('viewer.voice.no_candidates', '无候选分支数据')}</p>}
        {candidates.map((candidate, index) => (
          <Candidate key={index} {...candidate} isMatched={matchedId !== '' && candidate.id === matchedId} />
        ))}
      </VoiceCard>
    </>
  );
}

function Candidate({
  id,
  text,
  keywords,
  utterances,
  isMatched,
}: VoiceFacts['candidates'][0] & { isMatched: boolean }) {
  const { t } = useLanguage();
  return (
    <div className={clsx('voice-candidate', isMatched && 'is-hit')}>
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <p>
          {text || t('viewer.voice.unnamed', '未命名分支')} <small>ID: {id}</small>
        </p>
        <Hints label={t('viewer.voice.keywords', '关键词:')} hints={keywords} />
        <Hints label={t('viewer.voice.utterances', '示例说法:')} hints={utterances} className="is-accent" />
      </div>
      <span>
        {isMatched && <Check size={13} />}
        {isMatched ? t('viewer.voice.is_match', '命中') : t('viewer.voice.no_match', '未选')}
      </span>
    </div>
  );
}

/**
 * The index serves as key because a list may hold the same hint twice, and equal keys would
 * confuse React. The hints keep no state, so a shifted index does no harm.
 */
function Hints({ label, hints, className }: { label: string; hints: string[]; className?: string }) {
  // Without this, a candidate that has no keywords would show the label with nothing after it.
  if (hints.length === 0) return null;
  return (
    <p className="flex flex-wrap items-center gap-1">
      <small>{label}</small>
      {hints.map((hint, index) => (
        <span key={index} className={clsx('studio-badge shrink whitespace-normal', className)}>
          {hint}
        </span>
      ))}
    </p>
  );
}

/**
 * `usage` gathers the facts that are not named here; the two token counts are read from it. They
 * are shown as they come, including the dash for an unknown count. An empty `modelKey` is replaced
 * by a fixed model name in this table, whereas the bar of the preview shows no model badge in that
 * case. The rows of variables use the name as key, so each name should occur once.
 */
function Context({ systemPrompt, userMessage, variables, feature, modelKey, ...usage }: VoiceFacts) {
  const { t } = useLanguage();
  return (
    <>
      <VoiceCard icon={<Bot />} title={t('viewer.voice.system_prompt', '后端注入的 System 系统提示词')}>
        <pre>{systemPrompt}</pre>
      </VoiceCard>
      <VoiceCard icon={<Terminal />} title={t('viewer.voice.user_prompt', '后端发送的 User 完整情境与分支消息')}>
        <pre>{userMessage}</pre>
      </VoiceCard>
      <VoiceCard icon={<Layers />} title={t('viewer.voice.variables', '玩家变量状态 (Variables)')}>
        {variables.length === 0 ? (
          <p className="text-faint">{t('viewer.voice.no_variables', '本次交互未携带玩家变量')}</p>
        ) : (
          <table>
            <thead>
              <tr>
                <th>{t('viewer.voice.variable', '变量名')}</th>
                <th>{t('viewer.voice.value', '当前值')}</th>
              </tr>
            </thead>
            <tbody>
              {variables.map(([name, value]) => (
                <tr key={name}>
                  <td>{name}</td>
                  <td>{value}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </VoiceCard>
      <VoiceCard icon={<CircleHelp />} title={t('viewer.voice.usage', '调用参数与 Token 消耗')}>
        <FactRows
          rows={[
            [t('viewer.voice.feature', '绑定特性'), feature],
            [t('viewer.voice.model', '推理模型'), modelKey || 'qwen3.8-omni-flash'],
            [t('viewer.voice.tokens_in', '输入 Token'), usage.promptTokens],
            [t('viewer.voice.tokens_out', '输出 Token'), usage.completionTokens],
          ]}
        />
      </VoiceCard>
    </>
  );
}
