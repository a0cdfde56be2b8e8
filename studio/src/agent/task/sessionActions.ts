/** What the author can do with the active conversation. */
import { translate } from '#studio/i18n/language.tsx';
import { agentCompactBusy, type AgentRunState, agentSessionRuntime, runningTasks } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { revertModificationAt, revertStepAt } from '../revert/revert.ts';
import { AgentTask } from './AgentTask.ts';
import { categoryKeyForToolName } from './approvals.ts';
import { compactSessionNow } from './compactSession.ts';
import type { AgentSendOptions, AgentSessionActions, AgentSessionOptions } from './controls.ts';

/**
 * These helpers look the conversation up at each call, so an action follows a switch made after
 * the actions were created.
 */
const activeId = agentSessionStore.getActiveSessionId;
const activeTask = () => runningTasks.get(activeId());
const activeState = () => agentSessionRuntime.get(activeId());
const setRunState = (changes: Partial<AgentRunState>, sessionId = activeId()) =>
  agentSessionRuntime.update(sessionId, changes);

/**
 * Holds the approvals of one conversation at a time; the empty id is replaced at the first lookup.
 */
let approvals = { sessionId: '', keys: new Set<string>() };

/**
 * Empties the Set in place, so whoever holds the same Set loses the approvals as well.
 */
export const forgetApprovals = (): void => approvals.keys.clear();

/** Gives the tools that need no further approval in the active conversation; none in the mode that always asks. */
function approvalKeys({ approvalsReviewer }: AgentSessionOptions, sessionId = activeId()): Set<string> {
  // A fresh Set, so keys added to it never reach the remembered ones. A conversation in the
  // background gets none either, and its tools ask again.
  if (approvalsReviewer === 'user' || sessionId !== activeId()) return new Set();
  if (approvals.sessionId !== sessionId) approvals = { sessionId, keys: new Set() };
  return approvals.keys;
}

/**
 * The task must take the text before the panel shows it: without a running task, or when the task
 * refuses, nothing is written and the result is false. The queueId ties the message to the task's
 * queue, which removeQueued relies on.
 */
function steer(text: string, { sender, onAccepted, sessionId = activeId() }: AgentSendOptions = {}): boolean {
  const queueId = runningTasks.get(sessionId)?.enqueueSteering(text);
  if (!queueId) return false;
  agentSessionStore.updateSessionMessages(sessionId, (messages) => [
    ...messages,
    { role: 'user', text: text.trim(), sender, queueId, queueState: 'queued' },
  ]);
  onAccepted?.(agentSessionRuntime.get(sessionId).taskId ?? '');
  return true;
}

/**
 * Approvals go before the change, so none carries over into the next conversation. The run state
 * is set after it, because its default id is read then and so means the conversation that is
 * active by that time.
 */
function leaveConversation<Result>(change: () => Result): Result {
  forgetApprovals();
  const result = change();
  setRunState({ error: null, needsReview: false });
  return result;
}

export const createSessionActions = (getOptions: () => AgentSessionOptions): AgentSessionActions => ({
  async send(input, sendOptions = {}) {
    const text = input.trim();
    if (!text) return false;
    // Settled once at the start, so that errors, steering and the new task all meet the same
    // conversation even if the author switches meanwhile.
    const sessionId = agentSessionStore.ofOpenWork().listedOrActive(sendOptions.sessionId);
    if (agentCompactBusy.get()) {
      const error = translate('agent.task.busy_compacting', '会话压缩中，暂时无法发送，请稍候重试');
      setRunState({ error }, sessionId);
      return false;
    }
    if (agentSessionRuntime.get(sessionId).running) {
      // Cleared first, so an error found after a refused steer comes from this attempt and is
      // preferred to the general text.
      setRunState({ error: null }, sessionId);
      if (steer(text, { ...sendOptions, sessionId })) return true;
      const error =
        agentSessionRuntime.get(sessionId).error ??
        translate(
          'agent.task.not_taken',
          '当前任务未接收本次输入（可能已无响应）。可按 Esc 或点停止按钮中断任务后重试',
        );
      setRunState({ error }, sessionId);
      return false;
    }
    const options = getOptions();
    // The approval Set is passed itself, not a copy, and resolvePending hands the same one to
    // decide while the conversation stays active.
    await new AgentTask(sessionId, text, options).start(approvalKeys(options, sessionId), sendOptions);
    return true;
  },
  stop: () => activeTask()?.stop(),
  async resolvePending(decision, remember = false, scope = 'tool') {
    const options = getOptions();
    const keys = approvalKeys(options);
    // The choice is remembered for every pending tool at once. With scope 'category',
    // graph_deleteNodes is stored as cat:graph, which covers all tools whose names begin with
    // graph_.
    if (decision === 'approve' && remember && options.approvalsReviewer !== 'user') {
      for (const { toolName } of activeState().pending)
        keys.add(scope === 'tool' ? toolName : categoryKeyForToolName(toolName));
    }
    await activeTask()?.decide(decision, keys);
  },
  compactSession: () => compactSessionNow(getOptions()),
  clear: () => leaveConversation(agentSessionStore.clearCurrentSession),
  createSession: (title) => leaveConversation(() => agentSessionStore.createSession(title)),
  switchSession(sessionId) {
    forgetApprovals();
    agentSessionStore.switchSession(sessionId);
    // The error of a task that failed while another conversation was shown stays: the author hasn't seen it yet.
    setRunState(activeState().needsReview ? { needsReview: false } : { error: null });
  },
  deleteSession: (sessionId) => leaveConversation(() => agentSessionStore.deleteSession(sessionId)),
  revertModification: revertModificationAt,
  revertStep: revertStepAt,
  steer: (text) => steer(text),
  removeQueued(queueId) {
    // The task decides first: once it no longer has the text in its queue, the message stays in
    // the panel.
    if (!activeTask()?.removeQueued(queueId)) return false;
    agentSessionStore.updateSessionMessages(activeId(), (messages) => messages.filter((m) => m.queueId !== queueId));
    return true;
  },
  dismissError: () => setRunState({ error: null }),
  dismissStallWarning: () => setRunState({ stallWarning: null }),
});
