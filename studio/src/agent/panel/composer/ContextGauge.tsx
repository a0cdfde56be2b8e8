/*
 * Shows how full the agent's context is, as a small button whose popup breaks the figure down and
 * offers compaction. One hook measures the saved transcript together with the session's own
 * messages, the other reads the size of the tool descriptions from a shared store. The gauge
 * counts no text itself: it gets finished figures through its props and turns them into shares of
 * the compaction line. Opening the popup asks for the tools of the current mode to be measured.
 */
import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import {
  type AgentContextUsage,
  formatTokensK,
  type HistoryUsage,
  measureHistory,
  measureTools,
  toolTokens,
} from '../../context/usage.ts';
import { agentSessionStore } from '../../conversations/store.ts';
import { loadTranscript } from '../../conversations/transcripts.ts';

/** Measures the history again when `revision` changes. Typed keys and streamed chunks don't change it. */
export function useHistoryUsage(
  projectRoot: string | null,
  sessionId: string,
  agentMode: string,
  revision: string,
): HistoryUsage {
  // Starts from the measure of an empty history, so callers have a full HistoryUsage before the
  // transcript has loaded.
  const [usage, setUsage] = useState(() => measureHistory([], [], agentMode));
  useEffect(() => {
    // Turns false once the effect is replaced or unmounted. An empty revision makes it false from
    // the start, so the result is dropped and the last usage stays.
    let isCurrent = Boolean(revision);
    // A transcript that fails to load counts as empty; the session's own messages are still
    // measured.
    void loadTranscript(projectRoot, sessionId)
      .catch(() => null)
      .then((transcript) => {
        // Loads may finish out of order. Without this check a slow one for an old session would
        // overwrite newer figures.
        if (isCurrent)
          setUsage(
            measureHistory(transcript?.messages ?? [], agentSessionStore.getSessionMessages(sessionId), agentMode),
          );
      });
    return () => void (isCurrent = false);
  }, [projectRoot, sessionId, agentMode, revision]);
  return usage;
}

/** Gives the size of the tools' descriptions, 0 until measured. The tools load only once the chat is in use. */
export function useToolTokens(agentMode: string, isInUse: boolean): number {
  useEffect(() => {
    // Waits for an idle moment, so that measuring doesn't compete with drawing.
    if (isInUse) requestIdleCallback(() => void measureTools(agentMode));
  }, [isInUse, agentMode]);
  return useSignalStore(toolTokens)[agentMode] ?? 0;
}

interface ContextGaugeProps {
  usage: AgentContextUsage;
  agentMode: string;
  totalCostCredits: number;
  compacting: boolean;
  /**
   * This alone decides whether the button is enabled; compacting only changes its label.
   */
  canCompact: boolean;
  onCompact: () => Promise<void>;
}

export function ContextGauge({
  usage,
  agentMode,
  totalCostCredits,
  compacting,
  canCompact,
  onCompact,
}: ContextGaugeProps) {
  const { t } = useLanguage();
  const { percent, compactLine, systemTokens } = usage;
  // Shares are relative to the compaction line, not the window: 20,000 tokens with a line at
  // 80,000 give 25.0%. The history row subtracts systemTokens first, since these have a row of
  // their own.
  const share = (tokens: number) => `${((tokens / compactLine) * 100).toFixed(1)}%`;
  return (
    <DropdownMenu
      trigger={
        <StudioButton
          variant="ghost"
          size="compact"
          className={clsx('agent-gauge', usage.overCompactLine && 'is-error')}
          title={t('agent.gauge.tip', '查看当前对话上下文窗口令牌占用与会话成本')}
        >
          <i className="agent-dot" /> {percent}%
        </StudioButton>
      }
      side="top"
      align="end"
      sideOffset={8}
      ariaLabel={t('agent.gauge.title', '会话信息')}
      contentClassName="agent-popup"
      onOpenChange={(open) => open && void measureTools(agentMode)}
    >
      {(close) => (
        <div className="agent-form">
          <strong>{t('agent.gauge.title', '会话信息')}</strong>
          <Figure
            name={t('agent.gauge.cost', '会话总成本')}
            value={t('agent_sidebar.credits', '{credits} 积分', { credits: totalCostCredits.toFixed(4) })}
          />
          <Figure name={t('agent.gauge.window', '上下文窗口')} value={`${percent}%`} />
          <small>
            {t('agent.gauge.line', '{used} / {line} 压缩线', {
              used: formatTokensK(usage.usedTokens),
              line: formatTokensK(compactLine),
            })}
          </small>
          <ProgressBar percent={percent} tone={usage.overCompactLine ? 'err' : undefined} />
          <small>
            {t('agent.gauge.source', '{source} · 窗口 {window} · 含当前输入', {
              source: t(`agent.gauge.${usage.source}`),
              window: formatTokensK(usage.windowTokens),
            })}
          </small>
          <h4>{t('agent.gauge.system', '系统预设 (System)')}</h4>
          <Figure name={t('agent.gauge.prompt', '系统核心角色设定')} value={share(systemTokens)} />
          <Figure
            name={t('agent.gauge.tools', '工具函数与技能声明（不计入压缩）')}
            value={share(usage.toolDefinitionTokens)}
          />
          <h4>{t('agent.gauge.context', '会话与蓝图上下文 (User Context)')}</h4>
          <Figure name={t('agent.gauge.history', '历史对话消息')} value={share(usage.historyTokens - systemTokens)} />
          <Figure name={t('agent.gauge.input', '当前输入')} value={share(usage.extraTokens)} />
          <StudioButton
            disabled={!canCompact}
            onClick={() => {
              // The menu closes at once and doesn't wait for the compaction to end.
              void onCompact();
              close();
            }}
          >
            {compacting ? t('agent.composer.compacting', '正在压缩上下文') : t('agent.composer.compact', '压缩上下文')}
          </StudioButton>
        </div>
      )}
    </DropdownMenu>
  );
}

function Figure({ name, value }: { name: string; value: string }) {
  return (
    <div className="flex justify-between gap-2 tabular-nums">
      <span>{name}</span>
      <span>{value}</span>
    </div>
  );
}
