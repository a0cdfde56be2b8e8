/** Takes back a task or a step through the ordinary edit path, so that the revert itself can be undone. */
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { shareUnchanged, copyRecord } from '#studio/state/edits/records.ts';
import { followMovesSince } from '#studio/state/files/moveLog.ts';
import type { AgentUiMessage } from '../conversations/records.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { appendUserNote, changeTranscript } from '../conversations/transcripts.ts';
import { toolMessage } from '../loop/messages.ts';
import { loadCheckpoint } from './checkpoints.ts';
import { noteAgentWrite } from './handEdits.ts';
import { changedWork, markStepsReverted, revertibleFrom, revertibleSteps } from './marks.ts';
import { restoreSources } from './sources.ts';

const REVERT_TOOL_NOTE = '该操作已被用户撤销，结果不再有效';
const REVERT_NOTE =
  '[系统] 用户撤销了部分智能体改动，相关工具结果已标记失效。被撤销的产出不再存在于工程中，请以最新环境摘要为准，不要假设它们仍有效。';

interface Revert {
  description: string;
  /** Absent when only code files were written. */
  load?: (root: string | null) => Promise<PloqSnapshot | null>;
  /** The time at which the loaded state was current. */
  takenAt?: number | undefined;
  /** The tasks that are taken back whole, oldest first. */
  tasks: AgentUiMessage[];
  steps?: { taskId: string; ids: string[] };
}

export async function revertModificationAt(messageIndex: number): Promise<boolean> {
  const { messages } = agentSessionStore.getActiveSession();
  const tasks = revertibleFrom(messages, messageIndex);
  if (tasks.length === 0 || tasks[0] !== messages[messageIndex]) return false;
  const first = tasks.find(changedWork);
  const load: Revert['load'] =
    first && (async (root) => first.preModificationSnapshot ?? loadCheckpoint(root, first.taskId ?? ''));
  const description = translate('agent.undo.turn', '撤销智能体修改');
  return revert({ description, load, takenAt: first?.startedAt, tasks });
}

export async function revertStepAt(messageIndex: number, toolCallId: string): Promise<boolean> {
  const { messages } = agentSessionStore.getActiveSession();
  const message = messages[messageIndex];
  const taskId = message?.taskId;
  const ids = message ? revertibleSteps(message, toolCallId) : [];
  if (!taskId || ids.length === 0) return false;
  return revert({
    description: translate('agent.undo.step', '撤销智能体步骤'),
    load: (root) => loadCheckpoint(root, taskId, toolCallId),
    takenAt: message?.toolCalls?.find((step) => step.toolCallId === toolCallId)?.startedAt,
    tasks: revertibleFrom(messages, messageIndex + 1),
    steps: { taskId, ids },
  });
}

/** What can fail comes first: the work and the marks change only when all of it can be taken back. */
async function revert({ description, load, takenAt, tasks, steps }: Revert): Promise<boolean> {
  const { work } = openDocument;
  const conversations = agentSessionStore.ofOpenWork();
  const sessionId = conversations.getActiveSessionId();
  const code = tasks.find(({ codeCheckpoint }) => codeCheckpoint)?.codeCheckpoint;
  try {
    const loaded = await load?.(conversations.root);
    if (load && !loaded) throw new Error(translate('agent_sidebar.no_checkpoint', '找不到修改之前的检查点'));
    const { root } = conversations;
    const snapshot = loaded && root && takenAt ? await followMovesSince(takenAt, loaded, root) : loaded;
    const followSources = code ? await restoreSources(work, code) : undefined;
    const before = work.current;
    if (!before) return false;
    if (snapshot) work.edit((latest) => shareUnchanged(latest, copyRecord(snapshot)), { description });
    else followSources?.();
    noteAgentWrite(before, work.current);
  } catch (error) {
    notify('error', translate('agent_sidebar.revert_failed', '无法撤销：{reason}', { reason: errorText(error) }));
    return false;
  }

  conversations.updateSessionMessages(sessionId, (messages) =>
    messages.map((message) => {
      if (message.role !== 'assistant') return message;
      if (steps && steps.taskId === message.taskId) return markStepsReverted(message, steps.ids);
      return tasks.some(({ taskId }) => taskId === message.taskId) ? { ...message, isReverted: true } : message;
    }),
  );
  const ids = new Set([
    ...(steps?.ids ?? []),
    ...tasks.flatMap((task) => task.toolCalls ?? []).map((s) => s.toolCallId),
  ]);
  await changeTranscript(conversations.root, sessionId, (stored) => {
    const voided = stored.map((message) =>
      message.toolCallId && ids.has(message.toolCallId)
        ? toolMessage(message.toolCallId, { reverted: true, note: REVERT_TOOL_NOTE })
        : message,
    );
    return appendUserNote(voided, REVERT_NOTE);
  });
  return true;
}
