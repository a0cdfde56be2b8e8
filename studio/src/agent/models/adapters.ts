import type { LlmAdapter } from '../loop/messages.ts';
import { createServerLlmAdapter } from './hostedModel.ts';
import { getCachedLightModelKey } from './lightModel.ts';
import { isLocalLlmSource, LOCAL_MODEL_KEY } from './localConfig.ts';
import { createLocalLlmAdapter } from './localModel.ts';
import type { LlmOptions } from './request.ts';

/** Gives the models of the chosen source. A local endpoint has one model, which also writes the summaries. */
export function chooseAdapters(options: LlmOptions): { llm: LlmAdapter; light?: LlmAdapter } {
  if (isLocalLlmSource()) return { llm: createLocalLlmAdapter(options) };
  // A task that began with the local model still has that model's key, which the backend doesn't know.
  const mainKey = options.modelKey === LOCAL_MODEL_KEY ? undefined : options.modelKey;
  const llm = createServerLlmAdapter({ ...options, modelKey: mainKey });
  const modelKey = getCachedLightModelKey();
  if (!modelKey || modelKey === mainKey?.trim()) return { llm };
  const { taskId, onStepUsage } = options;
  return { llm, light: createServerLlmAdapter({ taskId, onStepUsage, modelKey, textOnly: true }) };
}
