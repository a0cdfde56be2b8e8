import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/index.ts';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import {
  type AgentContextUsage,
  estimateToolDefinitionTokens,
  formatTokensK,
  type HistoryUsage,
  measureHistory,
} from '../../context/usage.ts';
import { agentSessionStore, loadTranscript } from '../../conversations/index.ts';

/** Measured again when a message comes or goes and when a task or compaction ends, never for a key or a chunk. */
export function useHistoryUsage(
  projectRoot: string | null,
  sessionId: string,
  agentMode: string,
  revision: string,
): HistoryUsage {
  const [usage, setUsage] = useState(() => measureHistory([], [], agentMode));
  useEffect(() => {
    let isCurrent = Boolean(revision);
    void loadTranscript(projectRoot, sessionId)
      .catch(() => null)
      .then((transcript) => {
        if (isCurrent)
          setUsage(
            measureHistory(transcript?.messages ?? [], agentSessionStore.getSessionMessages(sessionId), agentMode),
          );
      });
    return () => void (isCurrent = false);
  }, [projectRoot, sessionId, agentMode, revision]);
  return usage;
}

interface ContextGaugeProps {
  usage: AgentContextUsage;
  agentMode: string;
  totalCostCredits: number;
  compacting: boolean;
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
  const [toolTokens, setToolTokens] = useState(0);
  const { percent, compactLine, systemTokens } = usage;
  const share = (tokens: number) => `${((tokens / compactLine) * 100).toFixed(1)}%`;
  return (
    <DropdownMenu
      trigger={
        <StudioButton
          variant="ghost"
          size="compact"
          className={clsx('agent-gauge', usage.overCompactLine && 'is-error')}
          title="查看当前对话上下文窗口令牌占用与会话成本"
        >
          <i className="agent-dot" /> {percent}%
        </StudioButton>
      }
      side="top"
      align="end"
      sideOffset={8}
      ariaLabel="会话信息"
      contentClassName="agent-popup"
      onOpenChange={(open) => open && void estimateToolDefinitionTokens(agentMode).then(setToolTokens)}
    >
      {(close) => (
        <div className="agent-form">
          <strong>会话信息</strong>
          <Figure name="会话总成本" value={`${totalCostCredits.toFixed(4)} 积分`} />
          <Figure name="上下文窗口" value={`${percent}%`} />
          <small>
            {formatTokensK(usage.usedTokens)} / {formatTokensK(compactLine)} 压缩线
          </small>
          <ProgressBar percent={percent} tone={usage.overCompactLine ? 'err' : undefined} />
          <small>
            {usage.source === 'transcript' ? '模型历史' : '气泡回退'} · 窗口 {formatTokensK(usage.windowTokens)} ·
            含当前输入
          </small>
          <h4>系统预设 (System)</h4>
          <Figure name="系统核心角色设定" value={share(systemTokens)} />
          <Figure name="工具函数与技能声明（不计入压缩）" value={share(toolTokens)} />
          <h4>会话与蓝图上下文 (User Context)</h4>
          <Figure name="历史对话消息" value={share(usage.historyTokens - systemTokens)} />
          <Figure name="当前输入" value={share(usage.extraTokens)} />
          <StudioButton
            disabled={!canCompact}
            onClick={() => {
              void onCompact();
              close();
            }}
          >
            {compacting ? '正在压缩上下文' : '压缩上下文'}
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
