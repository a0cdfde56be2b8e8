import { useCallback, useEffect, useRef } from 'react';

/** How long the handles stay marked, so that the pointer can get from the card to one of them. */
const HIDE_DELAY_MS = 180;

/** Marks the card while the pointer is on or near it. The attribute is set on the element, without a React render. */
export function useHandleHoverGrace() {
  const rootRef = useRef<HTMLDivElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const onMouseLeave = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => rootRef.current?.removeAttribute('data-handles-hover'), HIDE_DELAY_MS);
  }, []);
  const onMouseEnter = useCallback(() => {
    clearTimeout(timer.current);
    rootRef.current?.setAttribute('data-handles-hover', 'true');
    // React reports no leave when the button under the pointer is removed, as after the choice of a video.
    rootRef.current?.addEventListener('mouseleave', onMouseLeave, { once: true });
  }, [onMouseLeave]);
  return { rootRef, onMouseEnter, onMouseLeave };
}

export function endHandleHover(canvas: Element): void {
  for (const card of canvas.querySelectorAll('[data-handles-hover]')) card.removeAttribute('data-handles-hover');
}

type Side = 'left' | 'right' | 'bottom';
const LEFT_AND_RIGHT: readonly Side[] = ['left', 'right'];

/**
 * Invisible strips along the outside of a card. Being part of the card, they keep it hovered while the pointer
 * is on the way to a handle.
 */
export function HandleHoverCorridor({ sides = LEFT_AND_RIGHT }: { sides?: readonly Side[] }) {
  return sides.map((side) => (
    <div key={side} className={`sn-handle-corridor sn-handle-corridor-${side} nodrag`} aria-hidden />
  ));
}
