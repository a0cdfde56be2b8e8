/** Records about the author's own model endpoint, for pages and the main process. */

export interface LocalLlmPublicConfig {
  source: 'cloud' | 'local';
  displayName: string;
  baseUrl: string;
  modelId: string;
  hasKey: boolean;
  /** The system has no keychain, so the key is forgotten when the studio ends. */
  keyIsTemporary?: boolean;
}

export type LocalLlmConfigInput = Partial<Omit<LocalLlmPublicConfig, 'hasKey' | 'keyIsTemporary'> & { apiKey: string }>;

export const DEFAULT_LOCAL_LLM_CONFIG: LocalLlmPublicConfig = {
  source: 'cloud',
  displayName: '本地模型',
  baseUrl: 'http://127.0.0.1:8080/v1',
  modelId: '',
  hasKey: false,
};

interface ToolCall {
  id: string;
  function: { name: string; arguments: string };
}

export interface LocalLlmChatRequest {
  requestId: string;
  messages: { role: string; content?: string; thinking?: string; toolCalls?: ToolCall[]; toolCallId?: string }[];
  /** In the form that the endpoint expects. */
  tools: unknown[];
  temperature?: number;
  enableThinking?: boolean;
}

export interface LocalLlmChatResult {
  content: string;
  thinking?: string;
  toolCalls: ToolCall[];
  usage?: { promptTokens: number; completionTokens: number; totalTokens?: number };
  finishReason: string;
}
