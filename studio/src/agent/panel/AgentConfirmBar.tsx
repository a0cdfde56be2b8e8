import { TriangleAlert } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import type { PendingConfirmation } from '../conversations/runState.ts';
import { describeConfirmImpact } from '../steps/confirmImpact.ts';
import { getToolActionMeta, summarizeConfirmArgs } from '../steps/labels.ts';
import { namesOfWork } from '../steps/workNames.ts';
import type { AgentSessionActions } from '../task/controls.ts';

interface AgentConfirmBarProps {
  items: readonly PendingConfirmation[];
  allowRememberForSession: boolean;
  onResolve: AgentSessionActions['resolvePending'];
}

/** Asks the author about calls that need approval. One answer covers all of them. */
export function AgentConfirmBar({ items, allowRememberForSession, onResolve }: AgentConfirmBarProps) {
  const { t } = useLanguage();
  const work = useWork((snapshot) => (items.length > 0 ? snapshot : undefined));
  if (items.length === 0) return null;
  return (
    <section className="agent-confirm" aria-label={t('agent.confirm.region', '待确认操作')}>
      <h3>
        <TriangleAlert /> {t('agent.confirm.title', '以下操作需要确认后才会执行')}
      </h3>
      <ul>
        {items.map(({ toolCall, toolName, args }) => (
          <li key={toolCall.id}>
            <strong>{getToolActionMeta(toolName).displayName}</strong>
            <code>{summarizeConfirmArgs(toolName, args, work && namesOfWork(work, args))}</code>
            <small>{describeConfirmImpact(toolName)}</small>
          </li>
        ))}
      </ul>
      <div className="agent-confirm-answers">
        <StudioButton size="compact" onClick={() => void onResolve('reject')}>
          {t('agent.confirm.reject', '拒绝')}
        </StudioButton>
        <StudioButton size="compact" variant="primary" onClick={() => void onResolve('approve')}>
          {t('agent.confirm.once', '允许一次')}
        </StudioButton>
        {allowRememberForSession && (
          <>
            <StudioButton size="compact" onClick={() => void onResolve('approve', true, 'tool')}>
              {t('agent.confirm.tool', '本会话允许此操作')}
            </StudioButton>
            <StudioButton
              size="compact"
              title={t('agent.confirm.category_tip', '放行同域整族工具（如全部试玩操作），本会话不再逐次弹窗')}
              onClick={() => void onResolve('approve', true, 'category')}
            >
              {t('agent.confirm.category', '本会话允许此类操作')}
            </StudioButton>
          </>
        )}
      </div>
    </section>
  );
}
