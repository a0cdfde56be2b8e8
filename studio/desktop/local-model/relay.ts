/** Makes a page's model call at the author's own chat-completions endpoint. */
import type { LocalLlmChatRequest, LocalLlmChatResult } from '../bridge/localModel.ts';
import { PageJobs } from '../pageJobs.ts';
import type { DesktopRuntime } from '../runtime/index.ts';
import { LocalModelSettings } from './settings.ts';

const TIMEOUT_MS = 180_000;

interface Completion {
  choices: {
    finish_reason?: string;
    message?: null | {
      /** Some reasoning models answer in parts, of which only the texts are for the author. */
      content?: string | { text?: string }[] | null;
      reasoning_content?: string | null;
      reasoning?: string | null;
      tool_calls?: { id?: string; function?: { name?: string; arguments?: unknown } }[] | null;
    };
  }[];
  usage?: { prompt_tokens?: number; completion_tokens?: number; total_tokens?: number };
}

const completionsUrl = (baseUrl: string) => `${baseUrl.replace(/\/+$/, '').replace(/\/v1$/, '')}/v1/chat/completions`;

const toOpenAiMessages = (messages: LocalLlmChatRequest['messages']) =>
  messages.map(({ role, content = '', thinking, toolCalls, toolCallId }) => {
    if (role === 'tool') return { role, content, tool_call_id: toolCallId };
    const calls = toolCalls?.map((call) => ({ id: call.id, type: 'function', function: call.function }));
    return {
      role,
      content,
      reasoning_content: thinking?.trim() ? thinking : undefined,
      tool_calls: calls?.length ? calls : undefined,
    };
  });

/** Reads a model's answer. Null if it isn't one: wrong addresses and failed answers may have status 200 too. */
function readCompletion(text: string): Completion | null {
  try {
    const body = JSON.parse(text) as Partial<Completion> | null;
    return body?.choices?.length ? (body as Completion) : null;
  } catch {
    return null;
  }
}

function toResult({ choices, usage }: Completion, requestId: string): LocalLlmChatResult {
  const { message, finish_reason: finishReason } = choices[0]!;
  const { content, reasoning_content: reasoning = message?.reasoning, tool_calls: calls } = message ?? {};
  const text = Array.isArray(content) ? content.map((part) => part.text ?? '').join('') : (content ?? '');
  // Some endpoints leave the model's thoughts at the start of the answer, between `<think>` marks.
  const [, thoughts, answer = text] = /^\s*<think>(.*?)<\/think>\s*(.*)$/s.exec(text) ?? [];
  return {
    content: answer,
    thinking: reasoning ?? thoughts,
    toolCalls: (calls ?? []).map(({ id, function: { name = '', arguments: args } = {} }, index) => ({
      id: id || `local_tool_${index}_${requestId}`,
      function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args ?? {}) },
    })),
    usage: usage && {
      promptTokens: usage.prompt_tokens ?? 0,
      completionTokens: usage.completion_tokens ?? 0,
      totalTokens: usage.total_tokens,
    },
    finishReason: finishReason ?? 'stop',
  };
}

export async function chatWithLocalLlm(
  settings: LocalModelSettings,
  { requestId, messages, tools, temperature, enableThinking }: LocalLlmChatRequest,
  signal: AbortSignal,
): Promise<LocalLlmChatResult> {
  const { config, key } = await settings.read();
  if (config.source !== 'local') throw new Error('当前未切换到本地模型');
  if (!config.modelId) throw new Error('请先填写本地模型 ID');
  if (!key) throw new Error('请先保存本地模型密钥');
  // Error messages may quote the key. Short keys aren't hidden: authors type any letter if the endpoint needs no key.
  const withoutKey = (text: string) => (key.length < 6 ? text : text.replaceAll(key, '***'));
  const request = fetch(completionsUrl(config.baseUrl), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` },
    body: JSON.stringify({
      model: config.modelId,
      messages: toOpenAiMessages(messages),
      stream: false,
      temperature,
      enable_thinking: enableThinking || undefined,
      ...(tools.length > 0 && { tools, tool_choice: 'auto' }),
    }),
    signal,
  });
  const read = async (response: Response) => ({
    ok: response.ok,
    status: response.status,
    text: await response.text(),
  });
  const { ok, status, text } = await request.then(read).catch((error: Error) => {
    signal.throwIfAborted();
    throw new Error(
      `无法连接本地模型：${withoutKey((error.cause instanceof Error && error.cause.message) || error.message)}`,
    );
  });
  const completion = ok && readCompletion(text);
  if (completion) return toResult(completion, requestId);
  const detail = withoutKey(text).slice(0, 240);
  throw new Error(detail ? `本地模型返回 ${status}：${detail}` : `本地模型返回 ${status}`);
}

export function registerLocalLlmHandlers({ app, channels, secrets }: DesktopRuntime): void {
  const settings = new LocalModelSettings(app.userDataFolder, secrets);
  const calls = new PageJobs();
  channels.handle('llm:get-local-config', async () => (await settings.read()).config);
  channels.handle('llm:save-local-config', (_, input) => settings.save(input ?? {}));
  channels.handle('llm:clear-local-key', () => settings.clearKey());
  channels.handle('llm:abort-local', (_, requestId) => calls.stop(requestId));
  channels.handle('llm:chat-local', (from, request) =>
    calls.run(from, request.requestId, async (signal) => {
      const late = new AbortController();
      const timer = setTimeout(() => late.abort(new Error('本地模型响应超时')), TIMEOUT_MS);
      return chatWithLocalLlm(settings, request, AbortSignal.any([signal, late.signal])).finally(() =>
        clearTimeout(timer),
      );
    }),
  );
}
