/** The message history that a task sends to its model. */
import { type AgentChatMessage, toolMessage } from '../loop/messages.ts';
import { cutText, estimateChatMessagesTokens } from './tokens.ts';

export const TRUNCATION_MARK =
  '\n…[truncated：返回过长已截断。请改用工具支持的投影/过滤参数（如舞台 view:"summary"/"receivers"、entityIds 分批）或检索关键词缩小范围后重读；勿绕道直读工程文件]';
export const NOT_RUN = '该操作未执行';
export const MAX_TOOL_CHARS = 8000;

/** Puts each result right after its call, as endpoints demand. Open calls get errors; lone results are dropped. */
export function answerOpenCalls(messages: readonly AgentChatMessage[]): AgentChatMessage[] {
  const paired: AgentChatMessage[] = [];
  let places = new Map<string | undefined, number>();
  for (const message of messages) {
    if (message.role === 'tool') {
      const place = places.get(message.toolCallId);
      if (place !== undefined) paired[place] = message;
      continue;
    }
    paired.push(message);
    if (message.role === 'assistant') places = new Map();
    for (const { id } of message.toolCalls ?? []) places.set(id, paired.push(toolMessage(id, { error: NOT_RUN })) - 1);
  }
  return paired;
}

const withinLimit = (message: AgentChatMessage): AgentChatMessage =>
  message.role === 'tool' && message.content.length > MAX_TOOL_CHARS
    ? { ...message, content: cutText(message.content, MAX_TOOL_CHARS - TRUNCATION_MARK.length) + TRUNCATION_MARK }
    : message;

export class ContextManager {
  #messages: readonly AgentChatMessage[];
  /** The tokens that the model counted in its last call; 0 when it did not say, and after a compaction. */
  lastUsageTotal = 0;
  /** The size of the tools' descriptions, which are sent with the history. */
  toolTokens = 0;

  constructor(messages: readonly AgentChatMessage[]) {
    this.#messages = messages;
  }

  get messages(): readonly AgentChatMessage[] {
    return this.#messages;
  }

  get activeTokens(): number {
    return Math.max(estimateChatMessagesTokens(this.#messages) + this.toolTokens, this.lastUsageTotal);
  }

  /** Adds messages to the history. Long tool results are cut, so that one result can't fill the context. */
  recordItems(...messages: AgentChatMessage[]): void {
    this.#messages = [...this.#messages, ...messages.map(withinLimit)];
  }

  replaceAll(messages: readonly AgentChatMessage[]): void {
    this.#messages = messages;
  }
}
