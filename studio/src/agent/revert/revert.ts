/** Takes back a task or a step. The story goes back by an ordinary edit, which can be undone. */
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { shareUnchanged, copyRecord } from '#studio/state/edits/records.ts';
import { followMovesSince } from '#studio/state/files/moveLog.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { reverts } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { appendUserNote, changeTranscript } from '../conversations/transcripts.ts';
import { toolMessage } from '../loop/messages.ts';
import { loadCheckpoint } from './checkpoints.ts';
import { noteAgentWrite } from './handEdits.ts';
import {
  markReverted,
  revertedCalls,
  revertibleFrom,
  revertibleSteps,
  sourcesBefore,
  storyHolds,
  type TakenBack,
} from './marks.ts';
import { findOtherWork } from './otherWork.ts';
import { restoreSources } from './sources.ts';

const REVERT_TOOL_NOTE = '该操作已被用户撤销，结果不再有效';
const REVERT_NOTE =
  '[系统] 用户撤销了部分智能体改动，相关工具结果已标记失效。被撤销的产出不再存在于工程中，请以最新环境摘要为准，不要假设它们仍有效。';

export interface Revert extends TakenBack {
  description: string;
  /** Absent when only code files go back. */
  load?: (root: string | null) => Promise<PloqSnapshot | null>;
  /** The time at which the loaded state was current. */
  takenAt?: number | undefined;
}

/** Describes the revert of a task and of all later ones; null when there is nothing to take back. */
export function revertOfTurn(messageIndex: number): Revert | null {
  const { messages } = agentSessionStore.getActiveSession();
  const tasks = revertibleFrom(messages, messageIndex);
  if (tasks.length === 0 || tasks[0] !== messages[messageIndex]) return null;
  const description = translate('agent.undo.turn', '撤销智能体修改');
  const first = tasks.find(storyHolds);
  if (!first) return { description, tasks };
  const load: Revert['load'] = async (root) =>
    first.preModificationSnapshot ?? loadCheckpoint(root, first.taskId ?? '');
  return { description, tasks, load, takenAt: first.startedAt };
}

export function revertOfStep(messageIndex: number, toolCallId: string): Revert | null {
  const { messages } = agentSessionStore.getActiveSession();
  const message = messages[messageIndex];
  const taskId = message?.taskId;
  const ids = message ? revertibleSteps(message, toolCallId) : [];
  if (!taskId || ids.length === 0) return null;
  const step = message.toolCalls?.find((each) => each.toolCallId === toolCallId);
  return {
    description: translate('agent.undo.step', '撤销智能体步骤'),
    load: (root) => loadCheckpoint(root, taskId, toolCallId),
    takenAt: step?.changedAt ?? step?.startedAt,
    tasks: revertibleFrom(messages, messageIndex + 1),
    steps: { taskId, ids },
  };
}

export const revertModificationAt = (messageIndex: number): Promise<boolean> =>
  inTurn(() => revertOfTurn(messageIndex));

export const revertStepAt = (messageIndex: number, toolCallId: string): Promise<boolean> =>
  inTurn(() => revertOfStep(messageIndex, toolCallId));

/** Reverts run one after another. Each finds its target when its turn comes, as an earlier one may have removed it. */
function inTurn(find: () => Revert | null): Promise<boolean> {
  const sessionId = agentSessionStore.getActiveSessionId();
  return reverts(async () => agentSessionStore.getActiveSessionId() === sessionId && revert(find()));
}

export const notifyRevertFailed = (error: unknown): void =>
  void notify('error', translate('agent_sidebar.revert_failed', '无法撤销：{reason}', { reason: errorText(error) }));

/** Takes back tasks or steps. Whatever can fail comes first, so that a failure changes neither story nor marks. */
async function revert(asked: Revert | null): Promise<boolean> {
  if (!asked) return false;
  const { description, load, takenAt } = asked;
  const { work } = openDocument;
  const conversations = agentSessionStore.ofOpenWork();
  const sessionId = conversations.getActiveSessionId();
  const takenBack: (TakenBack & { sessionId: string })[] = [{ ...asked, sessionId }];
  try {
    takenBack.push(...(await findOtherWork(conversations, asked)));
    const sources = sourcesBefore(takenBack);
    const loaded = await load?.(conversations.root);
    if (load && !loaded) throw new Error(translate('agent_sidebar.no_checkpoint', '找不到修改之前的检查点'));
    const { root } = conversations;
    const snapshot = loaded && root && takenAt ? await followMovesSince(takenAt, loaded, root) : loaded;
    const followSources = sources.length > 0 ? await restoreSources(work, sources) : undefined;
    const before = work.current;
    if (!before) return false;
    if (snapshot)
      work.edit((latest) => shareUnchanged(latest, withIdOf(latest, copyRecord(snapshot))), { description });
    else followSources?.();
    noteAgentWrite(sessionId, before, work.current);
    // Saves the story at once, since the restored sources are on the disk already. The save status shows a failure.
    if (work.projectRoot) projectSaveController.flush(work.projectRoot).catch(() => undefined);
  } catch (error) {
    notifyRevertFailed(error);
    return false;
  }

  for (const part of takenBack) {
    conversations.updateSessionMessages(part.sessionId, (messages) => markReverted(messages, part));
  }
  await Promise.all(takenBack.map((part) => tellModel(conversations.root, part.sessionId, revertedCalls(part))));
  return true;
}

/** Keeps the work's present id, since a copied work may have got a new one after the checkpoint. */
function withIdOf({ main: { meta } }: PloqSnapshot, earlier: PloqSnapshot): PloqSnapshot {
  earlier.main.meta.bundleId = meta.bundleId;
  return earlier;
}

const tellModel = (root: string | null, sessionId: string, calls: ReturnType<typeof revertedCalls>) =>
  changeTranscript(root, sessionId, (stored) => {
    const voided = stored.map((message) =>
      message.toolCallId && calls.has(message.toolCallId)
        ? toolMessage(message.toolCallId, { reverted: true, note: REVERT_TOOL_NOTE })
        : message,
    );
    return appendUserNote(voided, REVERT_NOTE);
  });
