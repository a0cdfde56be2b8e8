/*
 * Renders one cloud asset as a row with a thumbnail or a file icon, a hover card and a download
 * button. Its preview action requests an address and opens the file from there, while a drag
 * carries the download order as JSON. `useThumbnail` and the preview both read addresses from the
 * cache in `previews.ts`, so each first has it filled and then looks the address up.
 */
import { Download } from 'lucide-react';
import { type DragEvent, type MouseEvent, useEffect, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { enqueueDownloads } from '#studio/state/downloads/queue.ts';
import { formatMediaDuration } from '#studio/state/media/formatMedia.ts';
import { previewRemote } from '#studio/state/view/preview.ts';
import { DWELL_MS } from '../AssetStill.tsx';
import { getFileIconUrl } from '../fileIcons.ts';
import { RowIcon } from '../FolderTrees.tsx';
import type { useAssetHoverPreview } from '../useAssetHoverPreview.ts';
import { rowAction, treeItem } from './CloudFolderRow.tsx';
import { previewRelPathFor } from './destinations.ts';
import { kindOfType } from './listing.ts';
import { fetchPreviewUrls, getCachedPreviewUrl, invalidatePreviewCache, prefetchThumbs } from './previews.ts';
import type { AssetRow } from './rows.ts';

interface LeafRowProps {
  row: AssetRow;
  top: number;
  hover: ReturnType<typeof useAssetHoverPreview>;
}

/** The asset that was clicked last. Answers may arrive in another order, so only the answer for this asset is shown. */
let lastClicked = '';

async function showInPreview({ id, source, item }: AssetRow, download: () => void): Promise<void> {
  lastClicked = id;
  // A failed request is reported but doesn't end the function, so an address that is already
  // cached can still be shown.
  await fetchPreviewUrls(source, [item.id], 'preview').catch((error: Error) => notify('error', error));
  const address = getCachedPreviewUrl(source, item.id, 'preview');
  if (address && lastClicked === id) previewRemote(previewRelPathFor(item), address, download);
}

export function CloudAssetLeafRow({ row, top, hover }: LeafRowProps) {
  const { t } = useLanguage();
  const { label, sourceLabel, item, toDownload } = row;
  const name = previewRelPathFor(item);
  const duration = formatMediaDuration(item.durationSec ?? 0);
  const { url, renew } = useThumbnail(row);
  const download = () => void enqueueDownloads([toDownload()]);

  function preview(): void {
    hover.cancelHoverPreview();
    void showInPreview(row, download);
  }

  function startDrag({ dataTransfer }: DragEvent): void {
    hover.cancelHoverPreview();
    const kind = kindOfType(item.type);
    dataTransfer.effectAllowed = 'copy';
    dataTransfer.setData('text/vts-cloud-asset', JSON.stringify(toDownload()));
    // The kind is a type of its own because a target can't read the data before the drop. No
    // `text/vts-asset-id` is set, so `VideoAssetPicker` ignores this drag.
    if (kind) dataTransfer.setData(`text/vts-asset-kind-${kind}`, '1');
  }

  const showCard = (event: MouseEvent<HTMLElement>) =>
    url && hover.onHover(event, { name, relativePath: sourceLabel }, url);
  // The picture itself isn't draggable, so that the browser drags the row with the data from
  // `startDrag`.
  const still = { src: url ?? '', className: 'asset-still', draggable: false, onError: renew };
  return (
    <div
      {...treeItem({ ...row, top }, preview)}
      draggable
      onDragStart={startDrag}
      onMouseEnter={showCard}
      onMouseLeave={hover.onLeave}
    >
      <span className="asset-row-sign">
        {!url && <RowIcon src={getFileIconUrl(name)} />}
        {url &&
          (item.type === 'video' ? (
            <video muted playsInline preload="metadata" {...still} />
          ) : (
            <img alt="" {...still} />
          ))}
      </span>
      <span className="asset-row-name">{label}</span>
      {duration && <small>{duration}</small>}
      <IconButton label={t('left_sidebar.resources.cloud_download', '下载到本地')} onClick={rowAction(download)}>
        <Download />
      </IconButton>
    </div>
  );
}

/**
 * Loads the row's thumbnail. An address that fails has probably expired, so another one is requested, but only once.
 */
function useThumbnail(row: AssetRow) {
  // The timer reads the row through this ref. As a dependency, a new row object would restart the
  // wait.
  const latest = useLatest(row);
  const { source, item } = row;
  const hasPicture = item.type === 'image' || item.type === 'video';
  // An address that is already cached shows at once, without the delay below.
  const [url, setUrl] = useState(hasPicture ? getCachedPreviewUrl(source, item.id) : null);
  const [failures, setFailures] = useState(0);
  useEffect(() => {
    // The first failure sets the count to 1 and allows another request. A second one sets it to 2,
    // which ends the attempts and leaves the file icon.
    if (!hasPicture || url || failures > 1) return undefined;
    // A row that is removed before the delay ends, as in fast scrolling, clears its timer and
    // requests nothing.
    const timer = setTimeout(async () => {
      const asked = latest.current;
      await prefetchThumbs(asked.source, [asked.item]);
      setUrl(getCachedPreviewUrl(asked.source, asked.item.id));
    }, DWELL_MS);
    return () => clearTimeout(timer);
  }, [hasPicture, url, failures, latest]);
  const renew = () => {
    // The failed address has to leave the cache first, or the next lookup could return it again.
    invalidatePreviewCache(source, item.id);
    setUrl(null);
    setFailures(failures + 1);
  };
  return { url, renew };
}
