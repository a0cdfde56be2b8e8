import { isPlainObject } from '#schema';
import { describeOpenWork } from '#studio/core-api/knownWork.ts';
import { followTaskSources, sourcesOfTask } from '#studio/core-api/code-files/checkpoints.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { agentTaskActiveStore } from '#studio/state/history/taskActivity.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { permissionProfileForMode } from '#studio/state/operations/studioApi.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { steeringImageError } from '../attachments/requestImages.ts';
import type { CompactFragments } from '../context/compaction.ts';
import { ContextManager, NOT_RUN } from '../context/history.ts';
import { contextWindowOf, cutText } from '../context/tokens.ts';
import { type AgentTaskStatus, type AgentUiMessage, closeOpenSteps } from '../conversations/records.ts';
import {
  type AgentRunPhase,
  type AgentRunState,
  agentSessionRuntime,
  revertsDone,
  runningTasks,
  type SessionTaskHandlers,
} from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { appendUserNote, loadHistory, persistLoopTranscript } from '../conversations/transcripts.ts';
import { newAgentId } from '../ids.ts';
import type { AgentLoopEvent, CompactionReport } from '../loop/events.ts';
import { InputQueue } from '../loop/InputQueue.ts';
import { type AgentTool, type AgentToolCall, toolMessage } from '../loop/messages.ts';
import {
  type AgentLoopInput,
  type AgentLoopResult,
  DEFAULT_LIMITS,
  runAgentLoop,
  unfinished,
} from '../loop/runAgentLoop.ts';
import { CHAT_TOOLS, generateAgentTools } from '../loop/studioTools.ts';
import { parseToolArgs } from '../loop/toolCalls.ts';
import { chooseAdapters } from '../models/adapters.ts';
import { isLocalLlmSource, localLlmConfigRead } from '../models/localConfig.ts';
import { estimateToolTokens } from '../models/request.ts';
import { settleAgentTask, UsageLedger } from '../models/settlement.ts';
import { openCheckpoints, persistStepCheckpoints } from '../revert/checkpoints.ts';
import { TaskTransaction } from '../revert/TaskTransaction.ts';
import { skillForMode } from '../skills/skills.ts';
import { applyAgentEvent } from '../steps/reducer.ts';
import { applySessionApprovals } from './approvals.ts';
import type { AgentSendOptions, AgentSessionOptions } from './controls.ts';
import { buildPrompt } from './prompt.ts';
import { createStallWatchdog } from './stallWatchdog.ts';
import { TaskChapter } from './TaskChapter.ts';

const INTERRUPT_NOTE =
  '[系统] 用户中断了本轮生成。已完成的改动保留在工程中；未完成部分不要假设已存在，请以最新环境摘要为准。';
const REJECTED = '用户拒绝执行该操作';

const PHASES: Partial<Record<AgentLoopEvent['type'], AgentRunPhase>> = {
  thinking: 'thinking',
  text: 'streaming',
  tool_call: 'tool-running',
  tool_confirm: 'tool-running',
  tool_result: 'thinking',
};

function finishFallbackText(status: AgentTaskStatus, error: string, hasToolCalls: boolean): string {
  if (status === 'interrupted') return translate('agent.task.stopped', '（任务已被中止）');
  if (status === 'success') {
    return hasToolCalls
      ? translate('agent.task.done', '已完成上述操作。')
      : translate('agent.task.no_answer', '（没有返回内容）');
  }
  if (error.includes('402')) {
    return translate('agent.task.no_credits', '积分余额不足，无法完成智能体调用，请充积分。');
  }
  const reason = error || translate('agent.task.outage', '网络或服务异常');
  return translate('agent.task.failed', '调用失败：{reason}', { reason });
}

/** One request, from sending to settlement. It outlives the panel, and stays with its conversation. */
export class AgentTask implements SessionTaskHandlers {
  readonly #id = newAgentId('task');
  readonly #startedAt = Date.now();
  readonly #work = openDocument.work;
  readonly #chapter = new TaskChapter(this.#work);
  readonly #conversations = agentSessionStore.ofOpenWork();
  readonly #sessionId: string;
  readonly #watchdog: ReturnType<typeof createStallWatchdog>;
  /** Aborted when the task ends, for whatever reason. */
  readonly #ended = new AbortController();
  readonly #queue = new InputQueue();
  readonly #ledger = new UsageLedger();
  readonly #compactions: CompactionReport[] = [];
  readonly #history = new ContextManager([]);
  readonly #text: string;
  readonly #options: AgentSessionOptions;
  readonly #transaction: TaskTransaction;
  #tools: AgentTool[] = [];
  #fragments: CompactFragments = {};
  #pending: AgentToolCall[] = [];
  #hasWritten = false;

  constructor(sessionId: string, text: string, options: AgentSessionOptions) {
    this.#sessionId = sessionId;
    this.#watchdog = createStallWatchdog(sessionId);
    this.#text = text;
    this.#options = options;
    const label = translate('agent.undo.task', '智能体任务: {text}', { text: cutText(text, 30) });
    this.#transaction = new TaskTransaction(this.#work, sessionId, this.#id, label);
  }

  /** Starts the task. Settles when the task has ended or waits for an approval. */
  start(allowed: ReadonlySet<string>, { sender, onAccepted }: AgentSendOptions): Promise<void> {
    const taskId = this.#id;
    runningTasks.set(this.#sessionId, this);
    this.#ended.signal.addEventListener('abort', followTaskSources(this.#noteSources));
    const begun = { running: true, phase: 'thinking', startedAt: this.#startedAt, taskId } as const;
    this.#setRunState({ ...begun, error: null, stallWarning: null, needsReview: false });
    this.#conversations.updateSessionMessages(this.#sessionId, (messages) => [
      ...messages,
      { role: 'user', text: this.#text, sender },
      { role: 'assistant', text: '', taskId, startedAt: this.#startedAt },
    ]);
    return this.#advance(async () => {
      onAccepted?.(taskId);
      const content = await this.#prepare(allowed);
      return this.#runSegment({ prompt: { role: 'user', content, fromAuthor: true } });
    });
  }

  async decide(decision: 'approve' | 'reject', allowed: ReadonlySet<string>): Promise<void> {
    const calls = this.#pending.splice(0);
    if (calls.length === 0) return;
    this.#tools = applySessionApprovals(this.#tools, allowed);
    this.#setRunState({ pending: [], phase: decision === 'approve' ? 'tool-running' : 'thinking' });
    if (decision === 'reject') {
      this.#history.recordItems(...calls.map(({ id }) => toolMessage(id, { error: REJECTED, rejected: true })));
      const told = translate('agent.steps.rejected', REJECTED);
      this.#patch((message) => ({ ...message, toolCalls: closeOpenSteps(message.toolCalls ?? [], told) }));
    }
    await this.#advance(() => this.#runSegment({ approvedToolCalls: decision === 'approve' ? calls : [] }));
  }

  enqueueSteering(text: string): string | null {
    const error = steeringImageError(text, this.#options.modelKey, isLocalLlmSource());
    if (error) this.#setRunState({ error });
    return error ? null : this.#queue.enqueue(text);
  }

  removeQueued(queueId: string): boolean {
    return this.#queue.remove(queueId);
  }

  stop({ forget = false } = {}): void {
    void this.#finish('interrupted', '', forget);
  }

  /** Collects the tools and the history, and gives the prompt. */
  async #prepare(allowed: ReadonlySet<string>): Promise<string> {
    const { agentMode, approvalsReviewer } = this.#options;
    const isChat = agentMode === 'chat';
    // Waits for a running revert, which would also take back what the task writes before the revert ends.
    await revertsDone();
    this.#transaction.begin();
    const shown = await this.#conversations.readSessionMessages(this.#sessionId);
    const earlier = shown.slice(0, shown.findLastIndex(({ taskId }) => taskId === this.#id) - 1);
    const context = this.#contextFor('', this.#ended.signal);
    const { approval } = permissionProfileForMode('agent', approvalsReviewer);
    const [prompt, tools, history] = await Promise.all([
      buildPrompt(this.#text, context, isChat),
      generateAgentTools(
        ({ toolCallId, signal }) => this.#contextFor(toolCallId, signal),
        isChat ? CHAT_TOOLS : { approval, knownWork: describeOpenWork(context) },
      ),
      loadHistory(this.#conversations.root, this.#sessionId, earlier),
      localLlmConfigRead,
    ]);
    this.#tools = applySessionApprovals(tools, allowed);
    this.#fragments = prompt.fragments;
    this.#history.toolTokens = estimateToolTokens(tools);
    this.#history.replaceAll([{ role: 'system', content: skillForMode(agentMode).systemPrompt }, ...history]);
    return prompt.content;
  }

  /** Creates the context for one call. Its writes fail once the call has timed out or the task has ended. */
  #contextFor(toolCallId: string, signal: AbortSignal): StudioExecutionContext {
    const work = this.#work;
    const inTransaction: typeof work = {
      projectRoot: work.projectRoot,
      get current() {
        return work.current;
      },
      edit: (change, meta) => {
        signal.throwIfAborted();
        this.#ended.signal.throwIfAborted();
        const wrote = this.#transaction.write(toolCallId, change, meta);
        if (wrote) this.#noteWrite(toolCallId);
        return wrote;
      },
      upToDate: work.upToDate,
    };
    const caller = { source: 'agent', id: this.#sessionId, taskId: this.#id } as const;
    return createStudioExecutionContext(inTransaction, {
      caller,
      signal,
      agentModelKey: this.#options.modelKey,
      getActiveChapterIndex: () => this.#chapter.index,
    });
  }

  #noteWrite(toolCallId: string): void {
    // Saves the checkpoint at the task's first write, so that the task can be reverted even after a crash.
    if (!this.#hasWritten) void persistStepCheckpoints(this.#conversations.root, this.#id);
    this.#hasWritten = true;
    this.#patch((message) => ({
      ...message,
      hasModifications: true,
      preModificationSnapshot: this.#conversations.root ? undefined : this.#transaction.checkpoints.anchor,
      toolCalls: message.toolCalls?.map((step) =>
        step.toolCallId === toolCallId && !step.hasCheckpoint
          ? { ...step, hasCheckpoint: true, changedAt: Date.now() }
          : step,
      ),
    }));
  }

  async #runSegment(from: Pick<AgentLoopInput, 'prompt' | 'approvedToolCalls'>): Promise<AgentLoopResult> {
    const { agentMode, contextSize } = this.#options;
    const adapters = chooseAdapters({
      ...this.#options,
      taskId: this.#id,
      imageHost: { projectRoot: this.#work.projectRoot ?? '' },
      onStepUsage: (report) => {
        this.#ledger.add(report);
        this.#patch((message) => ({ ...message, ...this.#ledger.total() }));
      },
    });
    const sink = { write: (event: AgentLoopEvent) => this.#show(event), signal: this.#ended.signal };
    agentTaskActiveStore.set((count) => count + 1);
    try {
      return await runAgentLoop(
        { ...adapters, tools: this.#tools, sink },
        {
          ...from,
          sessionId: this.#sessionId,
          taskId: this.#id,
          skill: skillForMode(agentMode),
          limits: { ...DEFAULT_LIMITS, contextWindowTokens: contextWindowOf(contextSize) },
          history: this.#history,
          compactFragments: this.#fragments,
          inputQueue: this.#queue,
        },
      );
    } finally {
      agentTaskActiveStore.set((count) => count - 1);
    }
  }

  #show(event: AgentLoopEvent): void {
    if (this.#ended.signal.aborted) return;
    this.#watchdog.bumpActivity();
    const phase = PHASES[event.type];
    if (phase) this.#setRunState({ phase });
    if (event.type === 'context_compacted') this.#compactions.push(event);
    if (event.type === 'steering_injected') this.#takeFromQueue(event.id, 'injected');
    this.#patch((message) => applyAgentEvent(message, event));
    if (event.type !== 'tool_result') return;
    const { chapterIndex } = isPlainObject(event.result) ? event.result : {};
    if (event.toolName.startsWith('view_') && typeof chapterIndex === 'number') this.#chapter.moveTo(chapterIndex);
  }

  /** Adds the sources' checkpoint to the message, and saves the message at once in case of a crash. */
  readonly #noteSources = (): void => {
    const sources = sourcesOfTask(this.#id);
    if (!sources) return;
    this.#patch((message) => ({ ...message, ...sources }));
    void this.#conversations.flush();
  };

  #takeFromQueue(queueId: string, queueState?: 'injected'): void {
    this.#conversations.updateSessionMessages(this.#sessionId, (messages) =>
      messages.map((message) => (message.queueId === queueId ? { ...message, queueState } : message)),
    );
  }

  /** Runs a segment of the loop, then suspends or finishes the task. */
  async #advance(run: () => Promise<AgentLoopResult>): Promise<void> {
    let result = await run().catch((error: unknown): AgentLoopResult => ({
      terminationKind: 'abort',
      finalText: errorText(error),
    }));
    if (this.#ended.signal.aborted) return;
    if (this.#endsInSilence(result)) result = { terminationKind: 'forceFinalize', finalText: unfinished() };
    const { terminationKind, finalText, pendingToolCalls = [] } = result;
    if (terminationKind === 'suspend') return this.#suspend(pendingToolCalls);
    if (terminationKind === 'final') return this.#finish('success');
    if (terminationKind === 'forceFinalize') {
      this.#patch((message) =>
        message.text === finalText
          ? message
          : { ...message, text: [message.text, finalText].filter(Boolean).join('\n\n') },
      );
    }
    return this.#finish('error', finalText);
  }

  /** Whether one of the model's last calls has failed and the model says nothing about it. */
  #endsInSilence({ terminationKind, finalText }: AgentLoopResult): boolean {
    const steps = this.#conversations.getSessionMessages(this.#sessionId).findLast(this.#isOwnMessage)?.toolCalls;
    const last = this.#history.messages.findLast(({ toolCalls }) => toolCalls)?.toolCalls?.map(({ id }) => id);
    const hasFailed =
      steps?.some(({ status, toolCallId }) => status === 'error' && last?.includes(toolCallId)) === true;
    return terminationKind === 'final' && !finalText.trim() && hasFailed;
  }

  async #suspend(calls: AgentToolCall[]): Promise<void> {
    this.#pending = calls;
    const pending = calls.map((toolCall) => {
      const { name: toolName, arguments: text } = toolCall.function;
      return { toolCall, toolName, args: parseToolArgs(text) ?? {} };
    });
    this.#setRunState({ pending, phase: 'awaiting-approval' });
    await this.#save(this.#history.messages);
  }

  /** Saves the history and the checkpoints. Both writes are queued at once, so later reads wait for them. */
  async #save(messages: ContextManager['messages']): Promise<void> {
    const { root } = this.#conversations;
    await Promise.all([persistLoopTranscript(root, this.#sessionId, messages), persistStepCheckpoints(root, this.#id)]);
  }

  /** Ends the task. The next message can be sent at once; the final status comes later, with the charged cost. */
  async #finish(status: AgentTaskStatus, error = '', forget = false): Promise<void> {
    if (this.#ended.signal.aborted) return;
    this.#ended.abort();
    this.#watchdog.dispose();
    runningTasks.delete(this.#sessionId);
    // Queued messages become ordinary ones, which the next task reads.
    for (const { id, content } of this.#queue.drain()) {
      if (this.#history.messages.length > 0) this.#history.recordItems({ role: 'user', content });
      this.#takeFromQueue(id);
    }
    const { messages } = this.#history;
    const saved = forget || this.#save(status === 'interrupted' ? appendUserNote(messages, INTERRUPT_NOTE) : messages);
    openCheckpoints.delete(this.#id);
    const answer = this.#conversations.getSessionMessages(this.#sessionId).findLast(this.#isOwnMessage);
    // The error is shown below the answer. If there is no answer, it becomes the answer's text instead.
    if (error && answer?.text.trim() && !answer.text.endsWith(error)) this.#setRunState({ error });
    const leftOpen =
      status === 'interrupted'
        ? translate('agent.steps.stopped', '任务已被中止')
        : translate('agent.steps.not_run', NOT_RUN);
    this.#patch((message) => ({
      ...message,
      text: message.text.trim() ? message.text : finishFallbackText(status, error, Boolean(message.toolCalls?.length)),
      toolCalls: message.toolCalls && closeOpenSteps(message.toolCalls, leftOpen),
      isThinking: false,
    }));
    const needsReview = this.#conversations.getActiveSessionId() !== this.#sessionId;
    this.#setRunState({ running: false, phase: 'idle', startedAt: null, pending: [], stallWarning: null, needsReview });
    const [charged] = await Promise.all([this.#settle(status, error), saved]);
    this.#patch((message) => ({ ...message, costCredits: charged ?? message.costCredits, status }));
  }

  async #settle(status: AgentTaskStatus, error: string): Promise<number | undefined> {
    const messages = this.#conversations.getSessionMessages(this.#sessionId);
    try {
      return await settleAgentTask({
        taskId: this.#id,
        sessionId: this.#sessionId,
        modelKey: this.#options.modelKey,
        ledger: this.#ledger,
        steps: messages.findLast(this.#isOwnMessage)?.toolCalls ?? [],
        durationMs: Date.now() - this.#startedAt,
        status,
        compactions: this.#compactions,
        errorMessage: error || undefined,
      });
    } catch (failure) {
      this.#setRunState({ error: errorText(failure) });
      return undefined;
    }
  }

  readonly #isOwnMessage = ({ role, taskId }: AgentUiMessage) => role === 'assistant' && taskId === this.#id;

  /** Changes the task's message, which may not be the last one. Does nothing once the message is deleted. */
  #patch(change: (message: AgentUiMessage) => AgentUiMessage): void {
    this.#conversations.updateSessionMessages(this.#sessionId, (messages) => {
      const index = messages.findLastIndex(this.#isOwnMessage);
      const changed = index < 0 ? undefined : change(messages[index]!);
      return changed && changed !== messages[index] ? messages.with(index, changed) : messages;
    });
  }

  #setRunState(changes: Partial<AgentRunState>): void {
    agentSessionRuntime.update(this.#sessionId, changes);
  }
}
