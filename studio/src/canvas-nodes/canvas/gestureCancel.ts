import { chordFromEvent } from '#studio/state/shortcuts/chords.ts';

/**
 * Cancels a drag when Escape or Ctrl+Z is pressed, without undoing an earlier edit. The graph library can't
 * cancel a drag, so it is told that the button was released. `cancel` runs first, and has to make sure that
 * the release changes nothing.
 */
export function cancelByKey(cancel: () => void, signal: AbortSignal): void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' && chordFromEvent(event) !== 'Primary+Z') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    cancel();
    document.dispatchEvent(new MouseEvent('mouseup', { bubbles: true, view: window }));
  };
  window.addEventListener('keydown', onKeyDown, { capture: true, signal });
}
