/** A conversation as the panel shows it and the project keeps it. */
import type { PloqSnapshot } from '#schema';
import type { AgentSender } from '#studio/platform/desktopBridge.ts';

export type AgentTaskStatus = 'success' | 'error' | 'interrupted';
export type ThinkingEffort = 'low' | 'medium' | 'high';
export type ContextSize = '200k' | '1m';

export interface AgentTokenUsage {
  promptTokens: number;
  completionTokens: number;
  cachedTokens: number;
  totalTokens: number;
}

export interface AgentToolStep {
  toolCallId: string;
  name: string;
  displayName: string;
  status: 'confirm' | 'running' | 'success' | 'error';
  argsSummary?: string;
  summary?: string;
  error?: string;
  startedAt?: number;
  finishedAt?: number;
  /** The step changed the work, and a checkpoint holds the work as it was before. */
  hasCheckpoint?: boolean;
  /** When the step first changed the work, in milliseconds since 1970. */
  changedAt?: number;
  reverted?: boolean;
  /** A compaction is listed with the steps but is no operation. */
  kind?: 'compact';
}

export interface AgentUiMessage {
  role: 'user' | 'assistant';
  text: string;
  sender?: AgentSender;
  queueId?: string;
  queueState?: 'queued' | 'injected';
  taskId?: string;
  startedAt?: number;
  thinking?: string;
  isThinking?: boolean;
  toolCalls?: AgentToolStep[];
  status?: AgentTaskStatus;
  costCredits?: number;
  usage?: AgentTokenUsage;
  /** The task changed the work. */
  hasModifications?: boolean;
  /** The work before the task, kept here only when there is no project folder for the task's checkpoint file. */
  preModificationSnapshot?: PloqSnapshot | null;
  /**
   * The git commit of the extensions' sources before the task first changed them. Null if it failed: a revert then
   * leaves them alone.
   */
  codeCheckpoint?: string | null;
  codeCheckpointAt?: number;
  /** The extension folders that the task changed. Older messages lack them: their revert restores all. */
  codeFolders?: string[];
  contextCompacted?: boolean;
  contextCompactWarning?: string;
  isReverted?: boolean;
}

export interface AgentSessionMeta {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  messageCount: number;
  totalCostCredits: number;
  /** Credits spent by messages that were cleared away. */
  clearedCostCredits?: number;
  thinkingEffort: ThinkingEffort;
  contextSize: ContextSize;
}

export interface AgentSession extends AgentSessionMeta {
  messages: AgentUiMessage[];
}

/** Marks the steps that won't get a result any more as failed. */
export const closeOpenSteps = (steps: readonly AgentToolStep[], error: string): AgentToolStep[] =>
  steps.map((step) =>
    step.status === 'confirm' || step.status === 'running'
      ? { ...step, status: 'error', summary: undefined, error }
      : step,
  );
