/** Which tasks and steps a revert takes with it: whatever was built on what it removes. */
import type { AgentUiMessage } from '../conversations/records.ts';

/** What a revert takes back in one conversation. */
export interface TakenBack {
  /** The tasks that are taken back whole, oldest first. */
  tasks: AgentUiMessage[];
  /** The steps of a task that stays otherwise. */
  steps?: { taskId: string | undefined; ids: string[] };
}

export const changedWork = (message: AgentUiMessage): boolean =>
  Boolean(message.hasModifications || message.preModificationSnapshot);

export const hasRevertData = (message: AgentUiMessage): boolean =>
  message.role === 'assistant' && (changedWork(message) || Boolean(message.codeCheckpoint));

export const revertibleFrom = (messages: readonly AgentUiMessage[], index: number): AgentUiMessage[] =>
  messages.slice(index).filter((message) => hasRevertData(message) && !message.isReverted);

export const countRevertCascade = (messages: readonly AgentUiMessage[], targetIndex: number): number =>
  revertibleFrom(messages, targetIndex + 1).length;

/** The given step and the writing steps after it; none when it can't be reverted. */
export function revertibleSteps({ toolCalls = [], isReverted }: AgentUiMessage, toolCallId: string): string[] {
  const ids = toolCalls.filter((step) => step.hasCheckpoint && !step.reverted).map((step) => step.toolCallId);
  return !isReverted && ids.includes(toolCallId) ? ids.slice(ids.indexOf(toolCallId)) : [];
}

/** What a conversation has written into the work since a moment. */
export function changesSince(messages: readonly AgentUiMessage[], moment: number): TakenBack {
  const changed = messages.filter((message) => hasRevertData(message) && changedWork(message) && !message.isReverted);
  const tasks = changed.filter(({ startedAt = 0 }) => startedAt >= moment);
  const underWay = changed.findLast((message) => !tasks.includes(message));
  const ids = (underWay?.toolCalls ?? [])
    .filter(({ hasCheckpoint, reverted, changedAt = 0 }) => hasCheckpoint && !reverted && changedAt >= moment)
    .map(({ toolCallId }) => toolCallId);
  return { tasks, ...(ids.length > 0 && { steps: { taskId: underWay?.taskId, ids } }) };
}

export const markReverted = (messages: readonly AgentUiMessage[], { tasks, steps }: TakenBack): AgentUiMessage[] =>
  messages.map((message) => {
    if (message.role !== 'assistant') return message;
    if (tasks.some(({ taskId }) => taskId === message.taskId)) return { ...message, isReverted: true };
    if (!steps || steps.taskId !== message.taskId) return message;
    const toolCalls = message.toolCalls?.map((step) =>
      steps.ids.includes(step.toolCallId) ? { ...step, reverted: true } : step,
    );
    return { ...message, toolCalls };
  });

export interface SourceRestore {
  checkpoint: string;
  /** The folders that it brings back; absent, all. */
  folders?: string[];
}

/** Brings each extension back as it was before the first of the tasks that wrote there, and leaves the others alone. */
export function sourcesBefore(takenBack: readonly TakenBack[]): SourceRestore[] {
  const seen = new Set<string>();
  const restores: SourceRestore[] = [];
  const tasks = takenBack.flatMap((part) => part.tasks);
  for (const { codeCheckpoint, codeFolders } of tasks.toSorted((a, b) => (a.startedAt ?? 0) - (b.startedAt ?? 0))) {
    if (!codeCheckpoint) continue;
    if (!codeFolders) return [...restores, { checkpoint: codeCheckpoint }];
    const folders = codeFolders.filter((name) => !seen.has(name));
    if (folders.length > 0) restores.push({ checkpoint: codeCheckpoint, folders });
    for (const name of folders) seen.add(name);
  }
  return restores;
}

/** Whose results the model must no longer count on. */
export const revertedCalls = ({ tasks, steps }: TakenBack): Set<string | undefined> =>
  new Set([...(steps?.ids ?? []), ...tasks.flatMap(({ toolCalls = [] }) => toolCalls.map((step) => step.toolCallId))]);
