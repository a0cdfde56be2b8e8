/** A revert puts the whole work back, so what other conversations have written since then goes with it. */
import { translate } from '#studio/i18n/language.tsx';
import { agentSessionRuntime } from '../conversations/runState.ts';
import type { WorkConversations } from '../conversations/WorkConversations.ts';
import { changesSince, type TakenBack } from './marks.ts';

export interface OtherWork extends TakenBack {
  sessionId: string;
  title: string;
}

/** Fails while the task of one of them runs: it would go on from what is gone, and its own revert would bring that back. */
export async function findOtherWork(conversations: WorkConversations, since: number | undefined): Promise<OtherWork[]> {
  if (since === undefined) return [];
  const asking = conversations.getActiveSessionId();
  const changed = conversations.getSessions().filter(({ id, updatedAt }) => id !== asking && updatedAt >= since);
  const found: OtherWork[] = [];
  for (const { id: sessionId, title } of changed) {
    const taken = changesSince(await conversations.readSessionMessages(sessionId), since);
    const hasWritten = taken.tasks.length > 0 || taken.steps !== undefined;
    const { running, startedAt } = agentSessionRuntime.get(sessionId);
    if (running && (hasWritten || (startedAt ?? 0) >= since)) {
      throw new Error(
        translate('agent.revert.other_runs', '对话「{title}」的任务还在运行，请等它结束，或先停止它', { title }),
      );
    }
    if (hasWritten) found.push({ sessionId, title, ...taken });
  }
  return found;
}
