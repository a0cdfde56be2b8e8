/** Which tasks and steps a revert takes with it: whatever was built on what it removes. */
import type { AgentUiMessage } from '../conversations/records.ts';

/** What a revert takes back in one conversation. */
export interface TakenBack {
  /** The tasks that are taken back whole, oldest first. */
  tasks: AgentUiMessage[];
  /** The steps of a task that stays otherwise. */
  steps?: { taskId: string | undefined; ids: string[] };
  /** Tasks that lose only what they wrote into some extensions, each with the folders that stay as it left them. */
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

/** The given step and the writing steps after it; none when it can't be reverted. */
export function revertibleSteps({ toolCalls = [], isReverted }: AgentUiMessage, toolCallId: string): string[] {
  const ids = toolCalls.filter((step) => step.hasCheckpoint && !step.reverted).map((step) => step.toolCallId);
  return !isReverted && ids.includes(toolCallId) ? ids.slice(ids.indexOf(toolCallId)) : [];
}

/** What a conversation has written into the work since a moment. */
export function changesSince(messages: readonly AgentUiMessage[], moment: number): TakenBack {
  const changed = messages.filter((message) => storyHolds(message) && !message.isReverted);
  const tasks = changed.filter(({ startedAt = 0 }) => startedAt >= moment);
  const underWay = changed.findLast((message) => !tasks.includes(message));
  const ids = (underWay?.toolCalls ?? [])
    .filter(({ hasCheckpoint, reverted, changedAt = 0 }) => hasCheckpoint && !reverted && changedAt >= moment)
    .map(({ toolCallId }) => toolCallId);
  return { tasks, ...(ids.length > 0 && { steps: { taskId: underWay?.taskId, ids } }) };
}

/** The tasks of a conversation that have written since into extensions which a revert brings back. */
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
    // What a task wrote before that moment stays, and so does its own way back.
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

/** Whether the task has changed the story, and not each of its steps that did was taken back. */
export function storyHolds(message: AgentUiMessage): boolean {
  const steps = message.toolCalls?.filter(({ hasCheckpoint }) => hasCheckpoint) ?? [];
  return changedWork(message) && (steps.length === 0 || steps.some(({ reverted }) => !reverted));
}

export interface SourceRestore {
  checkpoint: string;
  /** When its sources were current. */
  takenAt: number;
  /** The folders that it brings back; absent, all. */
  folders?: string[];
}

/** A task's first write into sources may come long after its start. */
const sourcesTakenAt = ({ codeCheckpointAt, startedAt = 0 }: AgentUiMessage): number => codeCheckpointAt ?? startedAt;

/** Brings each extension back as it was before the first of the tasks that wrote there, and leaves the others alone. */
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

/** Whose results the model must no longer count on. Steps with a checkpoint wrote into the story, not into sources. */
export const revertedCalls = ({ tasks, steps, sources = [] }: TakenBack): Set<string | undefined> => {
  const lost = [
    ...tasks.flatMap(({ toolCalls = [] }) => toolCalls),
    ...sources.flatMap(({ task }) => task.toolCalls?.filter(({ hasCheckpoint }) => !hasCheckpoint) ?? []),
  ];
  return new Set([...(steps?.ids ?? []), ...lost.map(({ toolCallId }) => toolCallId)]);
};
