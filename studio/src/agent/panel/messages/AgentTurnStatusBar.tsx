/*
 * Shows the phase of the current turn with its elapsed time and its cost, and nothing while idle.
 * A timer renews `now` each second, and the elapsed time is derived from it rather than counted.
 */
import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { appLogoUrl } from '#studio/components/appLogo.ts';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import type { AgentRunPhase } from '../../conversations/runState.ts';

/**
 * Rounds down to whole seconds, and a start later than the last tick gives 0 instead of a negative
 * time. 59,999 ms gives 59 seconds; 65,000 ms gives 1 minute and "05".
 */
function formatElapsed(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  if (seconds < 60) return translate('agent.phase.seconds', '{seconds}秒', { seconds });
  return translate('agent.phase.minutes', '{minutes}分{seconds}秒', {
    minutes: Math.floor(seconds / 60),
    seconds: String(seconds % 60).padStart(2, '0'),
  });
}

export function TurnCredits({ credits = 0 }: { credits?: number }) {
  const { t } = useLanguage();
  if (credits <= 0) return null;
  const text = t('agent.message.cost', '本轮消耗 {credits} 积分', { credits: Number(credits.toFixed(4)) });
  return <small>{text}</small>;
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
  const { t } = useLanguage();
  const [now, setNow] = useState(Date.now);
  // The hooks stand before the return for `idle` because React needs the same hooks on every
  // render, so the timer ticks while idle too.
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  if (phase === 'idle') return null;
  return (
    <div role="status" className={clsx('agent-status', phase === 'awaiting-approval' && 'is-awaiting')}>
      <img src={appLogoUrl} alt="" draggable={false} />
      {t(`agent.phase.${phase.replace('-', '_')}`)}
      <small>{formatElapsed(now - (startedAt ?? now))}</small>
      <TurnCredits credits={credits} />
    </div>
  );
}
