/** Replaces a long history by the author's latest words and a summary that a model writes. */
import { ESTIMATED_IMAGE_TOKENS } from '#studio/core-api/imageCodec.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { COMPACT_SUMMARY_PREFIX } from '../conversations/transcripts.ts';
import type { AgentChatMessage, LlmAdapter, TokenTotals } from '../loop/messages.ts';
import { answerOpenCalls, TRUNCATION_MARK } from './history.ts';
import { cutText, estimateChatMessagesTokens, estimateMessageTokens, truncateToTokens } from './tokens.ts';

export const compactWarning = (): string =>
  translate('agent.task.compact_warning', '长线程多次压缩会变不准，能新开就新开。');
export const compactFailedMessage = (): string =>
  translate('agent.task.compact_failed', '上下文压缩失败，已自动终止。长线程多次压缩会变不准，能新开就新开。');
/**
 * A user message that starts with this heading, alone or after a "---" line, counts as added
 * context, so compaction doesn't keep it among the author's words.
 */
export const WORKSPACE_HEADING = '【工作区当前运行态环境】';

export const SUMMARIZATION_PROMPT = `You are performing a CONTEXT CHECKPOINT COMPACTION. Create a handoff summary for another LLM that will resume the task.

Include:
- Current progress and key decisions made
- Important context, constraints, or user preferences
- What remains to be done (clear next steps)
- Any critical data, examples, or references needed to continue

Be concise, structured, and focused on helping the next LLM seamlessly continue the work.
用简体中文输出摘要正文。不要改写系统指令。`;

const SUMMARY_HANDOFF_PREFIX = [
  'Another language model started to solve this problem and produced a summary of its thinking process.',
  'You also have access to the state of the tools that were used by that language model.',
  'Use this to build on the work that has already been done and avoid duplicating work.',
  'Here is the summary produced by the other language model, use the information in this summary to assist with your own analysis:',
].join(' ');

const WORLD_STATE = '[world-state]';
const WORLD_STATE_MAX_CHARS = 1200;
const MENTION_MAX_CHARS = 4000;
/**
 * Shared by all the kept user messages, in estimated tokens. System messages, the fragments and
 * the summary come on top of it.
 */
const RECENT_USER_TOKEN_BUDGET = 20_000;
const SUMMARY_ATTEMPTS = 3;

/** Context that the studio has added to the author's message. Its beginning goes into the compacted history. */
export interface CompactFragments {
  worldState?: string;
  mentionContext?: string;
}

export interface CompactRequest {
  messages: readonly AgentChatMessage[];
  light?: LlmAdapter;
  fallback: LlmAdapter;
  fragments?: CompactFragments;
  signal: AbortSignal;
  /**
   * The most estimated tokens that the first summary prompt may have. After a refusal for length,
   * a smaller limit takes its place for the next attempt.
   */
  compactRequestTokenLimit: number;
}

export interface CompactResult {
  /** The compacted history, or the given one when the compaction failed. */
  messages: readonly AgentChatMessage[];
  tokensBefore: number;
  tokensAfter: number;
  /**
   * True when no light model was given, whether or not the compaction succeeded.
   */
  usedFallback: boolean;
  failed?: boolean;
  usage: TokenTotals;
}

/** Whether an error says that a request was too long. An endpoint tells its own limit only by refusing a request. */
export const saysTooLong = (error: unknown): boolean =>
  /context.{0,20}(length|window|size)|(prompt|input|request).{0,20}too (long|large)|maximum.{0,30}tokens|上下文.{0,20}(超|过长)/i.test(
    errorText(error),
  );

/** Compacts a history. Rejects only when stopped; other failures give `failed` and the old history. */
export async function compactHistory(request: CompactRequest): Promise<CompactResult> {
  const { messages, light, fallback, fragments = {}, signal } = request;
  const tokensBefore = estimateChatMessagesTokens(messages);
  const known = { tokensBefore, usedFallback: !light };
  let limit = request.compactRequestTokenLimit;
  for (let attempt = 0; attempt < SUMMARY_ATTEMPTS; attempt++) {
    // Built anew from the full history in each attempt, so that a lowered limit leaves out more of
    // the oldest messages.
    const prompt = buildSummarizationPrompt(messages, limit);
    try {
      const { summary, usage } = await streamSummary(light ?? fallback, prompt, signal);
      // Takes the full history, not the shortened prompt: the author's words can be kept even
      // where the summarizing model didn't get them.
      const compacted = buildCompactedHistory(messages, summary, fragments);
      return { ...known, messages: compacted, tokensAfter: estimateChatMessagesTokens(compacted), usage };
    } catch (error) {
      // A stop must reach the caller as a rejection. Without this check it would count as a failed
      // attempt and be tried again.
      if (signal.aborted) throw error;
      console.warn('[agent] 摘要调用失败:', error);
      // Halves the size of the refused prompt, not the old limit. If the limit was 180,000 and the
      // refused prompt had 60,000, half the limit would still let the same prompt through; this
      // gives 30,000. Other errors leave the limit alone, so the same prompt is sent again.
      if (saysTooLong(error)) limit = estimateChatMessagesTokens(prompt) / 2;
    }
  }
  return { ...known, messages, tokensAfter: tokensBefore, failed: true, usage: { prompt: 0, completion: 0 } };
}

/**
 * The summary is made from text alone, so a note with the number of images stands in for them. A
 * message without images is returned as the same object, which keeps its cached token estimate
 * usable.
 */
function messageForTextSummary(message: AgentChatMessage): AgentChatMessage {
  const { images, ...rest } = message;
  if (!images?.length) return message;
  const note = `[${images.length} image attachment(s); inspect original images in recent user history]`;
  return { ...rest, content: `${rest.content}\n${note}` };
}

/**
 * Leaves out the oldest messages, each tool call together with its results, until the prompt fits the limit or the
 * history has at most one message left.
 */
function buildSummarizationPrompt(messages: readonly AgentChatMessage[], limit: number): AgentChatMessage[] {
  const prompt: AgentChatMessage[] = [
    { role: 'system', content: SUMMARIZATION_PROMPT },
    ...answerOpenCalls(messages.filter(({ role }) => role !== 'system')).map(messageForTextSummary),
    { role: 'user', content: '请输出对话摘要。' },
  ];
  let tokens = estimateChatMessagesTokens(prompt);
  // Index 0 is the instruction and the last entry is the request for the summary, so removal
  // starts at index 1. An assistant message with two calls takes three entries with it. This
  // relies on answerOpenCalls, which has put exactly one result per call right behind the message.
  // The estimate is a plain sum over messages, so subtracting the removed ones keeps it exact.
  while (tokens > limit && prompt.length > 3) {
    tokens -= estimateChatMessagesTokens(prompt.splice(1, 1 + (prompt[1]!.toolCalls?.length ?? 0)));
  }
  return prompt;
}

/**
 * Joins the streamed pieces into one text. The usage is that of the last chunk that reports any,
 * or zeros if none does. An empty answer is no error here; formatSummary handles it.
 */
async function streamSummary(llm: LlmAdapter, messages: AgentChatMessage[], signal: AbortSignal) {
  let summary = '';
  let usage: TokenTotals = { prompt: 0, completion: 0 };
  for await (const chunk of llm.stream({ messages, tools: [], temperature: 0, signal })) {
    summary += chunk.delta ?? '';
    if (chunk.usage) usage = { prompt: chunk.usage.promptTokens, completion: chunk.usage.completionTokens };
  }
  // A stream may end quietly when it is stopped. This keeps half a summary from replacing the
  // history.
  signal.throwIfAborted();
  return { summary, usage };
}

/**
 * Order of the result: system messages, added context, the author's recent messages, then the
 * summary as the last user message. Assistant messages and tool results are not carried over, so
 * no call can be left without its result.
 */
function buildCompactedHistory(messages: readonly AgentChatMessage[], summary: string, fragments: CompactFragments) {
  const worldState = clipCompactFragment(fragments.worldState, WORLD_STATE_MAX_CHARS);
  const mentions = clipCompactFragment(fragments.mentionContext, MENTION_MAX_CHARS);
  const asUser = (content: string): AgentChatMessage => ({ role: 'user', content });
  return [
    ...messages.filter(({ role }) => role === 'system'),
    ...[worldState && `${WORLD_STATE}\n${worldState}`, mentions].filter(Boolean).map(asUser),
    ...collectRecentUserMessages(messages),
    asUser(formatSummary(summary.trim())),
  ];
}

/**
 * The limit counts characters and leaves out the truncation mark, so a clipped text is longer than
 * the limit by that mark. A missing or blank fragment gives an empty string, which the caller
 * filters out.
 */
function clipCompactFragment(fragment: string | undefined, maxLength: number): string {
  const text = fragment?.trim() ?? '';
  return text.length > maxLength ? cutText(text, maxLength) + TRUNCATION_MARK : text;
}

/**
 * Recognizes what an earlier compaction wrote as user messages, its world state and its summary.
 * Without this, old summaries would pile up and use the room meant for the author's words.
 */
const isWorkspaceEnvOnly = (content: string) =>
  [WORLD_STATE, COMPACT_SUMMARY_PREFIX, WORKSPACE_HEADING, `---\n${WORKSPACE_HEADING}`].some((start) =>
    content.startsWith(start),
  );

/**
 * Goes from the newest message back, then restores the order. With messages of 15,000 and 8,000
 * tokens, newest first, the first is kept whole and leaves room for 5,000, so the second is cut to
 * its beginning and the search ends there.
 */
function collectRecentUserMessages(messages: readonly AgentChatMessage[]): AgentChatMessage[] {
  const taken: AgentChatMessage[] = [];
  let room = RECENT_USER_TOKEN_BUDGET;
  for (const message of messages.toReversed()) {
    const tokens = estimateMessageTokens(message);
    if (message.role !== 'user' || tokens === 0 || isWorkspaceEnvOnly(message.content)) continue;
    if (tokens > room) {
      // A cut message keeps all its images, so their cost comes off the room first. If nothing is
      // left for text, the result is empty and the message is dropped.
      const content = truncateToTokens(message.content, room - (message.images?.length ?? 0) * ESTIMATED_IMAGE_TOKENS);
      if (content) taken.push({ ...message, content });
      break;
    }
    taken.push(message);
    room -= tokens;
  }
  return taken.toReversed();
}

/**
 * Each of the three results starts with the same prefix, by which isWorkspaceEnvOnly finds the
 * summary in the next compaction.
 */
function formatSummary(summary: string): string {
  if (!summary) return `${COMPACT_SUMMARY_PREFIX}\n(no summary available)`;
  if (summary.startsWith(COMPACT_SUMMARY_PREFIX)) return summary;
  return `${COMPACT_SUMMARY_PREFIX}\n${SUMMARY_HANDOFF_PREFIX}\n${summary}`;
}
