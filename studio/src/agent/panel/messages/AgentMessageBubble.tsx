/*
 * Draws one message of the chat, as a question or as an answer. While an answer streams, its text
 * is shown plain in blocks; afterwards the same text is drawn as Markdown, whose HTML is cached by
 * text. Thoughts and tool steps come before the text, the status or cost and the bar for undoing
 * the turn after it. Undoing and withdrawing are left to the parent through callbacks.
 */
import clsx from 'clsx';
import { Bot, ChevronDown, Undo2, X } from 'lucide-react';
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { renderChatMarkdown } from '#studio/components/markdown/markdown.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getLruEntry, setLruEntry } from '#studio/platform/lru.ts';
import { parseAttachRefs } from '../../attachments/mentions.ts';
import { visibleUserText } from '../../attachments/visibleText.ts';
import type { AgentUiMessage } from '../../conversations/records.ts';
import type { AgentRunPhase } from '../../conversations/runState.ts';
import { hasRevertData } from '../../revert/marks.ts';
import { AgentAttachPreview } from '../composer/AgentAttachPreview.tsx';
import { AgentToolStepsBlock } from './AgentToolStepsBlock.tsx';
import { AgentTurnStatusBar, TurnCredits } from './AgentTurnStatusBar.tsx';

const CACHED_ANSWERS = 256;
/**
 * How near the end, in pixels, the thoughts must be scrolled to keep following new text. With a
 * height of 1,000, 300 shown and 670 scrolled, 30 remain, so they follow.
 */
const STICK_PX = 40;

interface BubbleProps {
  message: AgentUiMessage;
  index: number;
  /**
   * A hidden bubble stays mounted and only gets an extra class.
   */
  hidden: boolean;
  /** A task of this conversation runs. */
  running: boolean;
  /** The phase of the running task, for its answer; null for all other messages. */
  livePhase: AgentRunPhase | null;
  liveStartedAt: number | null;
  onRevertTurn: (index: number) => void;
  onRevertStep: (index: number, toolCallId: string) => void;
  onRemoveQueued: (queueId: string) => void;
}

/**
 * memo compares props by identity: a changed message must be a new object, not one altered in
 * place, and callbacks that are new at each drawing would make unchanged bubbles draw again.
 */
export const AgentMessageBubble = memo(function AgentMessageBubble(props: BubbleProps) {
  const { message, index, hidden, livePhase } = props;
  return (
    <article
      data-index={index}
      className={clsx('agent-msg', `is-${message.role}`, livePhase && 'is-streaming', hidden && 'agent-msg-preparing')}
    >
      {message.role === 'user' ? <Question {...props} /> : <Answer {...props} />}
    </article>
  );
});

/**
 * Only a message that is still queued and has a queueId can be withdrawn. The text is used twice:
 * its attachment references become previews, and visibleUserText gives the words to show.
 */
function Question({ message: { text, sender, queueState, queueId }, onRemoveQueued }: BubbleProps) {
  const { t } = useLanguage();
  return (
    <>
      {sender?.type === 'external_agent' && (
        <span className="agent-tag is-accent">
          <Bot /> {t('agent.message.external', '外部 Agent: {name}', { name: sender.name || 'MCP Client' })}
        </span>
      )}
      <AgentAttachPreview refs={parseAttachRefs(text)} />
      {queueState && (
        <span className="agent-line">
          <span className={clsx('agent-tag', queueState === 'queued' && 'is-warn')}>
            {t(`agent.message.${queueState}`)}
          </span>
          {queueState === 'queued' && queueId && (
            <IconButton
              label={t('agent.message.withdraw', '撤回排队消息')}
              onClick={onFirstClick(() => onRemoveQueued(queueId))}
            >
              <X />
            </IconButton>
          )}
        </span>
      )}
      <p className="agent-plain">{visibleUserText(text)}</p>
    </>
  );
}

function Answer({ message, index, running, livePhase, liveStartedAt, onRevertTurn, onRevertStep }: BubbleProps) {
  const { text, thinking = '', isThinking = false, toolCalls, costCredits, contextCompactWarning } = message;
  const { t } = useLanguage();
  // Streamed text stays plain because the HTML cache is keyed by the whole text, so each chunk
  // would need a new rendering.
  const streaming = livePhase !== null;
  // A step that waits for confirmation counts as work too, so the "…" placeholder doesn't appear
  // beside it.
  const isWorking = Boolean(toolCalls?.some(({ status }) => status === 'running' || status === 'confirm'));
  // Left out when a compact step is among the tool calls, so the compaction isn't reported twice.
  const hasCompactNote =
    (message.contextCompacted || contextCompactWarning) && !toolCalls?.some(({ kind }) => kind === 'compact');
  return (
    <>
      {(thinking || (streaming && isThinking)) && (
        <ThinkingBlock text={thinking} active={streaming && (isThinking || !text)} />
      )}
      {toolCalls && toolCalls.length > 0 && (
        <AgentToolStepsBlock
          steps={toolCalls}
          running={streaming && isWorking}
          canRevert={!running}
          isTurnReverted={Boolean(message.isReverted)}
          index={index}
          onRevertStep={onRevertStep}
        />
      )}
      {text &&
        (streaming ? (
          <p className="agent-plain">
            <GrowingText text={text} />
          </p>
        ) : (
          <AgentMarkdown text={text} />
        ))}
      {streaming && !text && !thinking && !isThinking && !isWorking && <p className="agent-plain text-muted">…</p>}
      {livePhase ? (
        <AgentTurnStatusBar phase={livePhase} startedAt={liveStartedAt} credits={costCredits} />
      ) : (
        <TurnCredits credits={costCredits} />
      )}
      {hasCompactNote && (
        <small>{contextCompactWarning || t('agent.message.compacted', '上下文已压缩，较早历史改为摘要保留')}</small>
      )}
      {hasRevertData(message) && !streaming && (
        <RevertBar message={message} disabled={running} onRevert={() => onRevertTurn(index)} />
      )}
    </>
  );
}

/** Splits a growing text into blocks of whole lines, so that the browser lays out only the last block again. */
const GrowingText = ({ text }: { text: string }) =>
  text.match(/[^]{2000}[^\n]*\n?|[^]+/g)?.map((block, index) => (
    <span key={index} className="block">
      {block}
    </span>
  ));

const htmlCache = new Map<string, string>();

function getMarkdownHtml(text: string): string {
  // An empty result also counts as cached, since ?? passes over only null and undefined.
  const html = getLruEntry(htmlCache, text) ?? renderChatMarkdown(text);
  setLruEntry(htmlCache, text, html, CACHED_ANSWERS);
  return html;
}

/**
 * Skips the cache lookup when the bubble draws again with the same text, as when a task starts or
 * ends.
 */
const AgentMarkdown = memo(function AgentMarkdown({ text }: { text: string }) {
  return <div className="md-viewer" dangerouslySetInnerHTML={{ __html: getMarkdownHtml(text) }} />;
});

/** Shows the model's thoughts. Opens when the model begins to think and closes at the end; the author can toggle it. */
function ThinkingBlock({ text, active }: { text: string; active: boolean }) {
  const { t } = useLanguage();
  // Keeps the active value for which open was last set, so that a change can be noticed.
  const [state, setState] = useState({ active, open: active });
  // Set while drawing, so React starts over before the old state is shown; an effect would show it
  // first. The author's toggle holds until active changes: going from true to false closes the
  // block even if it was reopened.
  if (state.active !== active) setState({ active, open: active });
  const body = useRef<HTMLParagraphElement>(null);
  // A ref, since scrolling needs no new drawing. It starts true, so thoughts are followed until
  // the author scrolls up.
  const sticks = useRef(true);
  // Has no dependency list, so it runs after each drawing and follows new chunks before the
  // browser paints.
  useLayoutEffect(() => {
    if (active && sticks.current) body.current?.scrollTo(0, body.current.scrollHeight);
  });
  return (
    <div className={clsx('agent-thinking', active && 'is-active')}>
      <button
        type="button"
        className="agent-fold"
        aria-expanded={state.open}
        onClick={() => setState({ active, open: !state.open })}
      >
        <i className="agent-dot" />
        {active ? t('agent.message.thinking', '正在深度思考中…') : t('agent.message.thought', '已完成深度思考')}
        <ChevronDown className="agent-chevron" />
      </button>
      {state.open && text && (
        <p
          ref={body}
          onScroll={({ currentTarget: box }) =>
            (sticks.current = box.scrollHeight - box.scrollTop - box.clientHeight <= STICK_PX)
          }
        >
          <GrowingText text={text} />
        </p>
      )}
    </div>
  );
}

function RevertBar({
  message,
  disabled,
  onRevert,
}: {
  message: AgentUiMessage;
  disabled: boolean;
  onRevert: () => void;
}) {
  const { t } = useLanguage();
  // For a reverted turn the checkpoint has three cases: null says that only the story was undone
  // and code files stayed, a value that code was undone too, and undefined gives the plain
  // message.
  const { status, codeCheckpoint } = message;
  if (message.isReverted) {
    return (
      <small className="agent-line">
        <Undo2 />
        <span className="flex-1">
          {codeCheckpoint === null
            ? t(
                'agent.revert.story_done',
                '已撤销本轮的蓝图修改；代码文件保持原样（还原代码需要安装 Git），被覆盖或删除的原文在 .HV/originals',
              )
            : codeCheckpoint
              ? t('agent.revert.code_done', '已撤销本轮修改；被替换或删除的扩展源码保留在作品文件夹的 .HV/originals 中')
              : t('agent.revert.done', '已撤销本轮修改')}
        </span>
      </small>
    );
  }
  // A turn that broke off shows a text for its status in place of the kind of change. Otherwise a
  // checkpoint leads to agent.revert.with_code, and none to agent.revert.story.
  const isUnfinished = status === 'interrupted' || status === 'error';
  const applied = codeCheckpoint ? 'with_code' : 'story';
  return (
    <div className={clsx('agent-revert', isUnfinished && 'is-error')}>
      <span>{t(`agent.revert.${isUnfinished ? status : applied}`)}</span>
      <StudioButton
        variant="ghost"
        size="compact"
        title={t('agent.revert.turn_tip', '回滚到本轮开始前的蓝图/代码轨，并作废之后依赖该快照的轮次')}
        disabled={disabled}
        onClick={onRevert}
      >
        <Undo2 /> {t('agent.revert.turn', '撤销此轮修改')}
      </StudioButton>
    </div>
  );
}
