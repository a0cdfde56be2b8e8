/** The small picture of a film or an image, on cards and in rows. */
import { type ReactNode, useEffect, useState } from 'react';
import { type KnownFile, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import { useLoadFailure } from '#studio/state/files/missingFiles.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { type MediaThumbnailDetails, useMediaThumbnailDetails } from '#studio/state/media/thumbnails.ts';
import type { FsFile } from './fsTree.ts';

/** What has to be known of a file to show its still. */
export type StillFile = KnownFile & Pick<FsFile, 'mtimeMs' | 'cloudPending'>;

export const ROW_STILL_WIDTH = 180;

/** Files that only fly by while the list is scrolled ask for nothing. */
export const DWELL_MS = 100;

export function useAssetStill(projectRoot: string, file: StillFile, width: number): MediaThumbnailDetails {
  const [hasStayed, setHasStayed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setHasStayed(true), DWELL_MS);
    return () => clearTimeout(timer);
  }, []);
  const isVideo = matchesKindExtension(file, 'videos');
  const isWanted = hasStayed && (isVideo || matchesKindExtension(file, 'images'));
  const address = isWanted ? projectAssetUrl(projectRoot, file.relativePath) : '';
  const still = useMediaThumbnailDetails(projectRoot, file.relativePath, address, width, isWanted, file.mtimeMs);
  // ffmpeg reports the duration of one frame for a picture.
  return isVideo ? still : { ...still, duration: 0 };
}

interface AssetStillProps {
  file: StillFile;
  still: MediaThumbnailDetails;
  /** Stands in until there is a picture, and for one that can't be shown. */
  children: ReactNode;
}

export function AssetStill({ file, still: { url, loading }, children }: AssetStillProps) {
  const [hasFailed, onError] = useLoadFailure(url);
  if (!url || loading || hasFailed) return children;
  const media = { src: url, className: 'asset-still', draggable: false, onError };
  // No still can be made of a film that is not here yet: it shows its own first frame.
  if (file.cloudPending && matchesKindExtension(file, 'videos')) {
    return <video muted playsInline preload="metadata" {...media} />;
  }
  return <img alt="" loading="lazy" decoding="async" {...media} />;
}
