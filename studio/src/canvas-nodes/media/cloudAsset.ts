/*
 * Takes a dragged cloud asset from its text to a file linked to a canvas node. `readCloudAsset`
 * turns the text into a queue item or null; `attachCloudAsset` queues such an item, waits for its
 * task and hands the result to `apply`. During the wait the node is bound to the request, which is
 * how its card finds the progress. A refused or failed download ends in a notice, and `apply`
 * isn't called.
 */
import { isPlainObject } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';
import { enqueueDownloads, waitForTask } from '#studio/state/downloads/queue.ts';
import type { CloudDownloadItem } from '#studio/state/downloads/store.ts';
import { classifyCloudMedia, type MediaKind } from './mediaKinds.ts';
import { bindNodeDownload, unbindNodeDownload } from './nodeDownloads.ts';

/** Reads a dragged cloud asset. Other programs can start such drags too, so the data are checked. */
export function readCloudAsset(text: string, projectRoot: string): CloudDownloadItem | null {
  const data = parseJson(text);
  if (!isPlainObject(data)) return null;
  const { keyId, downloadPath, baseName, ext = '', destFolder = '', label = baseName, ossKey } = data;
  // The defaults stand in for undefined fields only, so a null `ext` stays null and `isItem` turns
  // the asset down. A missing `keyId` has the same result. An empty `ossKey` is left out of the
  // item.
  const item = { keyId, downloadPath, baseName, ext, destFolder, label, projectRoot, ...(ossKey ? { ossKey } : {}) };
  return isItem(item) ? item : null;
}

const isItem = (item: Record<string, unknown>): item is Record<string, unknown> & CloudDownloadItem =>
  Object.values(item).every((value) => typeof value === 'string');

interface CloudAttachment {
  item: CloudDownloadItem;
  nodeId: string;
  /** Called with the downloaded file, to link the node to it. */
  apply: (relativePath: string, kind: MediaKind) => void;
}

/** Downloads a cloud asset for a node. The node's card shows the progress. */
export async function attachCloudAsset({ item, nodeId, apply }: CloudAttachment): Promise<void> {
  const { label } = item;
  notify('info', translate('canvas.card.cloud_started', '正在下载云素材：{name}', { name: label }));
  const [requestId] = enqueueDownloads([item]);
  if (!requestId) {
    notify('error', translate('canvas.card.cloud_refused', '云素材入队失败：{name}', { name: label }));
    return;
  }
  bindNodeDownload(nodeId, requestId);
  // `finally` unbinds the node even if the wait rejects; otherwise the card would keep its
  // binding.
  const { phase, error, resultRelativePath } = await waitForTask(requestId).finally(() => unbindNodeDownload(nodeId));
  // A skipped task counts as success too, provided that it names a file.
  if ((phase !== 'done' && phase !== 'skipped') || !resultRelativePath) {
    notify('error', translate('canvas.card.cloud_failed', '云素材下载失败：{reason}', { reason: error || phase }));
    return;
  }
  apply(resultRelativePath, classifyCloudMedia(resultRelativePath));
  notify('success', translate('canvas.card.cloud_done', '云素材已就位：{name}', { name: resultRelativePath }));
}
