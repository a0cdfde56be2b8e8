/** Finds the tasks and steps that a revert takes back, with all later ones, and marks them. */
import type { AgentUiMessage } from '../conversations/records.ts';

/** What a revert takes back in one conversation. */
export interface TakenBack {
  /** The tasks that are taken back whole, oldest first. */
  tasks: AgentUiMessage[];
  /** Steps of a task that is otherwise kept. */
  steps?: { taskId: string | undefined; ids: string[] };
  /** Tasks that lose only changes to extensions. Their changes to the extensions in `codeFolders` stay. */
  sources?: { task: AgentUiMessage; codeFolders: string[] }[];
}

const changedWork = (message: AgentUiMessage): boolean =>
  Boolean(message.hasModifications || message.preModificationSnapshot);

export const hasRevertData = (message: AgentUiMessage): boolean =>
  message.role === 'assistant' && (changedWork(message) || Boolean(message.codeCheckpoint));

export const revertibleFrom = (messages: readonly AgentUiMessage[], index: number): AgentUiMessage[] =>
  messages.slice(index).filter((message) => hasRevertData(message) && !message.isReverted);

export const countRevertCascade = (messages: readonly AgentUiMessage[], targetIndex: number): number =>
  revertibleFrom(messages, targetIndex + 1).length;

/** Gives the ids of a step and of the later steps that changed the work; none when the step can't be reverted. */
export function revertibleSteps({ toolCalls = [], isReverted }: AgentUiMessage, toolCallId: string): string[] {
  const ids = toolCalls.filter((step) => step.hasCheckpoint && !step.reverted).map((step) => step.toolCallId);
  return !isReverted && ids.includes(toolCallId) ? ids.slice(ids.indexOf(toolCallId)) : [];
}

/** Finds a conversation's changes to the story since a moment. */
export function changesSince(messages: readonly AgentUiMessage[], moment: number): TakenBack {
  const changed = messages.filter((message) => storyHolds(message) && !message.isReverted);
  const tasks = changed.filter(({ startedAt = 0 }) => startedAt >= moment);
  const underWay = changed.findLast((message) => !tasks.includes(message));
  const ids = (underWay?.toolCalls ?? [])
    .filter(({ hasCheckpoint, reverted, changedAt = 0 }) => hasCheckpoint && !reverted && changedAt >= moment)
    .map(({ toolCallId }) => toolCallId);
  return { tasks, ...(ids.length > 0 && { steps: { taskId: underWay?.taskId, ids } }) };
}

/** Finds the tasks of a conversation whose changes to extensions get lost when a revert restores older sources. */
export function sourcesWrittenSince(
  messages: readonly AgentUiMessage[],
  restores: readonly SourceRestore[],
): NonNullable<TakenBack['sources']> {
  return messages.flatMap((task) => {
    const { codeFolders = [], toolCalls = [], isReverted } = task;
    const takenBackFrom = (moment: number) =>
      codeFolders.filter((name) =>
        restores.some(({ folders, takenAt }) => takenAt <= moment && (folders?.includes(name) ?? true)),
      );
    const firstWrite = sourcesTakenAt(task);
    const lastStep = Math.max(firstWrite, ...toolCalls.map(({ finishedAt = 0 }) => finishedAt));
    if (isReverted || takenBackFrom(lastStep).length === 0) return [];
    // If the restored sources are newer than the task's first write, some of its changes stay and can be reverted.
    const gone = takenBackFrom(firstWrite);
    return { task, codeFolders: codeFolders.filter((name) => !gone.includes(name)) };
  });
}

export const markReverted = (messages: readonly AgentUiMessage[], takenBack: TakenBack): AgentUiMessage[] =>
  messages.map((message) => {
    const { tasks, steps, sources } = takenBack;
    const isOf = (task: { taskId?: string | undefined }) => task.taskId === message.taskId;
    if (message.role !== 'assistant') return message;
    if (tasks.some(isOf)) return { ...message, isReverted: true };
    const written = sources?.find(({ task }) => isOf(task));
    const kept = written ? withFolders(message, written.codeFolders) : message;
    return steps && isOf(steps) ? withoutSteps(kept, steps.ids) : kept;
  });

const withFolders = (message: AgentUiMessage, codeFolders: string[]): AgentUiMessage => ({
  ...message,
  codeFolders,
  isReverted: codeFolders.length === 0 && !storyHolds(message),
});

function withoutSteps(message: AgentUiMessage, ids: readonly string[]): AgentUiMessage {
  const toolCalls = message.toolCalls?.map((step) =>
    ids.includes(step.toolCallId) ? { ...step, reverted: true } : step,
  );
  const left = { ...message, toolCalls };
  const codeHolds = Boolean(message.codeCheckpoint) && message.codeFolders?.length !== 0;
  return storyHolds(left) || codeHolds ? left : { ...left, isReverted: true };
}

/** Whether the task has changed the story, and at least one of these changes wasn't reverted. Ignores `isReverted`. */
export function storyHolds(message: AgentUiMessage): boolean {
  const steps = message.toolCalls?.filter(({ hasCheckpoint }) => hasCheckpoint) ?? [];
  return changedWork(message) && (steps.length === 0 || steps.some(({ reverted }) => !reverted));
}

export interface SourceRestore {
  checkpoint: string;
  takenAt: number;
  /** The folders to restore; all when absent. */
  folders?: string[];
}

/** When the task's sources were saved: just before its first write into them, which may be long after its start. */
const sourcesTakenAt = ({ codeCheckpointAt, startedAt = 0 }: AgentUiMessage): number => codeCheckpointAt ?? startedAt;

/** Plans the restores of extension sources: each extension as it was before the first of the tasks that changed it. */
export function sourcesBefore(takenBack: readonly TakenBack[]): SourceRestore[] {
  const seen = new Set<string>();
  const restores: SourceRestore[] = [];
  const tasks = takenBack.flatMap((part) => part.tasks);
  for (const task of tasks.toSorted((a, b) => sourcesTakenAt(a) - sourcesTakenAt(b))) {
    const { codeCheckpoint: checkpoint, codeFolders } = task;
    const takenAt = sourcesTakenAt(task);
    if (!checkpoint) continue;
    if (!codeFolders) return [...restores, { checkpoint, takenAt }];
    const folders = codeFolders.filter((name) => !seen.has(name));
    if (folders.length > 0) restores.push({ checkpoint, takenAt, folders });
    for (const name of folders) seen.add(name);
  }
  return restores;
}

/**
 * Gives the ids of tool calls whose results are no longer valid, so that the model can be told. Steps with a
 * checkpoint changed the story, so they stay valid when only sources are restored.
 */
export const revertedCalls = ({ tasks, steps, sources = [] }: TakenBack): Set<string | undefined> => {
  const lost = [
    ...tasks.flatMap(({ toolCalls = [] }) => toolCalls),
    ...sources.flatMap(({ task }) => task.toolCalls?.filter(({ hasCheckpoint }) => !hasCheckpoint) ?? []),
  ];
  return new Set([...(steps?.ids ?? []), ...lost.map(({ toolCallId }) => toolCallId)]);
};
