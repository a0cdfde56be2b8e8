/** Tells which hosted models accept images, from the last fetched model list. */
import { isPlainObject } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { readReply } from './backend.ts';

export type ImageInputState = 'supported' | 'unsupported' | 'unknown';

interface ImageModel {
  modelKey?: unknown;
  imageInput?: unknown;
}

let known: { models: readonly ImageModel[]; defaultKey?: unknown } = { models: [] };

/** Label and tooltip for a model's image input. The tooltip is also the error when images can't be sent. */
export const imageCapabilityCopy = (state: ImageInputState): { label: string; tooltip: string } => ({
  label: translate(`agent.image_capability.${state}`),
  tooltip: translate(`agent.image_capability.${state === 'supported' ? 'limits' : `${state}_detail`}`),
});

export function rememberImageModels(models: readonly ImageModel[], defaultKey: unknown): void {
  known = { models, defaultKey };
}

export const imageInputOf = (model: ImageModel | undefined): ImageInputState =>
  model?.imageInput === 'supported' || model?.imageInput === 'unsupported' ? model.imageInput : 'unknown';

export const cachedImageInput = (modelKey: string | undefined): ImageInputState =>
  imageInputOf(known.models.find((model) => model.modelKey === (modelKey || known.defaultKey)));

export async function requireImageModel(modelKey: string | undefined, signal: AbortSignal): Promise<void> {
  const response = await fetch('/api/agent/models', { credentials: 'include', signal });
  if (!response.ok) {
    throw new Error(translate('agent.image_capability.unchecked', '无法确认模型图片能力，请刷新模型列表后重试。'));
  }
  const { success, data, defaultModelKey } = (await readReply(response)).fields;
  if (success !== true || !Array.isArray(data)) {
    throw new Error(translate('agent.image_capability.unreadable', '模型图片能力响应无效，未发送图片。'));
  }
  rememberImageModels(data.filter(isPlainObject), defaultModelKey);
  const state = cachedImageInput(modelKey);
  if (state !== 'supported') throw new Error(imageCapabilityCopy(state).tooltip);
}
