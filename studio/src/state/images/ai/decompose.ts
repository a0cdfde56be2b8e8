/** The task that separates a picture into layers. */
import { isPlainObject } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import type { CropRect } from '../pictures.ts';
import { isWebUrl, readImageAsDataUrl } from '../projectImages.ts';
import {
  callTasks,
  failureOf,
  type Fields,
  pollIntervalMs,
  pollTask,
  submitTask,
  taskFailure,
  type TaskKind,
  textOf,
  textsOf,
} from './taskClient.ts';
import { isTaskEventBusAvailable, subscribeTaskTopic } from './taskEvents.ts';

export const LAYER_DECOMPOSE_MODEL_KEY = 'dola-seedream-5-0-pro-layer-decomposition';
/** With the event bus, polling is only a backup for lost events. */
const BUS_GUARD_INTERVAL_MS = 30_000;

const DECOMPOSE: TaskKind = {
  modelKey: LAYER_DECOMPOSE_MODEL_KEY,
  name: () => translate('canvas.image_node.ai_task.separate', '图层拆分'),
  pauseMs: (polls) => (isTaskEventBusAvailable() ? BUS_GUARD_INTERVAL_MS : pollIntervalMs(polls)),
};

export interface AiLayerResult {
  /** Temporary addresses, bottom first. The first is the whole background. */
  layerImages: string[];
  /** Each layer's box in the background, in pixels, by the layer's address. The backend may leave some out. */
  boxes: Map<string, CropRect>;
}

interface DecomposeRequest {
  image: string;
  sourceName: string;
  prompt?: string | undefined;
  projectId?: string;
}

export async function submitDecompose({ image, prompt, ...names }: DecomposeRequest): Promise<string> {
  const picture = isWebUrl(image) ? { imageUrl: image } : { imageDataUrl: await readImageAsDataUrl(image) };
  return submitTask(DECOMPOSE, { ...picture, ...names, prompt: prompt?.trim() || undefined });
}

/** Waits for the task's result, which comes from the event bus or from a poll, whichever is first. */
export function pollDecompose(
  taskId: string,
  { signal, onStage }: { signal?: AbortSignal; onStage?: (stage: string | null) => void } = {},
): Promise<AiLayerResult> {
  const settled = new AbortController();
  return new Promise<AiLayerResult>((resolve, reject) => {
    signal?.throwIfAborted();
    signal?.addEventListener('abort', () => reject(signal.reason), settled);
    const unsubscribe = subscribeTaskTopic(`task:${taskId}`, ({ type, payload }) => {
      const fields = isPlainObject(payload) ? payload : {};
      const result = type === 'result' && toLayerResult(fields);
      if (result) resolve(result);
      else if (type === 'error') reject(taskFailure(DECOMPOSE, fields));
    });
    settled.signal.addEventListener('abort', unsubscribe);

    const onStatus = ({ stage }: Fields) => onStage?.(textOf(stage) ?? null);
    pollTask(DECOMPOSE, taskId, { signal: settled.signal, onStatus }).then((status) => {
      const result = toLayerResult(status);
      if (result) resolve(result);
      else reject(new Error(translate('canvas.image_node.ai_task.no_layers', '图层拆分完成但未返回任何图层')));
    }, reject);
  }).finally(() => settled.abort());
}

function toLayerResult(fields: Fields): AiLayerResult | undefined {
  const layerImages = textsOf(fields.layerImages);
  const boxes = new Map<string, CropRect>();
  for (const { url, bbox } of Array.isArray(fields.layers) ? fields.layers.filter(isPlainObject) : []) {
    if (typeof url === 'string' && isBox(bbox)) boxes.set(url, bbox);
  }
  return layerImages.length > 0 ? { layerImages, boxes } : undefined;
}

const isBox = (box: unknown): box is CropRect =>
  isPlainObject(box) && [box.x, box.y, box.width, box.height].every(Number.isFinite);

export interface RecoverableAiTask {
  taskId: string;
  modelKey: string;
  status: string;
  stage?: string;
  sourceName?: string;
  layerImages?: string[];
  /** The project files of the layers, once `claimTaskAssets` has reported them. */
  assetPaths?: string[];
  expiresAt?: number | null;
  createdAt?: number;
}

export class AuthRequiredError extends Error {
  override name = 'AuthRequiredError';
  override message = '未登录或登录已失效';
}

export async function fetchRecoverableTasks(): Promise<RecoverableAiTask[]> {
  const { ok, status, fields } = await callTasks(`${LAYER_DECOMPOSE_MODEL_KEY}/pending`);
  if (status === 401) throw new AuthRequiredError();
  if (ok && fields.success === true && Array.isArray(fields.items)) return fields.items as RecoverableAiTask[];
  throw failureOf(fields, `查询待领取任务失败（HTTP ${status}）`);
}

/** Reports to the backend that the layers are stored, so that later sessions don't download them again. */
export async function claimTaskAssets(modelKey: string, taskId: string, assetPaths: string[]): Promise<void> {
  const { ok, fields } = await callTasks(`${encodeURIComponent(modelKey)}/claim`, { taskId, assetPaths });
  if (!ok || fields.success !== true) throw failureOf(fields, '任务领取回执失败');
}
