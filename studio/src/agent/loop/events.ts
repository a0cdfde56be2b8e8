/** The events by which the loop reports what it does, and how it ended. */

export type TerminationKind = 'final' | 'abort' | 'forceFinalize' | 'suspend' | 'disconnect';
export type BreakReason = 'timeout' | 'cost_cap' | 'cost_budget' | 'no_progress' | 'tool_loop';

export interface CompactionReport {
  tokensBefore: number;
  tokensAfter: number;
  /** The main model was asked for the summary. */
  usedFallback: boolean;
  failed?: boolean;
  reason: 'auto' | 'manual';
  windowNumber?: number;
}

export type AgentLoopEvent =
  | { type: 'turn_started'; turnIndex: number }
  | { type: 'turn_completed'; turnIndex: number; terminationKind: TerminationKind; iterations: number }
  | { type: 'thinking' | 'text'; content: string }
  | { type: 'tool_confirm' | 'tool_call'; toolCallId: string; toolName: string; arguments: Record<string, unknown> }
  | { type: 'tool_result'; toolCallId: string; toolName: string; result: unknown; success: boolean; cost?: number }
  | { type: 'steering_injected'; id: string; content: string }
  | { type: 'circuit_broken'; reason: BreakReason; message: string }
  | ({ type: 'context_compacted' } & CompactionReport)
  | { type: 'done'; finalText: string; totalCost: number; totalTokens: number };

export interface AgentEventSink {
  write: (event: AgentLoopEvent) => void;
  /** Fires when the task is stopped or ends. */
  signal: AbortSignal;
}
