/** Runs the requests of outside clients, and reports of long jobs, as ordinary tasks. */
import { getCurrentAuthUser } from '#studio/auth/session/account.ts';
import type { AgentBridgeHost, AgentTaskResult } from '#studio/core-api/agent-bridge/dispatcher.ts';
import type { AgentTaskRequest } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { agentCompactBusy, agentSessionRuntime } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import type { WorkConversations } from '../conversations/WorkConversations.ts';
import { isLocalLlmSource } from '../models/localConfig.ts';
import type { AgentSessionActions } from '../task/controls.ts';

/**
 * How long a dispatched task is waited for when the request names no time.
 */
const TASK_TIMEOUT_S = 120;
const CHAT_TIMEOUT_S = 90;
/**
 * Also stands in for chat requests without a sender, because they pass `undefined` on to `run`.
 */
const DEFAULT_SENDER = { type: 'external_agent', name: 'MCP External Agent' };

type Actions = Pick<AgentSessionActions, 'send' | 'steer' | 'switchSession'>;

/**
 * The empty task id marks a request that never became a task.
 */
const refusal = (output: string): AgentTaskResult => ({ taskId: '', status: 'error', output });

/**
 * Waits for the answer of one task by looking through the conversation after each store change.
 * The promise resolves in every outcome, with `lateText` as the output when time runs out.
 */
function taskResult(
  conversations: WorkConversations,
  sessionId: string,
  taskId: string,
  seconds: number,
  lateText: string,
): Promise<AgentTaskResult> {
  return new Promise((resolve) => {
    const finish = (result: AgentTaskResult) => {
      unsubscribe();
      clearTimeout(timer);
      resolve(result);
    };
    const look = () => {
      const answer = conversations
        .getSessionMessages(sessionId)
        .findLast((message) => message.role === 'assistant' && message.taskId === taskId);
      // An answer without a status is still being written, so the waiting goes on.
      if (!answer?.status) return;
      // The run error serves as output only if a failed answer has no text of its own; for other
      // statuses `reason` is false and the output falls back to ''.
      const reason = answer.status === 'error' && agentSessionRuntime.get(sessionId).error;
      finish({ taskId, status: answer.status, output: answer.text || reason || '', creditsCost: answer.costCredits });
    };
    const unsubscribe = agentSessionStore.subscribe(look);
    // Ends the waiting only; the task itself is not stopped.
    const timer = setTimeout(
      () => finish({ taskId: 'timeout', status: 'interrupted', output: lateText }),
      seconds * 1000,
    );
    // Catches an answer that was finished before the subscription began. It must come last,
    // because `finish` uses `unsubscribe` and `timer`, which can't be read before they are set.
    look();
  });
}

export function createBridgeHost({ send, steer, switchSession }: Actions): AgentBridgeHost {
  async function run(request: AgentTaskRequest, lateText: string): Promise<AgentTaskResult> {
    const { prompt, sender = DEFAULT_SENDER, wait, timeoutSeconds = TASK_TIMEOUT_S } = request;
    // Taken once, so that the later lookups stay with this work even if another one is opened
    // during the task.
    const conversations = agentSessionStore.ofOpenWork();
    const sessionId = request.sessionId || conversations.getActiveSessionId();
    if (!conversations.getSessions().some(({ id }) => id === sessionId)) return refusal(`会话不存在：${sessionId}`);
    // `send` is given no conversation id, so the wanted conversation has to be made the active one
    // first.
    if (sessionId !== conversations.getActiveSessionId()) switchSession(sessionId);

    // Settles with a task id as soon as the input is accepted, or with a refusal if `send` ends or
    // throws before that. A promise settles once, so the refusal made when an accepted `send` ends
    // later has no effect.
    const accepted = await new Promise<string | AgentTaskResult>((onAccepted) => {
      send(prompt, { sender, onAccepted }).then(
        () => onAccepted(refusal(agentSessionRuntime.get(sessionId).error ?? '内部 Agent 未接收本次输入')),
        (error: unknown) => onAccepted(refusal(errorText(error))),
      );
    });
    if (typeof accepted !== 'string') return accepted;
    // Only an explicit `false` skips the waiting; a request that leaves `wait` out waits.
    if (wait === false)
      return { taskId: 'async_dispatched', status: 'success', output: '任务已成功投递至内部 Agent 执行队列' };
    // Keeps the waiting between 1 and 600 seconds: 0 becomes 1 and 900 becomes 600.
    return taskResult(conversations, sessionId, accepted, Math.min(600, Math.max(1, timeoutSeconds)), lateText);
  }

  return {
    dispatchTask: (request) => run(request, '等待内部 Agent 执行超时'),
    async chat({ message, sender, sessionId: named }) {
      // Settled before `run`, so that the reply can name the conversation that was used.
      const sessionId = named || agentSessionStore.getActiveSessionId();
      const request = { prompt: message, sender, sessionId, timeoutSeconds: CHAT_TIMEOUT_S };
      // Refusals and timeouts also arrive as `output`, so a client tells them from an answer by
      // `status`.
      const { status, output } = await run(request, '内部 Agent 回复超时');
      return { sessionId, status, reply: output };
    },
    steer: (_taskId, instruction) => steer(instruction),
    // False when no model can answer now: the dispatcher then only adds the report to the conversation.
    report: async ({ text, ...to }) =>
      (isLocalLlmSource() || getCurrentAuthUser() !== null) && !agentCompactBusy.get() && send(text, to),
  };
}
