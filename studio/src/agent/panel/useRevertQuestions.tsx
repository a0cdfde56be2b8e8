/** Asks before a revert that takes back more than the clicked task or step. */
import { useMemo, useState } from 'react';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { listDevExtensions } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { folderName } from '#studio/extensibility/workspace/consent.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { isWorkAsAgentLeftIt } from '../revert/handEdits.ts';
import { countRevertCascade, revertibleSteps, sourcesBefore } from '../revert/marks.ts';
import { findOtherWork } from '../revert/otherWork.ts';
import { notifyRevertFailed, type Revert, revertOfStep, revertOfTurn } from '../revert/revert.ts';
import type { AgentSessionControls } from '../task/controls.ts';
import { shownTitle } from './AgentSessionList.tsx';

/**
 * What can be told from the active conversation alone, before other conversations and extensions
 * are searched.
 */
interface Question {
  title: string;
  message: string;
  detail: string;
  /**
   * True when later steps or turns of the same conversation go along; this alone is enough to ask.
   */
  takesMore: boolean;
  /**
   * The revert used to search for other work and affected sources. With null, no sources come from
   * the clicked task itself.
   */
  asksFor: Revert | null;
}

/**
 * A question completed with the results of the search and tied to the conversation in which it was
 * asked.
 */
interface AskedQuestion extends Question {
  sessionId: string;
  /** The titles of other conversations whose changes go too. */
  others: string[];
  /** The names of the extensions whose sources go back to what they were. */
  extensions: string[];
  mayDropHandEdits: boolean;
  revert: () => unknown;
}

/** Gives the revert buttons' handlers and a dialog to draw in the panel, which may have its own window. */
export function useRevertQuestions({ activeSessionId, revertModification, revertStep }: AgentSessionControls) {
  const [asked, setAsked] = useState<AskedQuestion | null>(null);
  // An outside client can switch conversations while the dialog is open, so the dialog closes.
  if (asked && asked.sessionId !== activeSessionId) setAsked(null);

  // The handlers read the active conversation from the store at the moment of the click, so a
  // switch of conversation doesn't by itself require new ones.
  const handlers = useMemo(() => {
    async function revertAfterAsking(index: number, question: Question, revert: () => unknown): Promise<void> {
      // Read before the first await, in the same run as the question, so the index, the messages
      // and the question fit together.
      const { id: sessionId, messages } = agentSessionStore.getActiveSession();
      const { asksFor } = question;
      const { projectRoot } = openDocument.work;
      const found = await findOtherWork(agentSessionStore.ofOpenWork(), asksFor);
      // The clicked revert and those found in other conversations count alike: the sources of
      // either can go back.
      const sources = sourcesBefore([...(asksFor ? [asksFor] : []), ...found]);
      // Extensions are listed only if sources are affected and the work has a folder; otherwise
      // the dialog names none.
      const present = sources.length > 0 && projectRoot ? await listDevExtensions(projectRoot) : [];
      // The search takes time. If the author has moved to another conversation meanwhile, the
      // click is dropped without a question or a revert.
      if (agentSessionStore.getActiveSessionId() !== sessionId) return;
      const others = found.map(({ title }) => shownTitle(title));
      // A source revert without a folder list may touch any extension, so it matches all those
      // present. With a list, only the named folders match. An extension without a name is shown
      // by its id.
      const extensions = present
        .filter(({ folderPath }) => sources.some(({ folders }) => folders?.includes(folderName(folderPath)) ?? true))
        .map(({ manifest }) => manifest.name || manifest.id);
      // Edits by hand to the extensions' sources aren't tracked, so a revert of sources may always drop some.
      const mayDropHandEdits = sources.length > 0 || !isWorkAsAgentLeftIt(messages[index]?.taskId);
      // One reason is enough to ask. With no later turns, no other conversations, no sources and
      // an unchanged work, the revert runs straight away.
      if (question.takesMore || others.length > 0 || mayDropHandEdits)
        setAsked({ ...question, sessionId, others, extensions, mayDropHandEdits, revert });
      else revert();
    }
    return {
      onRevertTurn: (index: number): void => {
        // If the search or the listing fails, the failure is reported and neither the question nor
        // the revert follows.
        revertAfterAsking(index, turnQuestion(index), () => revertModification(index)).catch(notifyRevertFailed);
      },
      onRevertStep: (index: number, toolCallId: string): void => {
        const question = stepQuestion(index, toolCallId);
        revertAfterAsking(index, question, () => revertStep(index, toolCallId)).catch(notifyRevertFailed);
      },
    };
  }, [revertModification, revertStep]);

  // Null while nothing is asked, so the panel can draw it unconditionally.
  const dialog = asked && (
    <ConfirmDialog
      open
      danger
      title={asked.title}
      message={
        <>
          {asked.message}
          {asked.others.length > 0 && (
            <strong className="mt-2 block">
              {translate('agent.revert.other_work', '其他对话此后的改动也会一并撤销：{titles}', {
                titles: listed(asked.others),
              })}
            </strong>
          )}
          {asked.extensions.length > 0 && (
            <strong className="mt-2 block">
              {translate('agent.revert.extensions', '扩展源码会回到那时，那时还没有的扩展会被删除：{names}', {
                names: listed(asked.extensions),
              })}
            </strong>
          )}
        </>
      }
      detail={asked.detail}
      note={
        asked.mayDropHandEdits && translate('agent.revert.hand_edits', '此后你手动做的修改（如果有）也会一并还原。')
      }
      confirmLabel={translate('agent.revert.confirm', '确认撤销')}
      cancelLabel={translate('common.cancel', '取消')}
      onCancel={() => setAsked(null)}
      onConfirm={() => {
        // Closes the dialog before the revert starts, so it can't be confirmed twice. The callback
        // still holds the question it was drawn with.
        setAsked(null);
        asked.revert();
      }}
    />
  );
  return { ...handlers, dialog };
}

/**
 * Puts each name in corner brackets, which separate the names without a comma: two names a and b
 * become 「a」「b」.
 */
const listed = (names: readonly string[]) => names.map((name) => `「${name}」`).join('');

/**
 * Builds the question for a whole turn. Later turns change the message and set takesMore; with 0
 * of them the revert may go ahead unasked.
 */
function turnQuestion(index: number): Question {
  const { messages } = agentSessionStore.getActiveSession();
  const turns = countRevertCascade(messages, index);
  return {
    title: translate('agent.revert.turn', '撤销此轮修改'),
    message:
      turns > 0
        ? translate('agent.revert.turn_cascade', '将回滚到本轮开始前，并连带撤销之后 {count} 轮的改动。', {
            count: turns,
          })
        : translate('agent.revert.turn_message', '将回滚到本轮开始前。'),
    detail: translate(
      'agent.revert.turn_detail',
      '蓝图与代码轨会还原到本轮之前，相关轮次标记为已撤销，AI 上下文同步失效。',
    ),
    takesMore: turns > 0,
    asksFor: revertOfTurn(index),
  };
}

/**
 * Builds the question for one step, where both later steps of the same turn and later turns can go
 * along.
 */
function stepQuestion(index: number, toolCallId: string): Question {
  const { messages } = agentSessionStore.getActiveSession();
  const message = messages[index];
  // Leaves out the clicked step itself. A missing message counts as 0 extra steps.
  const steps = message ? revertibleSteps(message, toolCallId).length - 1 : 0;
  const turns = countRevertCascade(messages, index);
  // Parts with a count of 0 become false and are filtered out. With 2 steps and 1 turn both are
  // named; with 0 and 1 only the turn is, without a separator. An empty scope means that nothing
  // else goes along.
  const scope = [
    steps > 0 && translate('agent.revert.scope_steps', '同轮后续 {count} 步', { count: steps }),
    turns > 0 && translate('agent.revert.scope_turns', '之后 {count} 轮', { count: turns }),
  ]
    .filter(Boolean)
    .join(translate('agent.revert.scope_and', '、'));
  return {
    title: translate('agent.steps.undo', '撤销此步'),
    message: scope
      ? translate('agent.revert.step_cascade', '将回到此步之前，并连带撤销{scope}的改动。', { scope })
      : translate('agent.revert.step_message', '将回到此步之前。'),
    detail: translate(
      'agent.revert.step_detail',
      '蓝图会还原到此步之前，相关步骤与轮次标记为已撤销，AI 上下文同步失效。',
    ),
    takesMore: scope !== '',
    asksFor: revertOfStep(index, toolCallId),
  };
}
