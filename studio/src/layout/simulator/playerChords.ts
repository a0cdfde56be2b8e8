import { useEffect } from 'react';
import { PLAYER_CHORD_SOURCE, type PlayerChordMessage } from '#core';

/**
 * Passes key presses on from the player's frame, so that the studio's shortcuts work while the player has the focus.
 */
export function usePlayerChords(frame: React.RefObject<HTMLIFrameElement | null>): void {
  useEffect(() => {
    const receive = ({ data, source }: MessageEvent<Partial<PlayerChordMessage> | null>) => {
      if (source !== frame.current?.contentWindow || data?.source !== PLAYER_CHORD_SOURCE) return;
      frame.current.dispatchEvent(new KeyboardEvent('keydown', { ...data.chord, view: window, bubbles: true }));
    };
    window.addEventListener('message', receive);
    return () => window.removeEventListener('message', receive);
  }, [frame]);
}
