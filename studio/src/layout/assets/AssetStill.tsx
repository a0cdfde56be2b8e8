/** The thumbnail of a film or picture, on cards and in rows. */
import { type ReactNode, useEffect, useState } from 'react';
import { type KnownFile, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import { useLoadFailure } from '#studio/state/files/missingFiles.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { type MediaThumbnailDetails, useMediaThumbnailDetails } from '#studio/state/media/thumbnails.ts';
import type { FsFile } from './fsTree.ts';

/** The facts about a file that its thumbnail needs. */
export type StillFile = KnownFile & Pick<FsFile, 'mtimeMs' | 'cloudPending'>;

export const ROW_STILL_WIDTH = 180;

/** How long a row or card must be mounted before it requests its thumbnail, so that quick scrolling requests none. */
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
  /** Stands in for the thumbnail until it is loaded, and when it can't be shown. */
  children: ReactNode;
}

export function AssetStill({ file, still: { url, loading }, children }: AssetStillProps) {
  const [hasFailed, onError] = useLoadFailure(url);
  if (!url || loading || hasFailed) return children;
  const media = { src: url, className: 'asset-still', draggable: false, onError };
  // A film that isn't downloaded yet has no thumbnail, so the video element shows its first frame.
  if (file.cloudPending && matchesKindExtension(file, 'videos')) {
    return <video muted playsInline preload="metadata" {...media} />;
  }
  return <img alt="" loading="lazy" decoding="async" {...media} />;
}
