/*
 * Draws the bar above the chat and, for longer conversations, a second bar that moves between the
 * author's questions. The first takes its data and actions from `session`: the title opens a
 * dropdown with the rows of `SessionRows`, and the buttons beside it call back into the panel,
 * change the session or open registered dialogs. The second reads the scroller's `topQuestion`
 * signal, derives the current question from it and sends jumps back through `scrollToMessage`, so
 * it keeps no current turn of its own. The two bars share no state.
 */
import clsx from 'clsx';
import { ChevronDown, ChevronUp, MessageSquare, PictureInPicture2, Plug, Plus, Search } from 'lucide-react';
import { useState } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { joined, translate, useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { useShortcutLabel } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { parseAttachRefs } from '../attachments/mentions.ts';
import { visibleUserText } from '../attachments/visibleText.ts';
import type { AgentSessionMeta, AgentUiMessage } from '../conversations/records.ts';
import type { AgentSessionControls } from '../task/controls.ts';
import { SessionRows, shownTitle } from './AgentSessionList.tsx';
import type { ChatScroller } from './messages/ChatScroller.ts';

interface AgentSessionHeaderProps {
  session: AgentSessionControls;
  onOpenSearch: () => void;
  /**
   * When this is absent, the pop-out button is not drawn.
   */
  onDetach?: () => void;
}

/**
 * Stands outside the component, so it uses `translate` in place of the hook's `t`; `SessionRows`
 * calls it while it draws a row. A cost that is not above 0 gives the no-charge text: 3 messages
 * and 0 credits read "3 条消息 · 未扣费" in the fallback language.
 */
const describe = ({ messageCount, totalCostCredits: credits }: AgentSessionMeta) => {
  const count = translate('agent_sidebar.session_meta', '{count} 条消息', { count: messageCount });
  const cost =
    credits > 0
      ? translate('agent_sidebar.credits', '{credits} 积分', { credits })
      : translate('agent_sidebar.no_charge', '未扣费');
  return `${count} · ${cost}`;
};

export function AgentSessionHeader({ session, onOpenSearch, onDetach }: AgentSessionHeaderProps) {
  const { t } = useLanguage();
  const searchText = t('agent_sidebar.search_open', '搜索聊天记录');
  const searchChord = useShortcutLabel('agent.findInChat');
  // Depends on the project root alone: the dot on the MCP button gets `is-ok` as soon as a root is
  // set.
  const isMcpReady = Boolean(useProjectRoot());
  const { sessions, running } = session;
  // `|| 0` counts a missing or NaN cost as zero, since one such value would turn the whole sum
  // into NaN.
  const total = sessions.reduce((sum, { totalCostCredits }) => sum + (totalCostCredits || 0), 0);
  const title = (
    <StudioButton
      variant="ghost"
      size="compact"
      className="agent-title"
      title={t('agent_sidebar.history_open', '点击查看/切换历史对话')}
    >
      <MessageSquare />
      <span className="truncate">{shownTitle(session.activeSession.title)}</span>
      <ChevronDown />
    </StudioButton>
  );
  const mcpLabel = t('agent_sidebar.mcp_tip', '外部智能体 (Cursor / Claude MCP) 协同连接配置');
  // Hands `session.clear` to the dialog as its confirm action instead of calling it here, because
  // cleared messages can't be restored. The button for this is drawn once there is a message, and
  // is disabled while a task runs.
  const askToClear = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      message: t('agent_sidebar.clear_question', '清空这个对话吗？其中的消息无法恢复，也不能再撤销其中的任务。'),
      confirmLabel: t('agent_sidebar.clear', '清空'),
      danger: true,
      onConfirm: session.clear,
    });
  return (
    <header className="agent-head">
      <DropdownMenu
        trigger={title}
        minWidth={250}
        ariaLabel={t('agent_sidebar.history', '历史对话')}
        contentClassName="agent-popup agent-history"
      >
        {(close) => (
          <>
            <div className="agent-popup-head">
              <strong>{t('agent_sidebar.history_count', '历史对话 ({count})', { count: sessions.length })}</strong>
              <small>{t('agent_sidebar.history_total', '共消耗 {total} 积分', { total: total.toFixed(2) })}</small>
            </div>
            <SessionRows
              session={session}
              describe={describe}
              deleteLabel={t('agent_sidebar.delete_chat', '删除此对话')}
              onSwitched={close}
            />
          </>
        )}
      </DropdownMenu>
      <IconButton
        label={searchChord ? `${searchText} (${searchChord})` : searchText}
        data-hint-anchor="agent-chat-search"
        onClick={onOpenSearch}
      >
        <Search />
      </IconButton>
      {onDetach && (
        <IconButton
          label={t('agent_sidebar.popout', '弹出独立窗口')}
          data-hint-anchor="agent-popout"
          onClick={onDetach}
        >
          <PictureInPicture2 />
        </IconButton>
      )}
      <StudioButton
        variant="ghost"
        size="compact"
        title={mcpLabel}
        aria-label={mcpLabel}
        onClick={() => dialogRegistry.open('builtin.dialog.mcpConfig')}
      >
        <Plug /> MCP
        <i className={clsx('agent-dot', isMcpReady && 'is-ok')} />
      </StudioButton>
      <StudioButton
        variant="ghost"
        size="compact"
        title={t('agent_sidebar.new_tip', '开启一个全新的对话')}
        disabled={running}
        onClick={() => session.createSession()}
      >
        <Plus /> {t('agent_sidebar.new_short', '新建')}
      </StudioButton>
      {session.messages.length > 0 && (
        <StudioButton variant="ghost" size="compact" disabled={running} onClick={askToClear}>
          {t('agent_sidebar.clear', '清空')}
        </StudioButton>
      )}
    </header>
  );
}

/** Steps through the author's questions in a longer conversation. */
export function TurnNavigator({ messages, scroller }: { messages: readonly AgentUiMessage[]; scroller: ChatScroller }) {
  const { t } = useLanguage();
  const topIndex = useSignalStore(scroller.topQuestion);
  const [isListOpen, setListOpen] = useState(false);
  // Holds the message index of each question, so a "turn" below is a position in this array and
  // not a message index. For the roles user, assistant, user, assistant, assistant, user it is [0,
  // 2, 5].
  const questions = [...messages.keys()].filter((index) => messages[index]!.role === 'user');
  // The hooks must stay above this return, as React needs the same hooks in each render. With one
  // or two questions there is no bar.
  if (questions.length <= 2) return null;

  // Picks the last question at or above the scroller's top index. With questions [0, 2, 5] and a
  // top index of 3 this is turn 1, shown as "2/3". `findLastIndex` gives -1 when the top lies
  // before the first question, and `Math.max` makes that turn 0.
  const active = Math.max(
    0,
    questions.findLastIndex((index) => index <= topIndex),
  );
  // A question that is empty once its attachment references are hidden is named by its attached
  // files, so that its row and the preview are not blank.
  const textOf = (turn: number) => {
    const { text } = messages[questions[turn]!]!;
    return visibleUserText(text) || joined(parseAttachRefs(text).map(({ fileName }) => fileName));
  };
  // Turns the position among the questions back into a message index, which is what the scroller
  // expects.
  const goTo = (turn: number) => scroller.scrollToMessage(questions[turn]!);
  // The id is the zero-based turn as a string, which `onPick` turns back with `Number`; the label
  // counts from one.
  const toItem = (turn: number) => ({ id: `${turn}`, label: `#${turn + 1} ${textOf(turn)}`, checked: turn === active });
  const pill = (
    <StudioButton variant="ghost" size="compact" title={t('agent_sidebar.turn_list_tip', '点击查看所有提问并快速跳转')}>
      {active + 1}/{questions.length} <ChevronDown />
    </StudioButton>
  );
  // The menu's items are built only while it is open, because each label parses the text of a
  // question and this bar redraws as the top question changes. The arrows are disabled at both
  // ends, which keeps `goTo` inside the array.
  return (
    <nav className="agent-subhead">
      <IconButton
        label={t('agent_sidebar.turn_previous', '跳转到上一个提问')}
        disabled={active === 0}
        onClick={() => goTo(active - 1)}
      >
        <ChevronUp />
      </IconButton>
      <DropdownMenu
        trigger={pill}
        align="center"
        minWidth={250}
        ariaLabel={t('agent_sidebar.turn_list', '跳转到提问')}
        contentClassName="agent-popup"
        onOpenChange={setListOpen}
        items={isListOpen ? [...questions.keys()].map(toItem) : []}
        onPick={(turn) => goTo(Number(turn))}
      />
      <IconButton
        label={t('agent_sidebar.turn_next', '跳转到下一个提问')}
        disabled={active === questions.length - 1}
        onClick={() => goTo(active + 1)}
      >
        <ChevronDown />
      </IconButton>
      <button type="button" className="agent-turn-preview" title={textOf(active)} onClick={() => goTo(active)}>
        {textOf(active)}
      </button>
    </nav>
  );
}
