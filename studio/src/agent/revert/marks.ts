/** Which tasks and steps a revert takes with it: whatever was built on what it removes. */
import type { AgentUiMessage } from '../conversations/records.ts';

export const changedWork = (message: AgentUiMessage): boolean =>
  Boolean(message.hasModifications || message.preModificationSnapshot);

export const hasRevertData = (message: AgentUiMessage): boolean =>
  message.role === 'assistant' && (changedWork(message) || Boolean(message.codeCheckpoint));

export const revertibleFrom = (messages: readonly AgentUiMessage[], index: number): AgentUiMessage[] =>
  messages.slice(index).filter((message) => hasRevertData(message) && !message.isReverted);

export const countRevertCascade = (messages: readonly AgentUiMessage[], targetIndex: number): number =>
  revertibleFrom(messages, targetIndex + 1).length;

/** Whether a revert restores the extensions' sources. That also drops what the author has written into them since. */
export const restoresSources = (messages: readonly AgentUiMessage[], index: number): boolean =>
  revertibleFrom(messages, index).some(({ codeCheckpoint }) => codeCheckpoint);

/** The given step and the writing steps after it; none when it can't be reverted. */
export function revertibleSteps({ toolCalls = [], isReverted }: AgentUiMessage, toolCallId: string): string[] {
  const ids = toolCalls.filter((step) => step.hasCheckpoint && !step.reverted).map((step) => step.toolCallId);
  return !isReverted && ids.includes(toolCallId) ? ids.slice(ids.indexOf(toolCallId)) : [];
}

export const markStepsReverted = (message: AgentUiMessage, ids: readonly string[]): AgentUiMessage => ({
  ...message,
  toolCalls: message.toolCalls?.map((step) => (ids.includes(step.toolCallId) ? { ...step, reverted: true } : step)),
});
