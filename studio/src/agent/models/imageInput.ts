/** Which hosted models read images, by the last model list that was fetched. */
import { isPlainObject } from '#schema';
import { readReply } from './backend.ts';

export type ImageInputState = 'supported' | 'unsupported' | 'unknown';

interface ImageModel {
  modelKey?: unknown;
  imageInput?: unknown;
}

const COPY = {
  supported: {
    label: '图片理解',
    tooltip: '支持 PNG、JPEG、WebP；单次请求最多 8 张（历史超出自动省略）、单张 2 MiB、合计 6 MiB。',
  },
  unsupported: { label: '不支持图片', tooltip: '此模型不能理解图片，请切换支持图片理解的模型。' },
  unknown: { label: '图片能力未知', tooltip: '尚未确认图片输入能力，不能发送图片；视频能力不代表图片能力。' },
};

let known: { models: readonly ImageModel[]; defaultKey?: unknown } = { models: [] };

export const imageCapabilityCopy = (state: ImageInputState): { label: string; tooltip: string } => COPY[state];

export function rememberImageModels(models: readonly ImageModel[], defaultKey: unknown): void {
  known = { models, defaultKey };
}

export const imageInputOf = (model: ImageModel | undefined): ImageInputState =>
  model?.imageInput === 'supported' || model?.imageInput === 'unsupported' ? model.imageInput : 'unknown';

export const cachedImageInput = (modelKey: string | undefined): ImageInputState =>
  imageInputOf(known.models.find((model) => model.modelKey === (modelKey || known.defaultKey)));

export async function requireImageModel(modelKey: string | undefined, signal: AbortSignal): Promise<void> {
  const response = await fetch('/api/agent/models', { credentials: 'include', signal });
  if (!response.ok) throw new Error('无法确认模型图片能力，请刷新模型列表后重试。');
  const { success, data, defaultModelKey } = (await readReply(response)).fields;
  if (success !== true || !Array.isArray(data)) throw new Error('模型图片能力响应无效，未发送图片。');
  rememberImageModels(data.filter(isPlainObject), defaultModelKey);
  const state = cachedImageInput(modelKey);
  if (state !== 'supported') throw new Error(COPY[state].tooltip);
}
