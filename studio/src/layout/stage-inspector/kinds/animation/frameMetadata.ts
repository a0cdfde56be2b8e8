/** How many frames an animation has and how fast they pass, cached for each file. */
import { useEffect, useState } from 'react';
import type { StageEntity } from '#schema';

export interface FrameMetadata {
  totalFrames: number;
  fps: number;
}

/** Stands in until the file has been read, and if it can't be read. */
const ASSUMED: FrameMetadata = { totalFrames: 60, fps: 30 };
const PROBE_SIZE = 100;

/**
 * Shared by all users of the hook. Failed reads are not entered, so a later mount tries the file
 * again.
 */
const metadataCache = new Map<string, FrameMetadata>();

/**
 * An empty assetId also falls through to the background asset, which ?? would not allow.
 */
export const animationAssetOf = ({ animated, visual }: StageEntity): string =>
  animated?.assetId || visual.backgroundAssetId;

export function useFrameMetadata(url: string, format: 'lottie' | 'pag'): FrameMetadata {
  // The url is kept beside the result so that one file's numbers are never shown for another.
  const [read, setRead] = useState<{ url: string; metadata: FrameMetadata }>();
  useEffect(() => {
    if (!url || metadataCache.has(url)) return undefined;
    let isWanted = true;
    readFrameMetadata(url, format).then(
      (metadata) => {
        // Cached even if the component has moved on, so the work isn't lost. Only the state update
        // is skipped then.
        metadataCache.set(url, metadata);
        if (isWanted) setRead({ url, metadata });
      },
      // Only logs the failure, since the monitor shows the author that the file is broken.
      (error: unknown) => console.warn('[stage] 无法读取动效帧数:', url, error),
    );
    return () => void (isWanted = false);
  }, [url, format]);
  return (read?.url === url ? read.metadata : metadataCache.get(url)) ?? ASSUMED;
}

/**
 * Makes both numbers usable as divisors: 29.97 becomes 30 and 0.3 becomes 1.
 */
const whole = (count: number) => Math.max(1, Math.round(count));

/**
 * Lottie JSON states its frames directly, so ip 10 and op 70 give 60 without a player. Other
 * files, and responses that aren't ok, are probed.
 */
async function readFrameMetadata(url: string, format: 'lottie' | 'pag'): Promise<FrameMetadata> {
  const response = /^[^?]*\.json(\?|$)/i.test(url) ? await fetch(url) : undefined;
  if (!response?.ok) return probe(url, format);
  const { fr, ip, op } = (await response.json()) as Record<string, unknown>;
  return {
    totalFrames: whole((Number(op) || ASSUMED.totalFrames) - (Number(ip) || 0)),
    fps: whole(Number(fr) || ASSUMED.fps),
  };
}

async function probe(url: string, format: 'lottie' | 'pag'): Promise<FrameMetadata> {
  const { DotLottiePlayerAdapter, PagPlayerAdapter } = await import('#studio/layout/assets/animation/adapters.ts');
  const player = new (format === 'pag' ? PagPlayerAdapter : DotLottiePlayerAdapter)({ autoplay: false });
  try {
    await player.load(url, document.createElement('div'), PROBE_SIZE, PROBE_SIZE);
    const totalFrames = whole(player.getTotalFrames() || ASSUMED.totalFrames);
    // 90 frames over 3 seconds give 30 fps. An unknown duration counts as 2, matching the assumed
    // 60 frames at 30.
    return { totalFrames, fps: whole(totalFrames / (player.getDuration() || 2)) };
  } finally {
    player.destroy();
  }
}
