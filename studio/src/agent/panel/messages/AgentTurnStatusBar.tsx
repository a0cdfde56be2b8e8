import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { appLogoUrl } from '#studio/components/appLogo.ts';
import type { AgentRunPhase } from '../../conversations/index.ts';

const AGENT_RUN_PHASE_LABEL = {
  thinking: '正在思考',
  streaming: '正在回复',
  'tool-running': '正在执行操作',
  'awaiting-approval': '等待授权',
};

function formatElapsed(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  return seconds < 60 ? `${seconds}秒` : `${Math.floor(seconds / 60)}分${String(seconds % 60).padStart(2, '0')}秒`;
}

export function TurnCredits({ credits = 0 }: { credits?: number }) {
  return credits > 0 && <small>本轮消耗 {Number(credits.toFixed(4))} 积分</small>;
}

export function AgentTurnStatusBar({
  phase,
  startedAt,
  credits,
}: {
  phase: AgentRunPhase;
  startedAt: number | null;
  credits?: number;
}) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  if (phase === 'idle') return null;
  return (
    <div role="status" className={clsx('agent-status', phase === 'awaiting-approval' && 'is-awaiting')}>
      <img src={appLogoUrl} alt="" draggable={false} />
      {AGENT_RUN_PHASE_LABEL[phase]}
      <small>{formatElapsed(now - (startedAt ?? now))}</small>
      <TurnCredits credits={credits} />
    </div>
  );
}
