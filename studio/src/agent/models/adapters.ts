import type { LlmAdapter } from '../loop/messages.ts';
import { createServerLlmAdapter } from './hostedModel.ts';
import { getCachedLightModelKey } from './lightModel.ts';
import { isLocalLlmSource } from './localConfig.ts';
import { createLocalLlmAdapter } from './localModel.ts';
import type { LlmOptions } from './request.ts';

/** By the source that is chosen now. A local endpoint has one model, which also writes its summaries. */
export function chooseAdapters(options: LlmOptions): { llm: LlmAdapter; light?: LlmAdapter } {
  if (isLocalLlmSource()) return { llm: createLocalLlmAdapter(options) };
  const llm = createServerLlmAdapter(options);
  const modelKey = getCachedLightModelKey();
  if (!modelKey || modelKey === options.modelKey?.trim()) return { llm };
  const { taskId, onStepUsage } = options;
  return { llm, light: createServerLlmAdapter({ taskId, onStepUsage, modelKey, textOnly: true }) };
}
