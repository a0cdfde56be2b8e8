// Finds videos that the browser can't decode. They may have a still, since the main process reads more formats.
import { useEffect, useState } from 'react';
import { createQueues } from '#studio/platform/queue.ts';
import { probeVideo } from '#studio/state/media/durationProbe.ts';
import { registerThumbnailClearHandler } from '#studio/state/media/thumbnails.ts';

/** Addresses of videos that the page can play. Others are checked again each time, as they may have been transcoded. */
const decodable = new Set<string>();
registerThumbnailClearHandler(() => decodable.clear());

const inTurn = createQueues();

/**
 * Whether the video file is intact but the browser can't show its picture. It is intact if its length can
 * be read or the main process has made a still of it. Videos are checked one at a time.
 */
export function useIsUndecodable(address: string, isWanted: boolean, hasStill: boolean): boolean {
  const [isUndecodable, setIsUndecodable] = useState(false);
  useEffect(() => {
    if (!isWanted) return undefined;
    let isShown = true;
    void inTurn('probes', async () => {
      if (!isShown || decodable.has(address)) return;
      const probe = await probeVideo(address);
      if (probe?.hasPicture) decodable.add(address);
      setIsUndecodable(probe?.hasPicture === false && (probe.seconds > 0 || hasStill));
    });
    return () => void (isShown = false);
  }, [address, isWanted, hasStill]);
  return isUndecodable;
}
