/*
 * Shows the conversations as rows that can be switched to or deleted, either in a side column or
 * inside the header's dropdown. `SessionRows` does the work for both places, and its callers
 * differ in the description, the delete label and whether a running conversation can be deleted.
 * The rows themselves come from `session`, while their status tags come from the run states, which
 * are read by conversation id. Switching and deleting go back through `session`.
 */
import clsx from 'clsx';
import { Plus, Trash2 } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { RowsInView } from '#studio/components/RowsInView.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import type { AgentSessionMeta } from '../conversations/records.ts';
import { agentSessionRuntime } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import type { AgentSessionControls } from '../task/controls.ts';

/** Gives a conversation's title. The default "新对话 1", stored until the author's first words, is translated. */
export function shownTitle(title: string): string {
  // An empty title gets a text for display; nothing is stored here.
  if (!title) return translate('agent_sidebar.untitled', '当前对话');
  // `exec` gives null for other titles, and `?? []` then leaves `number` undefined. "新对话 3" gives
  // "3" and is translated with the title itself as the fallback, while "新对话 3 b" doesn't match to
  // its end and is shown unchanged.
  const [, number] = /^新对话 (\d+)$/.exec(title) ?? [];
  return number ? translate('agent_sidebar.default_title', title, { number }) : title;
}

/** The list of conversations, shown beside the chat when the panel has a wide window of its own. */
export function AgentSessionList({ session }: { session: AgentSessionControls }) {
  const { t } = useLanguage();
  // `Number` drops the trailing zeros that `toFixed` adds, so 12.5 credits show as 12.5 and not
  // 12.50. The cost is left out altogether unless it is above 0.
  const describe = ({ messageCount, totalCostCredits }: AgentSessionMeta) =>
    t('agent_sidebar.session_meta', '{count} 条消息', { count: messageCount }) +
    (totalCostCredits > 0
      ? ` · ${Number(totalCostCredits.toFixed(2))} ${t('agent_sidebar.credits_unit', '积分')}`
      : '');
  return (
    <aside className="agent-sessions">
      <header className="agent-head">
        <strong className="flex-1">
          {t('agent_sidebar.sessions', '会话')} ({session.sessions.length})
        </strong>
        <StudioButton size="compact" onClick={() => session.createSession()}>
          <Plus /> {t('agent_sidebar.new_session', '新建会话')}
        </StudioButton>
      </header>
      <SessionRows
        session={session}
        describe={describe}
        deleteLabel={t('agent_sidebar.delete_session', '删除此会话')}
        keepsRunning
      />
    </aside>
  );
}

/** The height of a row in pixels, with its margin. Must match the classes `mb-0.5 h-11` below. */
const ROW_HEIGHT = 46;

interface SessionRowsProps {
  session: AgentSessionControls;
  describe: (conversation: AgentSessionMeta) => string;
  deleteLabel: string;
  /** A conversation that runs can't be deleted from here. */
  keepsRunning?: boolean;
  /**
   * Runs after a row was chosen; the header passes the function that closes its dropdown.
   */
  onSwitched?: () => void;
}

/**
 * Draws the rows through `RowsInView`, which is told one fixed height for all of them. With
 * Tailwind's default sizes a row is 44 px for `h-11` plus 2 px for `mb-0.5`, which gives the 46 of
 * `ROW_HEIGHT`; a row that grows with its text would break this.
 */
export function SessionRows({ session, describe, deleteLabel, keepsRunning, onSwitched }: SessionRowsProps) {
  const { t } = useLanguage();
  // The snapshot comes from the run states, but the notice to read it again comes from the
  // conversation store. React compares snapshots by identity, so `getAll` must return the same
  // object until a state changes, or the list would keep rendering.
  const states = useSyncExternalStore(agentSessionStore.subscribe, agentSessionRuntime.getAll);
  const switchTo = (id: string) => {
    session.switchSession(id);
    onSwitched?.();
  };
  const remove = ({ id, messageCount }: AgentSessionMeta) => {
    // A conversation without messages has nothing to lose, so it is deleted without a question.
    if (messageCount === 0) return session.deleteSession(id);
    dialogRegistry.open('builtin.dialog.confirm', {
      message: t('agent_sidebar.delete_question', '删除这个对话吗？其中的消息无法恢复，也不能再撤销其中的任务。'),
      confirmLabel: t('common.delete', '删除'),
      danger: true,
      // The id is fixed when the dialog opens, so switching conversations meanwhile doesn't change
      // which one is deleted.
      onConfirm: () => session.deleteSession(id),
    });
  };
  return (
    <div role="list" className="agent-rows">
      <RowsInView rows={session.sessions} rowHeight={ROW_HEIGHT}>
        {(conversation) => {
          const { id, title } = conversation;
          // A conversation without a run state falls back to `{}` and counts as neither running
          // nor waiting for review. While it runs, the running tag hides the review tag.
          const { running, phase, needsReview } = states[id] ?? {};
          // Matters only while `running` is set: it then changes the tag from working to awaiting
          // approval.
          const isAwaiting = phase === 'awaiting-approval';
          return (
            <div
              key={id}
              role="listitem"
              className={clsx('agent-row mb-0.5 h-11', id === session.activeSessionId && 'is-active')}
            >
              <button type="button" aria-current={id === session.activeSessionId} onClick={() => switchTo(id)}>
                <span className="agent-row-title">{shownTitle(title)}</span>
                <small>{describe(conversation)}</small>
              </button>
              {running && (
                <span className={clsx('agent-tag', isAwaiting ? 'is-warn' : 'is-accent')}>
                  {isAwaiting
                    ? t('agent_sidebar.status_awaiting', '待授权')
                    : t('agent_sidebar.status_working', '工作中')}
                </span>
              )}
              {!running && needsReview && (
                <span className="agent-tag is-ok">{t('agent_sidebar.status_review', '完成待浏览')}</span>
              )}
              {session.sessions.length > 1 && (
                <IconButton
                  label={deleteLabel}
                  disabled={keepsRunning && running}
                  onClick={onFirstClick(() => remove(conversation))}
                >
                  <Trash2 />
                </IconButton>
              )}
            </div>
          );
        }}
      </RowsInView>
    </div>
  );
}
