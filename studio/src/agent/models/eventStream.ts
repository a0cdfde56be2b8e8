/** Reads the hosted model's answer as it comes. */
import { createParser, type EventSourceMessage } from 'eventsource-parser';
import { isPlainObject } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';
import type { AgentToolCall, LlmChunk } from '../loop/messages.ts';
import type { LlmOptions, UsageReport } from './request.ts';

const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined);
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

const usageOf = (data: Record<string, unknown>): UsageReport['usage'] => ({
  promptTokens: numberOf(data.promptTokens ?? data.prompt_tokens) ?? 0,
  completionTokens: numberOf(data.completionTokens ?? data.completion_tokens) ?? 0,
  cachedTokens: numberOf(data.cachedTokens),
  totalTokens: numberOf(data.totalTokens),
});

function callOf(value: unknown): AgentToolCall {
  const call = isPlainObject(value) ? value : {};
  const part = isPlainObject(call.function) ? call.function : {};
  return {
    ...call,
    id: textOf(call.id),
    function: { name: textOf(part.name), arguments: textOf(part.arguments) || '{}' },
  };
}

async function* eventsOf(body: ReadableStream<Uint8Array>): AsyncGenerator<EventSourceMessage> {
  const ready: EventSourceMessage[] = [];
  const parser = createParser({ onEvent: (event) => void ready.push(event) });
  const decoder = new TextDecoder();
  for await (const bytes of body) {
    parser.feed(decoder.decode(bytes, { stream: true }));
    yield* ready.splice(0);
  }
}

const brokeOff = () => new Error(translate('agent.task.broke_off', '回答没有传完，请重试'));

/** Yields the pieces of an answer. A stream that ends before "done" fails, since tool calls may be missing. */
export async function* readSseStream(
  body: ReadableStream<Uint8Array>,
  { onStepUsage }: Pick<LlmOptions, 'onStepUsage'>,
): AsyncGenerator<LlmChunk> {
  const source = { request: Symbol('request'), isHosted: true };
  const last: LlmChunk = {};
  for await (const { event, data: text } of eventsOf(body)) {
    const data = parseJson(text);
    if (!isPlainObject(data)) continue;
    if (event === 'delta') yield { delta: textOf(data.text) };
    else if (event === 'thinking') yield { thinking: textOf(data.text) };
    else if (event === 'tool_calls') last.toolCalls = Array.isArray(data.toolCalls) ? data.toolCalls.map(callOf) : [];
    else if (event === 'error') throw textOf(data.message) ? new Error(textOf(data.message)) : brokeOff();
    else if (event === 'usage') {
      last.usage = usageOf(data);
      onStepUsage?.({ ...source, usage: last.usage });
    } else if (event === 'credits' && isPlainObject(data.usage)) {
      onStepUsage?.({ ...source, usage: usageOf(data.usage), costCredits: numberOf(data.costCredits) });
    } else if (event === 'done') {
      yield { ...last, finishReason: textOf(data.finishReason) || 'stop' };
      return;
    }
  }
  throw brokeOff();
}
