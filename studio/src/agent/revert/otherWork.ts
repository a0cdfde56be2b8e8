/** A revert puts the whole work back, so later changes by other conversations go with it. */
import { translate } from '#studio/i18n/language.tsx';
import type { AgentUiMessage } from '../conversations/records.ts';
import { agentSessionRuntime } from '../conversations/runState.ts';
import type { WorkConversations } from '../conversations/WorkConversations.ts';
import { changesSince, sourcesBefore, sourcesWrittenSince, type TakenBack } from './marks.ts';

export interface OtherWork extends TakenBack {
  sessionId: string;
  title: string;
}

/** Finds other conversations' changes that a revert would undo. Throws if a task that it affects still runs. */
export async function findOtherWork(
  conversations: WorkConversations,
  asked: (TakenBack & { takenAt?: number | undefined }) | null,
): Promise<OtherWork[]> {
  if (!asked) return [];
  const { takenAt = Infinity, tasks } = asked;
  const since = Math.min(takenAt, ...tasks.map(({ startedAt = Infinity }) => startedAt));
  const { id: asking, title: askingTitle } = conversations.getActiveSession();
  // A report or an outside client may have started a task while the question was open.
  if (agentSessionRuntime.get(asking).running) throw stillRuns(askingTitle);
  const others: (OtherWork & { messages: AgentUiMessage[] })[] = [];
  for (const { id: sessionId, title, updatedAt } of conversations.getSessions()) {
    if (sessionId === asking || updatedAt < since) continue;
    const messages = await conversations.readSessionMessages(sessionId);
    others.push({ sessionId, title, messages, ...changesSince(messages, takenAt) });
  }
  const restores = sourcesBefore([asked, ...others]);
  return others.flatMap(({ messages, ...other }) => {
    const { sessionId, title, steps } = other;
    const sources = sourcesWrittenSince(messages, restores).filter(({ task }) => !other.tasks.includes(task));
    const hasWritten = other.tasks.length > 0 || steps !== undefined || sources.length > 0;
    const { running, startedAt } = agentSessionRuntime.get(sessionId);
    if (running && (hasWritten || (startedAt ?? 0) >= since)) {
      throw stillRuns(title);
    }
    return hasWritten ? { ...other, sources } : [];
  });
}

const stillRuns = (title: string) =>
  new Error(translate('agent.revert.other_runs', '对话「{title}」的任务还在运行，请等它结束，或先停止它', { title }));
