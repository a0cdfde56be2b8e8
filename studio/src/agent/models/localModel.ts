import { prepareAgentImageMessages } from '../attachments/requestImages.ts';
import { newAgentId } from '../ids.ts';
import type { LlmAdapter } from '../loop/messages.ts';
import { requireLocalLlmBridge } from './localConfig.ts';
import { type LlmOptions, wireTools } from './request.ts';

/** Asks the author's own endpoint. The main process has the key, so it makes the call and returns the whole answer. */
export const createLocalLlmAdapter = (options: LlmOptions): LlmAdapter => ({
  async *stream({ messages: given, tools, temperature, enableThinking, signal }) {
    const bridge = requireLocalLlmBridge();
    const messages = [...(await prepareAgentImageMessages(given, options, signal, true))];
    const requestId = newAgentId('local');
    const abort = () => void bridge.abortChat(requestId);
    signal.throwIfAborted();
    signal.addEventListener('abort', abort);
    const { thinking, content, toolCalls, usage, finishReason } = await bridge
      .chat({ requestId, messages, tools: wireTools(tools), temperature, enableThinking })
      .finally(() => signal.removeEventListener('abort', abort));
    if (thinking) yield { thinking };
    if (content) yield { delta: content };
    if (usage) options.onStepUsage?.({ request: Symbol(requestId), isHosted: false, usage, costCredits: 0 });
    yield { toolCalls, usage, finishReason };
  },
});
