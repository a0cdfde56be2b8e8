import { chordFromEvent } from '#studio/state/shortcuts/chords.ts';

/**
 * Escape or Ctrl+Z in the middle of a drag takes it back, and no earlier edit. The flow component knows no such thing: it is
 * told that the button was released, after `cancel` has seen to it that nothing follows from that.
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
