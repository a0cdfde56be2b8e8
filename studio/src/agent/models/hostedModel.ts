import { translate } from '#studio/i18n/language.tsx';
import { prepareAgentImageMessages } from '../attachments/requestImages.ts';
import type { AgentChatMessage, LlmAdapter, LlmRequest } from '../loop/messages.ts';
import { postToAgentService, readReply, refusalOf } from './backend.ts';
import { readSseStream } from './eventStream.ts';
import { type LlmOptions, wireTools } from './request.ts';

const MAX_BODY_BYTES = 10 * 1024 * 1024;

/** Digests of images that the backend should have already. Such images are sent without their bytes. */
const uploadedRefs = new Set<string | undefined>();

const wireMessages = (messages: readonly AgentChatMessage[]) =>
  messages.map((message) => ({
    ...message,
    fromAuthor: undefined,
    images: message.images?.map((image) =>
      image.ref && uploadedRefs.has(image.ref) ? { ...image, url: undefined } : image,
    ),
  }));

function post(messages: readonly AgentChatMessage[], request: LlmRequest, options: LlmOptions): Promise<Response> {
  const { taskId, modelKey, thinkingEffort, contextSize } = options;
  const body = JSON.stringify({
    taskId,
    settleMode: 'batch',
    modelKey,
    thinkingEffort,
    contextSize,
    messages: wireMessages(messages),
    tools: wireTools(request.tools),
    temperature: request.temperature,
    enableThinking: options.enableThinking ?? request.enableThinking,
    stream: true,
  });
  // A UTF-16 code unit takes at most three bytes, so only long bodies need to be measured.
  if (body.length * 3 > MAX_BODY_BYTES && new Blob([body]).size > MAX_BODY_BYTES) {
    throw new Error(translate('agent.service.too_large', '请求 JSON 超过 10 MiB，请减少上下文或图片。'));
  }
  request.signal.throwIfAborted();
  return postToAgentService('chat', body, request.signal);
}

export const createServerLlmAdapter = (options: LlmOptions): LlmAdapter => ({
  async *stream(request) {
    const messages = await prepareAgentImageMessages(request.messages, options, request.signal, false);
    const refs = messages.flatMap(({ images = [] }) => images.map(({ ref }) => ref));
    let response = await post(messages, request, options);
    let failure = response.ok ? null : await readReply(response);
    if (failure?.fields.code === 'IMAGE_REF_MISS') {
      for (const ref of refs) uploadedRefs.delete(ref);
      response = await post(messages, request, options);
      failure = response.ok ? null : await readReply(response);
    }
    if (failure) {
      const { status, text } = failure;
      const label = translate('agent.service.refused', 'Agent 服务返回 {status}', { status });
      const value = text.slice(0, 200);
      throw refusalOf(failure, value ? translate('common.labelled', '{label}：{value}', { label, value }) : label);
    }
    for (const ref of refs) uploadedRefs.add(ref);
    if (!response.body) throw new Error(translate('agent.service.empty', 'Agent 服务未返回流'));
    yield* readSseStream(response.body, options);
  },
});
