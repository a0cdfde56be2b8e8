import { PLAYER_CHORD_SOURCE, type PlayerChordMessage } from '#core';
import type { StudioLink } from './studioLink.ts';

/**
 * Sends key presses on this page to the studio if they may be its shortcuts, such as Ctrl+S or Escape. In a stage trial
 * any key is sent, since the timeline's shortcuts need no Ctrl.
 */
export function relayChords(studio: StudioLink, page: Window): void {
  page.addEventListener('keydown', (event) => {
    const { key, code, ctrlKey, metaKey, shiftKey, altKey } = event;
    const isText = (event.target as Element).closest?.('input, textarea, [contenteditable]');
    const isOfTimeline = page.location.hash.includes('/stage-preview/') && !event.repeat;
    const isOfStudio = ctrlKey || metaKey || altKey || /^(?:F\d+|Escape)$/.test(key);
    if (isText || event.defaultPrevented || !(isOfStudio || isOfTimeline)) return;
    const message: PlayerChordMessage = {
      source: PLAYER_CHORD_SOURCE,
      chord: { key, code, ctrlKey, metaKey, shiftKey, altKey },
    };
    studio.post({ ...message });
  });
}
