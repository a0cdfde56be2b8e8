/** A revert asks first whenever it takes more with it than what was clicked. */
import { dialogRegistry } from '#studio/registries/index.ts';
import { agentSessionStore } from '../conversations/index.ts';
import { countRevertCascade, isWorkAsAgentLeftIt } from '../revert/index.ts';
import { revertibleSteps } from '../revert/marks.ts';
import type { AgentSessionActions } from '../task/controls.ts';

interface Question {
  title: string;
  message: string;
  detail: string;
}

/**
 * Reverts at once when nothing beyond the clicked part can be lost; otherwise the revert waits for
 * the dialog's confirmation.
 */
function revertAfterAsking(
  taskId: string | undefined,
  takesMore: boolean,
  question: Question,
  revert: () => unknown,
): void {
  // Independent of the cascade: even the last turn needs a question if the work has changed since
  // the agent left it.
  const mayDropHandEdits = !isWorkAsAgentLeftIt(taskId);
  if (!takesMore && !mayDropHandEdits) return void revert();
  // Remembered when the question opens, because the index inside the revert callback only fits
  // this conversation's messages.
  const sessionId = agentSessionStore.getActiveSessionId();
  dialogRegistry.open('builtin.dialog.confirm', {
    ...question,
    note: mayDropHandEdits ? '此后你手动做的修改（如果有）也会一并还原。' : undefined,
    danger: true,
    confirmLabel: '确认撤销',
    cancelLabel: '取消',
    // An outside client can switch conversations while the question stands.
    onConfirm: () => agentSessionStore.getActiveSessionId() === sessionId && revert(),
  });
}

export function askToRevertTurn(index: number, revert: AgentSessionActions['revertModification']): void {
  const { messages } = agentSessionStore.getActiveSession();
  // Counts the later turns that go along, so 0 means that this turn alone is taken back.
  const turns = countRevertCascade(messages, index);
  const question = {
    title: '撤销此轮修改',
    message: turns > 0 ? `将回滚到本轮开始前，并连带撤销之后 ${turns} 轮的改动。` : '将回滚到本轮开始前。',
    detail: '蓝图与代码轨会还原到本轮之前，相关轮次标记为已撤销，AI 上下文同步失效。',
  };
  revertAfterAsking(messages[index]?.taskId, turns > 0, question, () => revert(index));
}

export function askToRevertStep(index: number, toolCallId: string, revert: AgentSessionActions['revertStep']): void {
  const { messages } = agentSessionStore.getActiveSession();
  const message = messages[index];
  if (!message) return;
  // The clicked step is not counted as extra: three revertible steps give 2.
  const steps = revertibleSteps(message, toolCallId).length - 1;
  const turns = countRevertCascade(messages, index);
  // With 2 more steps and 1 later turn both parts are joined by the list comma. With neither, the
  // scope is empty, and an empty scope also means that the revert takes nothing more.
  const scope = [steps > 0 && `同轮后续 ${steps} 步`, turns > 0 && `之后 ${turns} 轮`].filter(Boolean).join('、');
  const question = {
    title: '撤销此步',
    message: scope ? `将回到此步之前，并连带撤销${scope}的改动。` : '将回到此步之前。',
    detail: '蓝图会还原到此步之前，相关步骤与轮次标记为已撤销，AI 上下文同步失效。',
  };
  revertAfterAsking(message.taskId, Boolean(scope), question, () => revert(index, toolCallId));
}
