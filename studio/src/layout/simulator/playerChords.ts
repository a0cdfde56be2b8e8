import { useEffect } from 'react';
import { PLAYER_CHORD_SOURCE, type PlayerChordMessage } from '#core';

/** Shortcuts work on while the player in a frame has the focus: the frame gets the keys that the page inside was given. */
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
