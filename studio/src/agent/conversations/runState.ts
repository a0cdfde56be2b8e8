/** What each conversation's task is doing now. A task goes on while the panel shows another conversation, or none. */
import { createQueue } from '#studio/platform/queue.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import type { AgentToolCall } from '../loop/messages.ts';

export type AgentRunPhase = 'idle' | 'thinking' | 'streaming' | 'tool-running' | 'awaiting-approval';

export interface PendingConfirmation {
  toolCall: AgentToolCall;
  toolName: string;
  args: Record<string, unknown>;
}

export interface AgentRunState {
  /** True while a task runs, also while it waits for approval. */
  running: boolean;
  phase: AgentRunPhase;
  startedAt: number | null;
  pending: PendingConfirmation[];
  error: string | null;
  stallWarning: string | null;
  /** A task ended or a report came while another conversation was shown. */
  needsReview: boolean;
  /** The latest task, also after it has ended. */
  taskId: string | null;
}

const IDLE: AgentRunState = {
  running: false,
  phase: 'idle',
  startedAt: null,
  pending: [],
  error: null,
  stallWarning: null,
  needsReview: false,
  taskId: null,
};

const states = createSignalStore<Readonly<Record<string, AgentRunState>>>({});

const get = (sessionId: string | null | undefined): AgentRunState => states.get()[sessionId ?? ''] ?? IDLE;

/** Changes a conversation's state. Equal values notify no listener, since every streamed chunk sets its phase again. */
function update(sessionId: string, changes: Partial<AgentRunState>): void {
  const state = get(sessionId);
  if (Object.entries(changes).every(([key, value]) => state[key as keyof AgentRunState] === value)) return;
  states.set((all) => ({ ...all, [sessionId]: { ...state, ...changes } }));
}

export const agentSessionRuntime = {
  subscribe: states.subscribe,
  getAll: states.get,
  get,
  update,
  clearNeedsReview: (sessionId: string): void => update(sessionId, { needsReview: false }),
};

/** How the panel and the store reach a running task. */
export interface SessionTaskHandlers {
  /** With `forget`, the task leaves no transcript or checkpoint behind: its conversation is emptied or deleted. */
  stop: (options?: { forget?: boolean }) => void;
  /** The id of the queued text; null when it was refused. */
  enqueueSteering: (text: string) => string | null;
  removeQueued: (queueId: string) => boolean;
  /** Runs or refuses the waiting calls. Tools in `allowed` need no further approval. */
  decide: (decision: 'approve' | 'reject', allowed: ReadonlySet<string>) => Promise<void>;
}

export const runningTasks = new Map<string, SessionTaskHandlers>();

/** Reverts run one after another. Each may change the whole work, so the next task and a closing work wait for them. */
export const reverts = createQueue();
export const revertsDone = (): Promise<void> => reverts(async () => {});

/** True while a conversation is compacted by hand. No task can begin in this window meanwhile. */
export const agentCompactBusy = createSignalStore(false);
