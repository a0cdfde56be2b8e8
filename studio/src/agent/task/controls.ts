/** The options and operations through which the panel uses the agent. */
import type { AgentSender } from '#studio/platform/desktopBridge.ts';
import type {
  AgentSession,
  AgentSessionMeta,
  AgentUiMessage,
  ContextSize,
  ThinkingEffort,
} from '../conversations/records.ts';
import type { AgentRunPhase, PendingConfirmation } from '../conversations/runState.ts';

export interface AgentSessionOptions {
  modelKey?: string;
  agentMode?: 'agent' | 'chat';
  approvalsReviewer?: 'user' | 'auto-review';
  enableThinking?: boolean;
  thinkingEffort?: ThinkingEffort;
  contextSize?: ContextSize;
}

export interface AgentSendOptions {
  sender?: AgentSender;
  /** The conversation to write to. Without one, or when it was deleted, the active conversation is used. */
  sessionId?: string;
  /** Called when a new task or the running one has taken the text. */
  onAccepted?: (taskId: string) => void;
}

/** The functions stay the same objects, and act on the conversation that is active when they are called. */
export interface AgentSessionActions {
  /** False when the text was refused; true when it was queued, or once its new task has ended or waits for approval. */
  send: (text: string, options?: AgentSendOptions) => Promise<boolean>;
  stop: () => void;
  resolvePending: (decision: 'approve' | 'reject', remember?: boolean, scope?: 'tool' | 'category') => Promise<void>;
  compactSession: () => Promise<void>;
  clear: () => void;
  createSession: (title?: string) => string;
  switchSession: (sessionId: string) => void;
  deleteSession: (sessionId: string) => void;
  /** Both reverts tell the author themselves why they failed. */
  revertModification: (messageIndex: number) => Promise<boolean>;
  revertStep: (messageIndex: number, toolCallId: string) => Promise<boolean>;
  steer: (text: string) => boolean;
  removeQueued: (queueId: string) => boolean;
  dismissError: () => void;
  dismissStallWarning: () => void;
}

export interface AgentSessionControls extends AgentSessionActions {
  sessions: AgentSessionMeta[];
  activeSessionId: string;
  activeSession: AgentSession;
  messages: AgentUiMessage[];
  running: boolean;
  runningTaskId: string | null;
  runPhase: AgentRunPhase;
  runStartedAt: number | null;
  error: string | null;
  stallWarning: string | null;
  pendingConfirmations: PendingConfirmation[];
  compacting: boolean;
}
