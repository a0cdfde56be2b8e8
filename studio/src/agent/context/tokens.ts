/** Estimates token counts by the kinds of characters in a text, without a tokenizer. */
import { ESTIMATED_IMAGE_TOKENS } from '#studio/core-api/imageCodec.ts';
import type { AgentChatMessage } from '../loop/messages.ts';

export const DEFAULT_CONTEXT_WINDOW_TOKENS = 200_000;

/**
 * Characters from U+2E80 to U+9FFF count as 1/1.5 token, others as 1/4. Three Chinese characters
 * and eight Latin letters give 2 + 2 = 4. Rounding up makes any text that isn't empty cost at
 * least 1.
 */
export function estimateTokens(text: string | undefined): number {
  if (!text) return 0;
  let cjk = 0;
  let other = 0;
  for (let index = 0; index < text.length; index++) {
    const code = text.codePointAt(index)!;
    // Such a character fills two UTF-16 units; skipping the second counts it once.
    if (code > 0xffff) index++;
    if (code >= 0x2e80 && code <= 0x9fff) cjk++;
    else other++;
  }
  return Math.ceil(cjk / 1.5 + other / 4);
}

/** Cached estimates: messages never change, so each is counted once. */
const estimates = new WeakMap<AgentChatMessage, number>();

/**
 * The cache goes by object, so a changed message must be a new object, or its old estimate stays.
 */
export function estimateMessageTokens(message: AgentChatMessage): number {
  let tokens = estimates.get(message);
  if (tokens !== undefined) return tokens;
  const { content, thinking, images = [], toolCalls = [] } = message;
  tokens = estimateTokens(content) + estimateTokens(thinking) + images.length * ESTIMATED_IMAGE_TOKENS;
  for (const call of toolCalls) tokens += estimateTokens(call.function.name) + estimateTokens(call.function.arguments);
  estimates.set(message, tokens);
  return tokens;
}

export const estimateChatMessagesTokens = (messages: readonly AgentChatMessage[]): number =>
  messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);

/** Cuts a text without splitting a surrogate pair, since endpoints refuse half of one. */
export const cutText = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

/**
 * Binary search for the longest beginning that fits; it works because a longer beginning never has
 * a lower estimate. Rounding the middle up is needed: with low 3 and high 4, rounding down would
 * give 3 again and never end. A limit of zero or less gives an empty text.
 */
export function truncateToTokens(text: string, limit: number): string {
  let low = 0;
  let high = text.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (estimateTokens(text.slice(0, middle)) <= limit) low = middle;
    else high = middle - 1;
  }
  return cutText(text, low);
}

export const contextWindowOf = (contextSize: string | undefined): number =>
  contextSize === '1m' ? 1_000_000 : DEFAULT_CONTEXT_WINDOW_TOKENS;

/**
 * Nine tenths of the window, so 200,000 gives 180,000. A window that is zero, negative or not
 * finite counts as the default.
 */
export const compactTokenLimitForWindow = (window: number): number =>
  Math.floor(((Number.isFinite(window) && window > 0 ? window : DEFAULT_CONTEXT_WINDOW_TOKENS) * 9) / 10);
