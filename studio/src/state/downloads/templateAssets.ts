/** Shows each template file that the main process downloads as a row of the download list. */
import { errorText } from '#studio/platform/errorText.ts';
import { beginExternalDownload, updateExternalDownload } from './external.ts';

export interface TemplateAssetBatch {
  batchId: string;
  /** The id with which the transfer is started. */
  requestId: string;
  /** The label of the single row that is shown when the transfer fails before its first file. */
  fallbackLabel: string;
  /** Links each row to its file. Only for files that are downloaded into the open work. */
  attachResultRelativePath?: boolean;
}

/** Runs the transfer and shows a row for each of its files. Returns the transfer's result or throws its error. */
export async function trackTemplateAssets<Result>(
  { batchId, requestId, fallbackLabel, attachResultRelativePath }: TemplateAssetBatch,
  transfer: () => Promise<Result>,
): Promise<Result> {
  const seen = new Set<string>();
  const active = new Set<string>();
  const unsubscribe = globalThis.vantoroDesktop?.templates.onDownloadProgress((event) => {
    const { assetPath: path, assetState: phase = 'downloading', assetError, assetTotalBytes: totalBytes = 0 } = event;
    if (event.requestId !== requestId || !path) return;
    const id = `${batchId}:${path}`;
    if (!seen.has(id)) {
      seen.add(id);
      active.add(id);
      const slash = path.lastIndexOf('/');
      beginExternalDownload(id, {
        label: path.slice(slash + 1),
        destDirRelative: path.slice(0, Math.max(0, slash)),
        totalBytes,
        ...(attachResultRelativePath && { resultRelativePath: path }),
      });
    }
    if (phase !== 'downloading') active.delete(id);
    const failure = phase === 'error' && assetError && { error: errorText(assetError) };
    updateExternalDownload(id, { phase, completedBytes: event.assetCompletedBytes ?? 0, totalBytes, ...failure });
  });

  try {
    const result = await transfer();
    for (const id of active) updateExternalDownload(id, { phase: 'done' });
    return result;
  } catch (error) {
    if (seen.size === 0) {
      active.add(`${batchId}:batch`);
      beginExternalDownload(`${batchId}:batch`, { label: fallbackLabel });
    }
    for (const id of active) updateExternalDownload(id, { phase: 'error', error: errorText(error) });
    throw error;
  } finally {
    unsubscribe?.();
  }
}
