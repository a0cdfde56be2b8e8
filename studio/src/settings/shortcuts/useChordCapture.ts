/*
 * Waits for a key press on behalf of one shortcut row and hands the chord to the caller. The
 * toggle function sets the pending capture, and a keydown listener on the window either completes
 * it, drops it or keeps waiting.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { isComposing } from '#studio/components/keyboard.ts';
import { useWindowDocument } from '#studio/components/windowDocument.ts';
import { chordFromEvent } from '#studio/state/shortcuts/chords.ts';
import { isKeyOfField } from '#studio/state/shortcuts/dispatch.ts';

export interface Capture {
  actionId: string;
  mode: 'append' | 'replace';
}

/** Records the next chord for one row at a time. Starting the same capture again cancels it. */
export function useChordCapture(onChord: (capture: Capture, chord: string) => void) {
  const { window: view } = useWindowDocument();
  const [capture, setCapture] = useState<Capture | null>(null);

  // An effect event sees the latest capture and onChord, so the listener need not be added again
  // when they change.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!capture || isComposing(event)) return;
    const target = event.target as Partial<Element>;
    // Keys typed in a field or outside the settings end the wait and keep their normal effect. The
    // target may be no element, hence the optional closest.
    if (isKeyOfField(event) || !target.closest?.('[role="dialog"], .shortcut-card')) return setCapture(null);
    // Escape is caught too, since it would close the window.
    event.preventDefault();
    event.stopPropagation();
    const chord = chordFromEvent(event);
    // No chord yet, as when Shift is pressed alone: the wait goes on.
    if (!chord) return;
    setCapture(null);
    if (event.key !== 'Escape') onChord(capture, chord);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    // Listens in the capture phase, to get the key before handlers further down the page.
    view.addEventListener('keydown', listener, true);
    return () => view.removeEventListener('keydown', listener, true);
  }, [view]);

  const toggle = (next: Capture) =>
    setCapture(capture?.actionId === next.actionId && capture.mode === next.mode ? null : next);
  return [capture, toggle] as const;
}
