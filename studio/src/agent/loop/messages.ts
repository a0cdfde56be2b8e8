/** The messages that go to the model, and the interfaces through which the loop uses models and tools. */

export interface AgentImage {
  /** A data URL. */
  url: string;
  /** SHA-256 of the image's bytes. The backend keeps images under it, so that they needn't be sent twice. */
  ref?: string;
}

export interface AgentToolCall {
  id: string;
  function: { name: string; arguments: string };
}

export interface AgentChatMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string;
  thinking?: string;
  images?: AgentImage[];
  toolCalls?: AgentToolCall[];
  toolCallId?: string;
  /** True for the running task's request and steering messages. An unreadable image in them fails the model call. */
  fromAuthor?: boolean;
}

export interface AgentToolResult {
  success: boolean;
  data?: unknown;
  /** Sent to the model in place of `data`. */
  forModel?: unknown;
  cost?: number;
  images?: AgentImage[];
}

export interface AgentToolContext {
  sessionId: string;
  taskId: string;
  toolCallId: string;
  signal: AbortSignal;
}

export interface AgentTool {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
  /** Neighbouring calls run in parallel when all their tools allow it. */
  mayOverlap: boolean;
  retrySafe: boolean;
  requiresConfirm: boolean;
  execute: (args: Record<string, unknown>, context: AgentToolContext) => Promise<AgentToolResult>;
}

export interface LlmRequest {
  messages: readonly AgentChatMessage[];
  tools: readonly AgentTool[];
  temperature: number;
  enableThinking?: boolean;
  signal: AbortSignal;
}

export interface LlmChunk {
  thinking?: string;
  delta?: string;
  toolCalls?: AgentToolCall[];
  usage?: { promptTokens: number; completionTokens: number };
  finishReason?: string;
}

export interface LlmAdapter {
  stream: (request: LlmRequest) => AsyncIterable<LlmChunk>;
}

export interface TokenTotals {
  prompt: number;
  completion: number;
}

export const toolMessage = (toolCallId: string, data: unknown): AgentChatMessage => ({
  role: 'tool',
  toolCallId,
  content: JSON.stringify(data ?? null),
});
