/*
 * Checks a running conversation at intervals and puts a warning into its run state, which the next
 * sign of activity removes. The caller must report progress through bumpActivity and call dispose
 * at the end, or the timer goes on.
 */
import { translate } from '#studio/i18n/language.tsx';
import { agentSessionRuntime } from '../conversations/runState.ts';

const STALL_WARN_MS = 180_000;
/**
 * Silence is noticed at a check, so the warning comes between 180 and about 210 seconds after the
 * last activity.
 */
const CHECK_INTERVAL_MS = 30_000;

/** Warns when a task makes no progress for a long time. Time spent waiting for the author doesn't count. */
export function createStallWatchdog(sessionId: string) {
  let lastActivity = Date.now();
  let isStalled = false;
  const bumpActivity = () => {
    lastActivity = Date.now();
    if (isStalled) agentSessionRuntime.update(sessionId, { stallWarning: null });
    isStalled = false;
  };
  const timer = setInterval(() => {
    if (agentSessionRuntime.get(sessionId).phase === 'awaiting-approval') return bumpActivity();
    // Once warned, later checks stay quiet, so a warning the author has dismissed doesn't return
    // during the same stall.
    if (isStalled || Date.now() - lastActivity < STALL_WARN_MS) return;
    isStalled = true;
    const stallWarning = translate(
      'agent.task.stalled',
      '智能体已超过 3 分钟没有新进展，可能已卡死。可停止后重试，或继续等待。',
    );
    agentSessionRuntime.update(sessionId, { stallWarning });
  }, CHECK_INTERVAL_MS);
  return { bumpActivity, dispose: () => clearInterval(timer) };
}
