/** One segment of a task: asks the model and runs its tools until it answers, is stopped, or a call needs approval. */
import { isPlainObject } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { compactFailedMessage, type CompactFragments, compactHistory, saysTooLong } from '../context/compaction.ts';
import { answerOpenCalls, type ContextManager } from '../context/history.ts';
import { compactTokenLimitForWindow, cutText, DEFAULT_CONTEXT_WINDOW_TOKENS } from '../context/tokens.ts';
import { randomLetters } from '../ids.ts';
import type { AgentSkill } from '../skills/skills.ts';
import { CircuitBreaker, type CircuitTrip, toolSignature } from './circuitBreaker.ts';
import type { AgentEventSink, TerminationKind } from './events.ts';
import type { InputQueue } from './InputQueue.ts';
import {
  type AgentChatMessage,
  type AgentTool,
  type AgentToolCall,
  type AgentToolResult,
  type LlmAdapter,
  type LlmChunk,
  toolMessage,
} from './messages.ts';
import { salvageToolCallsFromText } from './salvage.ts';
import {
  buildExecutionGroups,
  parseToolArgs,
  runTool,
  toolImageMessage,
  unreadableArgs,
  withReadableArgs,
} from './toolCalls.ts';

export const DEFAULT_LIMITS = {
  maxIterations: 80,
  sessionTimeoutMs: 480_000,
  maxCost: 1000,
  toolTimeoutMs: 300_000,
  contextWindowTokens: DEFAULT_CONTEXT_WINDOW_TOKENS,
};
export type AgentLoopLimits = typeof DEFAULT_LIMITS;

const TICK_MS = 1000;

export interface AgentLoopDeps {
  llm: LlmAdapter;
  /** The small model that writes the summaries, where there is one. */
  light?: LlmAdapter;
  tools: readonly AgentTool[];
  sink: AgentEventSink;
}

export interface AgentLoopInput {
  sessionId: string;
  taskId: string;
  skill: AgentSkill;
  limits: AgentLoopLimits;
  /** The history of the task, which the loop keeps up to date, so that it can be saved whenever the task is stopped. */
  history: ContextManager;
  /** The author's question. If the history before it is too long and gets summarised, the question stays whole. */
  prompt?: AgentChatMessage;
  compactFragments?: CompactFragments;
  inputQueue: InputQueue;
  approvedToolCalls?: readonly AgentToolCall[];
}

export interface AgentLoopResult {
  terminationKind: TerminationKind;
  finalText: string;
  pendingToolCalls?: AgentToolCall[];
}

const SUMMARY_LINES = 10;

export const unfinished = () =>
  translate('agent.task.unfinished', '本次任务未能完成，请检查结果或缩小任务范围后重试。');

const ending = (terminationKind: TerminationKind, finalText = ''): AgentLoopResult => ({ terminationKind, finalText });

export const runAgentLoop = (deps: AgentLoopDeps, input: AgentLoopInput): Promise<AgentLoopResult> =>
  new Segment(deps, input).run();

class Segment {
  #iteration = 0;
  #totalCost = 0;
  #totalTokens = 0;
  #windowNumber = 1;
  #justCompacted = false;
  #wasTooLong = false;
  #prompt: AgentChatMessage | undefined;
  readonly #deps: AgentLoopDeps;
  readonly #input: AgentLoopInput;
  readonly #sink: AgentEventSink;
  readonly #history: ContextManager;
  readonly #iterationCap: number;
  #spentMs = 0;
  readonly #circuit = new CircuitBreaker();

  constructor(deps: AgentLoopDeps, input: AgentLoopInput) {
    this.#deps = deps;
    this.#input = input;
    this.#sink = deps.sink;
    this.#history = input.history;
    this.#prompt = input.prompt;
    this.#iterationCap = Math.min(input.skill.maxIterations, input.limits.maxIterations);
  }

  async run(): Promise<AgentLoopResult> {
    // Counts ticks instead of comparing times, so that the time limit doesn't run on while the computer sleeps.
    const clock = setInterval(() => (this.#spentMs += TICK_MS), TICK_MS);
    const result = await this.#runTurns().finally(() => clearInterval(clock));
    if (this.#sink.signal.aborted) return ending('disconnect');
    if (result.terminationKind === 'suspend') return result;
    const { finalText } = result;
    this.#sink.write({ type: 'done', finalText, totalCost: this.#totalCost, totalTokens: this.#totalTokens });
    return result;
  }

  /** Runs a turn, and another one as long as messages wait in the queue. */
  async #runTurns(): Promise<AgentLoopResult> {
    for (let turnIndex = 1; this.#iteration < this.#iterationCap; turnIndex++) {
      const before = this.#iteration;
      this.#sink.write({ type: 'turn_started', turnIndex });
      for (const call of (turnIndex === 1 && this.#input.approvedToolCalls) || []) await this.#runGroup([call], true);
      const result = await this.#runTurn();
      const { terminationKind } = result;
      this.#sink.write({ type: 'turn_completed', turnIndex, terminationKind, iterations: this.#iteration - before });
      if (terminationKind !== 'final' || this.#input.inputQueue.size === 0) return result;
    }
    return ending('forceFinalize', unfinished());
  }

  async #runTurn(): Promise<AgentLoopResult> {
    while (this.#iteration < this.#iterationCap) {
      this.#iteration++;
      if (this.#sink.signal.aborted) return ending('disconnect');
      const result =
        this.#breakOn(this.#passedLimit()) ??
        (await this.#prepareHistory()) ??
        (await this.#runIteration()) ??
        (await this.#compactIfDue(this.#input.compactFragments));
      if (result) return result;
    }
    return ending('forceFinalize', buildFallbackSummary(this.#history.messages));
  }

  #passedLimit(): CircuitTrip | null {
    const { sessionTimeoutMs, maxCost } = this.#input.limits;
    if (this.#spentMs > sessionTimeoutMs) {
      const text = '对话处理时间过长，已自动终止。请缩小任务范围后重试。';
      return { reason: 'timeout', message: translate('agent.task.too_long', text) };
    }
    if (this.#totalCost <= maxCost) return null;
    const text = '已超过单次会话消耗上限（{max}），已自动终止。';
    return { reason: 'cost_cap', message: translate('agent.task.cost_cap', text, { max: maxCost }) };
  }

  #breakOn(trip: CircuitTrip | null): AgentLoopResult | null {
    if (trip) this.#sink.write({ type: 'circuit_broken', ...trip });
    return trip && ending('abort', trip.message);
  }

  async #prepareHistory(): Promise<AgentLoopResult | null> {
    this.#history.replaceAll(answerOpenCalls(this.#history.messages));
    const isFirstQuestion = this.#history.messages.length < 2;
    const asked = this.#prompt ? [this.#prompt] : [];
    this.#prompt = undefined;
    // Adds the question before the compaction, so that it is saved even if the author stops the task meanwhile.
    this.#history.recordItems(...asked);
    const failure = await this.#compactIfDue(undefined, isFirstQuestion ? [] : asked);
    if (failure) return failure;
    for (const { id, content } of this.#justCompacted ? [] : this.#input.inputQueue.drain()) {
      this.#history.recordItems({ role: 'user', content, fromAuthor: true });
      this.#sink.write({ type: 'steering_injected', id, content });
    }
    const secondFailure = await this.#compactIfDue();
    this.#justCompacted = false;
    return secondFailure;
  }

  async #compactIfDue(
    fragments?: CompactFragments,
    unread?: readonly AgentChatMessage[],
  ): Promise<AgentLoopResult | null> {
    const window = this.#input.limits.contextWindowTokens;
    const isDue = this.#history.activeTokens >= compactTokenLimitForWindow(window);
    return isDue ? this.#compact(window, fragments, unread) : null;
  }

  /** Compacts the history. The `unread` messages at its end stay as they are. */
  async #compact(
    compactRequestTokenLimit: number,
    fragments?: CompactFragments,
    unread: readonly AgentChatMessage[] = [],
  ): Promise<AgentLoopResult | null> {
    const { messages: present } = this.#history;
    const { messages, usage, ...report } = await compactHistory({
      messages: present.slice(0, present.length - unread.length),
      light: this.#deps.light,
      fallback: this.#deps.llm,
      fragments,
      signal: this.#sink.signal,
      compactRequestTokenLimit,
    });
    this.#sink.write({ type: 'context_compacted', ...report, reason: 'auto', windowNumber: this.#windowNumber++ });
    if (report.failed) return ending('forceFinalize', compactFailedMessage());
    this.#totalTokens += usage.prompt + usage.completion;
    this.#history.replaceAll([...messages, ...unread]);
    this.#history.lastUsageTotal = 0;
    this.#justCompacted = true;
    return null;
  }

  /** Compacts a history that was refused as too long, except the last user messages, which no model has read. */
  #compactWhatIsRead(): Promise<AgentLoopResult | null> {
    const { messages, activeTokens } = this.#history;
    const unread = messages.slice(messages.findLastIndex(({ role }) => role !== 'user') + 1);
    return this.#compact(activeTokens, unread.length > 0 ? undefined : this.#input.compactFragments, unread);
  }

  /** Asks the model once and runs the tools that it calls. Null when the model is to be asked again. */
  async #runIteration(): Promise<AgentLoopResult | null> {
    let reply: Reply;
    try {
      reply = await this.#sample();
    } catch (error) {
      if (this.#sink.signal.aborted) return ending('disconnect');
      const isFirstQuestion = this.#history.messages.every(({ role }) => role !== 'assistant');
      if (saysTooLong(error) && !this.#wasTooLong && !isFirstQuestion) {
        this.#wasTooLong = true;
        return this.#compactWhatIsRead();
      }
      const reason = errorText(error);
      return ending('abort', translate('agent.task.model_failed', '模型调用失败：{reason}', { reason }));
    }
    this.#wasTooLong = false;
    const isCutOff = reply.finishReason === 'length';
    const { content, thinking, toolCalls: asked } = reply.toolCalls.length > 0 ? reply : salvage(reply);
    const message: AgentChatMessage = { role: 'assistant', content, ...(thinking.trim() && { thinking }) };
    if (asked.length === 0 || isCutOff) {
      this.#history.recordItems(message);
      if (!isCutOff) return ending('final', content);
      return ending('abort', translate('agent.task.cut_short', '模型输出被截断，请缩小任务范围后重试。'));
    }
    const toolCalls = withUnusedIds(asked.map(withValidName), this.#history.messages);
    this.#history.recordItems({ ...message, toolCalls: toolCalls.map(withReadableArgs) });
    for (const group of buildExecutionGroups(toolCalls, this.#toolOf)) {
      const pendingToolCalls = await this.#runGroup(group, false);
      if (pendingToolCalls.length > 0) return { ...ending('suspend'), pendingToolCalls };
    }
    if (this.#sink.signal.aborted) return ending('disconnect');
    const signatures = toolCalls.map(({ function: { name, arguments: text } }) =>
      toolSignature(name, parseToolArgs(text) ?? { text }),
    );
    return this.#breakOn(this.#circuit.record(signatures, content.trim() !== '', this.#totalCost));
  }

  async #sample(): Promise<Reply> {
    const { signal } = this.#sink;
    const { temperature, enableThinking } = this.#input.skill;
    const request = { messages: this.#history.messages, tools: this.#deps.tools, temperature, enableThinking, signal };
    const reply: Reply = { content: '', thinking: '', toolCalls: [] };
    let usage: LlmChunk['usage'];
    signal.throwIfAborted();
    for await (const chunk of this.#deps.llm.stream(request)) {
      signal.throwIfAborted();
      if (chunk.thinking) this.#sink.write({ type: 'thinking', content: chunk.thinking });
      if (chunk.delta) this.#sink.write({ type: 'text', content: chunk.delta });
      reply.thinking += chunk.thinking ?? '';
      reply.content += chunk.delta ?? '';
      reply.toolCalls = chunk.toolCalls ?? reply.toolCalls;
      reply.finishReason = chunk.finishReason ?? reply.finishReason;
      usage = chunk.usage ?? usage;
    }
    signal.throwIfAborted();
    this.#history.lastUsageTotal = usage ? usage.promptTokens + usage.completionTokens : 0;
    this.#totalTokens += this.#history.lastUsageTotal;
    return reply;
  }

  readonly #toolOf = (name: string) => this.#deps.tools.find((tool) => tool.name === name);

  /** Runs calls in parallel. Returns those that wait for the author's approval. */
  async #runGroup(calls: readonly AgentToolCall[], isApproved: boolean): Promise<AgentToolCall[]> {
    if (this.#sink.signal.aborted) return [];
    const results = await Promise.all(calls.map((call) => this.#runCall(call, isApproved)));
    for (const [index, { id, function: call }] of calls.entries()) {
      const result = results[index];
      if (!result) continue;
      const { data, forModel = data, success, cost } = result;
      this.#totalCost += cost ?? 0;
      this.#history.recordItems(toolMessage(id, forModel), ...toolImageMessage(id, result));
      this.#sink.write({ type: 'tool_result', toolCallId: id, toolName: call.name, result: data, success, cost });
    }
    return calls.filter((_, index) => !results[index]);
  }

  async #runCall(
    { id: toolCallId, function: call }: AgentToolCall,
    isApproved: boolean,
  ): Promise<AgentToolResult | null> {
    const { sessionId, taskId, limits } = this.#input;
    const tool = this.#toolOf(call.name);
    const args = parseToolArgs(call.arguments);
    const context = { sessionId, taskId, toolCallId, signal: this.#sink.signal };
    const mustWait = args && tool && !isApproved && tool.requiresConfirm;
    this.#sink.write({
      type: mustWait ? 'tool_confirm' : 'tool_call',
      toolCallId,
      toolName: call.name,
      arguments: args ?? {},
    });
    if (mustWait) return null;
    if (!tool) return { success: false, data: { error: `未知工具：${call.name}` } };
    if (!args) return unreadableArgs(call.arguments);
    return runTool(tool, args, context, {
      timeoutMs: limits.toolTimeoutMs,
      retries: tool.retrySafe && !isApproved ? 1 : 0,
    });
  }
}

interface Reply {
  content: string;
  thinking: string;
  toolCalls: AgentToolCall[];
  finishReason?: string;
}

function salvage(reply: Reply): Reply {
  for (const field of ['content', 'thinking'] as const) {
    const { toolCalls, cleanedText } = salvageToolCallsFromText(reply[field]);
    if (toolCalls.length > 0) return { ...reply, toolCalls, [field]: cleanedText };
  }
  return reply;
}

/** Replaces characters that tool names can't have, as in "graph.getNode": endpoints would refuse the conversation. */
const withValidName = (call: AgentToolCall): AgentToolCall => ({
  ...call,
  function: { ...call.function, name: call.function.name.replace(/[^\w-]/g, '_') || 'unnamed' },
});

/** Gives calls new ids where theirs are missing or repeated, since steps, checkpoints and reverts need unique ones. */
function withUnusedIds(calls: AgentToolCall[], history: readonly AgentChatMessage[]): AgentToolCall[] {
  const used = new Set(history.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)));
  return calls.map((call) => {
    const id = call.id && !used.has(call.id) ? call.id : `call_${randomLetters(10)}`;
    used.add(id);
    return { ...call, id };
  });
}

function buildFallbackSummary(history: readonly AgentChatMessage[]): string {
  const lines = history.flatMap(({ role, content }) => {
    const data = role === 'tool' && parseJson(content);
    const message = isPlainObject(data) && !data.error && typeof data.message === 'string' && data.message.trim();
    return message ? [`- ${cutText(message, 200)}`] : [];
  });
  if (lines.length === 0) return unfinished();
  const heading = translate('agent.task.partly_done', '已完成本次可执行的步骤。关键产出：');
  return [heading, ...lines.slice(-SUMMARY_LINES)].join('\n');
}
