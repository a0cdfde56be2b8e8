/** Stores the layers of a paid task in the project, and only once: editor, agent and recovery may all see it end. */
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { beginExternalDownload, updateExternalDownload } from '../../downloads/external.ts';
import { aiLayerAssetDirectory, persistLayerImageBlob, readImageBlob } from '../projectImages.ts';
import { claimTaskAssets, LAYER_DECOMPOSE_MODEL_KEY } from './decompose.ts';
import { fetchResult } from './taskClient.ts';

export interface LayerOrder {
  taskId: string;
  modelKey?: string;
  layerImages: readonly string[];
  projectRoot: string;
  /** File name of the picture that was separated. */
  sourceName: string;
  /** Returns a layer's name for the download list. */
  nameOf: (index: number) => string;
}

export interface Delivery {
  /** One for each layer: its file, or the backend's temporary address when it could not be stored. */
  urls: string[];
  assetPaths: string[];
  localizeFailed: boolean;
  /** Whether the backend was told that all layers are stored. */
  isClaimed: Promise<boolean>;
}

/** Deliveries that are under way or have succeeded, by task id. */
const deliveries = new Map<string, Promise<Delivery>>();

export const isTaskHandled = (taskId: string): boolean => deliveries.has(taskId);

export function deliverLayers(order: LayerOrder): Promise<Delivery> {
  const delivery = deliveries.get(order.taskId) ?? deliver(order);
  deliveries.set(order.taskId, delivery);
  return delivery;
}

async function deliver(order: LayerOrder): Promise<Delivery> {
  const { taskId, modelKey = LAYER_DECOMPOSE_MODEL_KEY, layerImages } = order;
  const [urls, assetPaths]: [string[], string[]] = [[], []];
  for (const [index, url] of layerImages.entries()) {
    const stored = await storeLayer(order, url, index);
    urls.push(stored?.displayUrl ?? url);
    if (stored) assetPaths.push(stored.relativePath);
  }
  const localizeFailed = assetPaths.length < urls.length;
  const claim = async () => {
    try {
      if (localizeFailed) throw new Error(translate('canvas.image_node.ai_layers.some_unsaved', '部分图层未能保存'));
      await claimTaskAssets(modelKey, taskId, assetPaths);
      return true;
    } catch (error) {
      // Forget the delivery, so that the next recovery tries again. It reuses the files that are already stored.
      console.warn(`[aiLayers] 任务 ${taskId} 尚未领取:`, error);
      deliveries.delete(taskId);
      return false;
    }
  };
  return { urls, assetPaths, localizeFailed, isClaimed: claim() };
}

export function fetchLayer(url: string, index: number): Promise<Blob> {
  const failure = '图层 {index} 下载失败（HTTP {status}）';
  return readImageBlob(
    url,
    (status) => translate('canvas.image_node.ai_layers.layer_not_fetched', failure, { index: index + 1, status }),
    fetchResult,
  );
}

/** Stores a layer. If this fails, it returns undefined, and the layer's row in the download list shows the error. */
async function storeLayer({ taskId, projectRoot, sourceName, nameOf }: LayerOrder, url: string, index: number) {
  const row = `ai-layer-${taskId}-${index}`;
  beginExternalDownload(row, { label: nameOf(index), destDirRelative: aiLayerAssetDirectory(sourceName), projectRoot });
  try {
    const blob = await fetchLayer(url, index);
    const stored = await persistLayerImageBlob(blob, { projectRoot, sourceName, reuseEqual: true });
    const sizes = { completedBytes: blob.size, totalBytes: blob.size };
    updateExternalDownload(row, { phase: 'done', ...sizes, resultRelativePath: stored.relativePath });
    return stored;
  } catch (error) {
    updateExternalDownload(row, { phase: 'error', error: errorText(error) });
    return undefined;
  }
}
