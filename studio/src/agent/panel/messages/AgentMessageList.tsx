/*
 * Draws the conversation in its scrolling frame, or the search hits in place of the messages while
 * the search filters. The scroller owns the page, which tells from which message on bubbles are
 * mounted and visible; the list subscribes to it and reports back after each drawing. The session
 * supplies the messages, the running task and the warnings, and questions about undoing appear in
 * a dialog beside the list.
 */
import clsx from 'clsx';
import { ArrowDown, Plug, Sparkles, TriangleAlert, X } from 'lucide-react';
import { useLayoutEffect, useSyncExternalStore } from 'react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import type { AgentUiMessage } from '../../conversations/records.ts';
import type { AgentSessionControls } from '../../task/controls.ts';
import { useRevertQuestions } from '../useRevertQuestions.tsx';
import { AgentMessageBubble } from './AgentMessageBubble.tsx';
import { ChatScroller } from './ChatScroller.ts';
import { buildChatSnippet } from './chatText.ts';
import type { AgentChatSearch } from './useAgentChatSearch.ts';

interface AgentMessageListProps {
  session: AgentSessionControls;
  search: AgentChatSearch;
  scroller: ChatScroller;
  disabled: boolean;
}

export function AgentMessageList({ session, search, scroller, disabled }: AgentMessageListProps) {
  const { t } = useLanguage();
  const { messages, activeSessionId, running, runningTaskId } = session;
  // Taken off the scroller, so they must work when called as plain functions, as must subscribe
  // and getPage below.
  const { attach, scrolled, jumpToLatest } = scroller;
  // getPage must return the same object until the page changes, or useSyncExternalStore would keep
  // drawing. pageOf then derives the page for this session and its messages.
  const page = ChatScroller.pageOf(
    useSyncExternalStore(scroller.subscribe, scroller.getPage),
    activeSessionId,
    messages,
  );
  const isAway = useSignalStore(scroller.isAwayFromLatest);
  // Without a dependency list this runs after each drawing and before the paint, so the scroller
  // hears of the new content before it is seen.
  useLayoutEffect(() => scroller.drawn(page, messages, search.filterMode));

  const { onRevertTurn, onRevertStep, dialog } = useRevertQuestions(session);
  const toBubble = (message: AgentUiMessage, offset: number) => {
    // The place in the whole conversation, not in the slice: when page.mounted is 40, the bubble
    // at offset 3 gets 43. Its key, data-index and the undo callbacks rely on this number.
    const index = page.mounted + offset;
    // Only answers of the running task get a phase. Others get null, so a new phase doesn't change
    // their props.
    const isLive = running && message.role === 'assistant' && message.taskId === runningTaskId;
    return (
      <AgentMessageBubble
        key={`${activeSessionId}/${index}`}
        message={message}
        index={index}
        hidden={index < page.visible}
        running={running}
        livePhase={isLive ? session.runPhase : null}
        liveStartedAt={isLive ? session.runStartedAt : null}
        onRevertTurn={onRevertTurn}
        onRevertStep={onRevertStep}
        onRemoveQueued={session.removeQueued}
      />
    );
  };

  return (
    <div className="agent-list-frame">
      <div ref={attach} className="agent-list" tabIndex={-1} onScroll={scrolled}>
        {messages.length === 0 && <EmptyConversation disabled={disabled} />}
        {messages.length > 0 && search.filterMode && <SearchHits messages={messages} search={search} />}
        {!search.filterMode && messages.slice(page.mounted).map(toBubble)}
        {session.stallWarning && (
          <Banner
            text={session.stallWarning}
            closeLabel={t('agent_sidebar.close_hint', '关闭提示')}
            onClose={session.dismissStallWarning}
          />
        )}
        {session.error && (
          <Banner isError text={session.error} closeLabel={t('common.close', '关闭')} onClose={session.dismissError} />
        )}
      </div>
      {isAway && !search.filterMode && (
        <IconButton
          variant="secondary"
          className="agent-jump"
          label={t('agent_sidebar.jump_to_bottom', '回到最新')}
          onClick={jumpToLatest}
        >
          <ArrowDown />
        </IconButton>
      )}
      {dialog}
    </div>
  );
}

/**
 * The alert role lets screen readers announce the text when the banner appears.
 */
function Banner(props: { text: string; isError?: boolean; closeLabel: string; onClose: () => void }) {
  return (
    <div role="alert" className={clsx('agent-banner', props.isError && 'is-error')}>
      <TriangleAlert />
      <span>{props.text}</span>
      <IconButton label={props.closeLabel} onClick={props.onClose}>
        <X />
      </IconButton>
    </div>
  );
}

function EmptyConversation({ disabled }: { disabled: boolean }) {
  const { t } = useLanguage();
  // Without an open work there is no greeting or MCP card, only the request to open one.
  if (disabled)
    return <p className="agent-empty">{t('agent_sidebar.no_project', '请先打开一个作品，助手才能读写你的节点图。')}</p>;
  return (
    <div className="agent-empty">
      <Sparkles className="agent-empty-sign" />
      <p>{t('agent_sidebar.empty', '描述你想做的改动，例如「把第一章拆成三个场景」。')}</p>
      <button
        type="button"
        className="agent-card"
        title={t('agent_sidebar.mcp_ready_tip', '点击快速配置 Cursor / Claude Desktop MCP 接入')}
        onClick={() => dialogRegistry.open('builtin.dialog.mcpConfig')}
      >
        <span className="agent-line">
          <Plug /> {t('agent_sidebar.mcp_ready', '外部 Agent (MCP) 协同已就绪')}{' '}
          <span className="agent-tag">Cursor / Claude</span>
        </span>
        <small>
          {t('agent_sidebar.mcp_ready_desc', '支持外部模型直接调度本工程蓝图，或与内部智能体双向讨论 · 点击快捷配置')}
        </small>
      </button>
    </div>
  );
}

/**
 * Each entry of matches is an index into messages, so both must come from the same state of the
 * conversation. The cursor counts within matches: with matches 2 and 7 and the cursor at 1,
 * message 7 is marked as current and labelled #8.
 */
function SearchHits({ messages, search }: { messages: readonly AgentUiMessage[]; search: AgentChatSearch }) {
  const { t } = useLanguage();
  if (search.matches.length === 0)
    return <p className="agent-empty">{t('agent_sidebar.search_no_hits', '没有匹配的消息')}</p>;
  return search.matches.map((index, position) => {
    const { role, text } = messages[index]!;
    // If there is no snippet, the card is drawn without an excerpt, and a count of 0 leaves out
    // the number of occurrences.
    const { before, match, after, count = 0 } = buildChatSnippet(text, search.activeQuery) ?? {};
    return (
      <button
        key={index}
        type="button"
        className="agent-card"
        data-index={index}
        aria-current={position === search.matchCursor}
        title={t('agent_sidebar.search_locate', '点击定位到完整对话')}
        onClick={() => search.locateMessage(index)}
      >
        <small>
          {role === 'user'
            ? t('agent_sidebar.search_role_user', '用户')
            : t('agent_sidebar.search_role_assistant', '助手')}{' '}
          #{index + 1}
          {count > 1 && ` · ${t('agent_sidebar.search_occurrences', '{count} 处匹配', { count })}`}
        </small>
        <span>
          {before}
          <mark>{match}</mark>
          {after}
        </span>
      </button>
    );
  });
}
