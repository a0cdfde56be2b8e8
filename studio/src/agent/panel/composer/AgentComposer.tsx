/*
 * Takes the author's input, estimates what sending it would use, and decides whether it may be
 * sent. The text lives in the `composerDraft` signal rather than in component state; attachments
 * and mentions are parsed from it on each render, so removing a chip means editing the text. From
 * the draft come the token counts, from these the credit estimate, and from that the reason for a
 * block, which steers the banner, placeholder, button label and `send`. The caret travels through
 * a second signal, `wantedCaret`, which is cleared once the field has the focus.
 */
import { ArrowUp, AtSign, LoaderCircle, Paperclip, Square, TriangleAlert } from 'lucide-react';
import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useRef } from 'react';
import { formatBalance } from '#studio/auth/amounts.ts';
import { useAuth } from '#studio/auth/session/context.ts';
import { isComposing } from '#studio/components/keyboard.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { useUiExecutionContext } from '#studio/state/operations/workContext.ts';
import { AGENT_ATTACH_ACCEPT } from '../../attachments/importAttachments.ts';
import { agentImageRefs, parseAttachRefs } from '../../attachments/mentions.ts';
import { stripMentionFromInput } from '../../attachments/visibleText.ts';
import { estimateTokens } from '../../context/tokens.ts';
import { computeContextUsage, formatTokensK } from '../../context/usage.ts';
import { imageCapabilityCopy, imageInputOf } from '../../models/imageInput.ts';
import { AgentModelPicker } from '../model-picker/AgentModelPicker.tsx';
import { useModels } from '../model-picker/useModels.ts';
import type { SettingsProps } from '../settings.ts';
import { AgentAttachPreview } from './AgentAttachPreview.tsx';
import { AgentComposerModeMenu, runChoiceOf } from './AgentComposerModeMenu.tsx';
import { ContextGauge, useHistoryUsage, useToolTokens } from './ContextGauge.tsx';
import { composerDraft, wantedCaret } from './draft.ts';
import { useMentionOffers, useResolvedMentions } from './mentions.tsx';
import { estimateRequiredCredits, getAgentSendBlockReason } from './sendState.ts';
import { useAgentComposerAttach } from './useAgentComposerAttach.ts';

interface AgentComposerProps extends SettingsProps {
  sessionId: string;
  messageCount: number;
  totalCostCredits: number;
  queuedCount: number;
  running: boolean;
  compacting: boolean;
  disabled: boolean;
  onSend: () => void;
  onStop: () => void;
  onCompactSession: () => Promise<void>;
}

/** The input card. Typing draws only this component, and the chunks of a streaming answer don't draw it. */
export const AgentComposer = memo(function AgentComposer(props: AgentComposerProps) {
  const { settings, onChangeSettings, running, compacting, disabled, queuedCount } = props;
  const { t } = useLanguage();
  const { user, openLoginModal, openCreditsModal } = useAuth();
  const projectRoot = useProjectRoot();
  const context = useUiExecutionContext();
  const draft = useSignalStore(composerDraft);
  const field = useFieldWithCaret();
  const offers = useMentionOffers(draft, context);
  const mentions = useResolvedMentions(draft, context);
  // While the input is disabled, the attachment hook gets no project, just as if none were open.
  const files = useAgentComposerAttach(disabled ? null : projectRoot);
  const models = useModels(props);
  // The last argument is a key such as "12 true false". It changes with the message count and when
  // a run or a compaction starts or ends, which are the moments when the history's size can
  // differ.
  const history = useHistoryUsage(
    projectRoot,
    props.sessionId,
    settings.agentMode,
    `${props.messageCount} ${running} ${compacting}`,
  );

  const attachments = parseAttachRefs(draft);
  // An attachment already has a chip with a preview, so its mention is left out here and not shown
  // twice.
  const pills = mentions.filter(({ match }) => !attachments.some(({ mention }) => mention === match));
  // Sums all mentions, including those of attachments that `pills` leaves out.
  const mentionTokens = mentions.reduce((sum, { estimatedTokens }) => sum + estimatedTokens, 0);
  // The second argument is false for an untouched conversation, with no draft and no messages.
  const toolDefinitionTokens = useToolTokens(settings.agentMode, draft !== '' || props.messageCount > 0);
  const draftTokens = estimateTokens(draft) + mentionTokens;
  // Joins the history, the draft with its mentions and the tool definitions. The credit estimate
  // is built on this whole sum, so a long history can block even a short draft.
  const usage = computeContextUsage(history, settings.contextSize, draftTokens, toolDefinitionTokens);
  const estimate = estimateRequiredCredits(usage.usedTokens, models.model?.pricing);
  const block = getAgentSendBlockReason({ ...models, user, estimate });
  const imageInput = imageInputOf(models.model);
  const hasPictures = agentImageRefs(draft).length > 0;
  // Holds the text to show, or a falsy value when nothing is wrong. Any capability other than
  // 'supported' blocks a draft with pictures.
  const imageBlock = hasPictures && imageInput !== 'supported' && imageCapabilityCopy(imageInput).tooltip;
  const isBlank = !draft.trim();
  // A 'login' block leaves the button enabled, because pressing it opens the login dialog; the
  // other blocks disable it. A running task doesn't matter here, as input sent meanwhile is
  // queued.
  const canSend = !isBlank && !disabled && !compacting && !imageBlock && (!block || block === 'login');
  const balance = formatBalance(user?.credits ?? 0);
  const localNotReady = t('agent.composer.local_not_ready', '请先填写本地模型 ID 并保存密钥');
  const topUp = () => openCreditsModal({ estimatedRequiredCredits: estimate });

  // Serves both the button and the Enter key. With a 'credits' block the button is disabled, but
  // Enter still gets here and opens the top-up dialog, so the blocks are tested before `canSend`.
  // With 'local-config' `canSend` is false and nothing happens.
  function send() {
    if (block === 'login') {
      openLoginModal(t('agent.composer.login', '使用线上模型需要登录账号，或切换到本地模型'));
    } else if (block === 'credits') topUp();
    else if (canSend) props.onSend();
  }

  function onKeyDown(event: KeyboardEvent) {
    // During input with an IME, Enter and Escape belong to the composition; without this return,
    // Enter would send a half-written text.
    if (isComposing(event)) return;
    // The list of mention offers gets each key first, so Enter or Escape can serve the list before
    // it sends the draft or stops the run.
    if (!offers.takeKey(event, send)) {
      if (event.key === 'Escape' && running) props.onStop();
      else if (event.key === 'Enter' && !event.shiftKey) send();
      else return;
    }
    // Reached only by keys that were used. It keeps Enter from also adding a line break and hides
    // the key from handlers further up; Shift+Enter has returned before and breaks the line as
    // usual.
    event.preventDefault();
    event.stopPropagation();
  }

  // The block is tested before `disabled`, so a missing key or too few credits is named even when
  // no work is open.
  function placeholder(): string {
    if (block === 'local-config') return t('agent.composer.local_setup', '请先在模型菜单配置本地模型 ID 和密钥...');
    if (block === 'credits') {
      return t(
        'agent.composer.no_credits_hint',
        '积分不足（本次任务预估需约 {estimate} 积分），仍可编辑，充值或精简内容后发送...',
        { estimate },
      );
    }
    if (disabled) return t('agent.composer.no_project', '请先打开一个作品...');
    return t(`agent.mode.${runChoiceOf(settings)}.placeholder`);
  }

  // Follows the same order as `send`: what a press would do, or what prevents it, comes before the
  // notes on queueing and on the local model.
  function sendLabel(): string {
    if (block === 'login') return t('agent.composer.send_login', '发送并登录账号');
    if (block === 'local-config') return localNotReady;
    if (block === 'credits') {
      return t('agent.composer.send_no_credits', '积分不足（本次预估需约 {estimate} 积分，当前可用 {balance} 积分）', {
        estimate,
        balance,
      });
    }
    if (running) return t('agent.composer.send_queue', '排队发送：将在下一步骤前注入 (Enter)');
    return models.usingLocal
      ? t('agent.composer.send_local', '发送指令 (Enter) · 走本地模型，不扣积分')
      : t('agent.composer.send', '发送指令 (Enter)');
  }

  function creditsWarning(): string {
    // No user counts as a balance of 0. Someone with nothing left gets a short text, and the
    // estimate is explained only to those who have some credits.
    if ((user?.credits ?? 0) <= 0) {
      return t('agent.composer.credits_gone', '您的积分余额已用尽（当前 0 积分），请充积分');
    }
    // This string hides the outer `mentions` array within this function. It stays empty when no
    // mention adds tokens, so the sentence reads well without it.
    const mentions =
      mentionTokens > 0
        ? t('agent.composer.credits_mentions', '，含 @ 引入的约 {tokens} Tokens 内容', { tokens: mentionTokens })
        : '';
    return t(
      'agent.composer.credits_short',
      '本次任务预计消耗约 {estimate} 积分（上下文约 {tokens} Tokens{mentions}），您当前可用积分（{balance} 积分）不足，无法发送',
      { estimate, tokens: usage.usedTokens, mentions, balance },
    );
  }

  return (
    <div className="agent-composer">
      {offers.list}
      {(block === 'local-config' || block === 'credits') && (
        <div className="agent-banner">
          <TriangleAlert />
          <span>{block === 'credits' ? creditsWarning() : localNotReady}</span>
          {block === 'credits' && (
            <StudioButton size="compact" onClick={topUp}>
              {t('agent.composer.top_up', '充积分')}
            </StudioButton>
          )}
        </div>
      )}
      <div className="agent-composer-card" {...files.dropTarget}>
        <AgentAttachPreview
          refs={attachments}
          onRemove={(mention) => composerDraft.set(stripMentionFromInput(draft, mention))}
        />
        {files.isDragOver && (
          <div className="agent-drop-hint">{t('agent.composer.drop', '放到此处，导入作品并引用')}</div>
        )}
        {pills.length > 0 && (
          <ul className="agent-chips">
            {pills.map(({ match, label, estimatedTokens }) => (
              <li
                key={match}
                className="agent-tag is-accent"
                title={t(
                  'agent.composer.mention_tip',
                  '已引入待阅读资产：{label} (预估将注入约 {tokens} Tokens 由 AI 阅读)',
                  { label, tokens: estimatedTokens },
                )}
              >
                <AtSign />
                <span className="truncate">
                  {label} (+{formatTokensK(estimatedTokens)}T)
                </span>
              </li>
            ))}
          </ul>
        )}
        <textarea
          ref={field}
          rows={2}
          value={draft}
          disabled={disabled}
          spellCheck={false}
          placeholder={placeholder()}
          onChange={({ target }) => {
            composerDraft.set(target.value);
            // Text and caret come from the event, since `draft` still holds the text of the last
            // render. `void` marks that the result is not awaited.
            void offers.detect(target.value, target.selectionStart);
          }}
          onKeyDown={onKeyDown}
          onPaste={files.onPaste}
          onBlur={offers.close}
        />
        {imageBlock && (
          <small role="alert" className="is-error px-1">
            {imageBlock}
          </small>
        )}
        <div className="agent-toolbar">
          <AttachButton
            hasProject={Boolean(projectRoot) && !disabled}
            attaching={files.attaching}
            onFiles={files.attach}
          />
          <AgentModelPicker
            models={models}
            settings={settings}
            onChangeSettings={onChangeSettings}
            disabled={disabled}
          />
          <AgentComposerModeMenu
            settings={settings}
            onChangeSettings={onChangeSettings}
            disabled={disabled || block === 'login'}
          />
          <ContextGauge
            usage={usage}
            agentMode={settings.agentMode}
            totalCostCredits={props.totalCostCredits}
            compacting={compacting}
            canCompact={!running && !compacting}
            onCompact={props.onCompactSession}
          />
          {running && isBlank ? (
            <IconButton
              variant="primary"
              className="agent-send"
              label={t('agent.composer.stop', '停止生成 (Esc)')}
              onClick={props.onStop}
            >
              <Square className="scale-75 fill-current" />
            </IconButton>
          ) : (
            <IconButton variant="primary" className="agent-send" label={sendLabel()} disabled={!canSend} onClick={send}>
              <ArrowUp />
            </IconButton>
          )}
        </div>
      </div>
      <footer>
        {running && (
          <small>
            {t('agent.composer.keys', 'Enter 发送/排队 · Esc 停止')}
            {queuedCount > 0 && ` · ${t('agent.composer.queued', '已排队 {count} 条', { count: queuedCount })}`}
          </small>
        )}
        {compacting && <small>{t('agent.composer.compacting', '正在压缩上下文')}</small>}
        {files.attachError && (
          <small role="alert" className="is-error">
            {files.attachError}
          </small>
        )}
        {models.usingLocal && <small>{t('agent.composer.local_note', '本地模型直连 · 不走线上网关 · 不扣积分')}</small>}
      </footer>
    </div>
  );
});

/** Focuses the field and places the caret after a mention was added to the draft. */
function useFieldWithCaret() {
  const field = useRef<HTMLTextAreaElement>(null);
  // Null means that no caret position is wanted, and both effects then do nothing.
  const caret = useSignalStore(wantedCaret);
  // A layout effect runs once React has put the new draft into the field and before the browser
  // paints. The position thus refers to the new text, and the caret isn't seen to jump.
  useLayoutEffect(() => {
    if (caret === null) return;
    field.current?.focus();
    field.current?.setSelectionRange(caret, caret);
  }, [caret]);
  useEffect(() => {
    if (caret === null) return undefined;
    // Focuses the field once more: the menu that added the mention gives the focus back to its opener as it closes.
    const timer = setTimeout(() => {
      field.current?.focus();
      // Resets the wish, so that asking for the same position again counts as a change and runs
      // the effects.
      wantedCaret.set(null);
    }, 50);
    // If a new position is wanted within the 50 ms, the old timer must not run, as it would clear
    // the new wish.
    return () => clearTimeout(timer);
  }, [caret]);
  return field;
}

/**
 * Opens the browser's file picker through a hidden input, because the visible button can't choose
 * files itself. It is disabled during an import, so a second one can't be started from here.
 */
function AttachButton(props: { hasProject: boolean; attaching: boolean; onFiles: (files: File[]) => Promise<void> }) {
  const { t } = useLanguage();
  const { hasProject, attaching, onFiles } = props;
  const picker = useRef<HTMLInputElement>(null);
  const label = attaching
    ? t('agent.attach.importing', '正在导入到作品…')
    : t('agent.attach.add', '添加文件 / 图片 / 视频（也可拖入或粘贴）');
  return (
    <>
      <input
        ref={picker}
        type="file"
        hidden
        multiple
        accept={AGENT_ATTACH_ACCEPT}
        onChange={({ target }) => {
          // The files are copied into an array before the next line, which empties the input's own
          // list.
          void onFiles([...(target.files ?? [])]);
          // Without this, choosing the same file again would not change the input's value and no
          // event would follow.
          target.value = '';
        }}
      />
      <IconButton
        label={hasProject ? label : t('agent.attach.no_project', '请先打开作品后再添加文件')}
        disabled={!hasProject || attaching}
        onClick={() => picker.current?.click()}
      >
        {attaching ? <LoaderCircle className="animate-spin" /> : <Paperclip />}
      </IconButton>
    </>
  );
}
