// The stills of cards are made by the main process, which reads more formats than the player can show.
import { useEffect, useState } from 'react';
import { createQueues } from '#studio/platform/queue.ts';
import { probeVideo } from '#studio/state/media/durationProbe.ts';
import { registerThumbnailClearHandler } from '#studio/state/media/thumbnails.ts';

/**
 * Addresses of videos that the page can play. All others are checked anew each time, since transcoding may have
 * replaced them.
 */
const decodable = new Set<string>();
registerThumbnailClearHandler(() => decodable.clear());

const inTurn = createQueues();

/**
 * Whether the video is sound but the player can't show it: its sound plays, or the main process has made a still of it. Videos
 * are looked at one at a time.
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
