export type * from './records.ts';
export {
  agentCompactBusy,
  type AgentRunPhase,
  type AgentRunState,
  agentSessionRuntime,
  type PendingConfirmation,
} from './runState.ts';
export { agentSessionStore } from './store.ts';
export { fallbackTranscriptFromUi, loadTranscript } from './transcripts.ts';
