import type { PointerEvent } from 'react';

interface PointerDrag {
  /** Called with the distance from the press, in screen pixels. */
  move: (dx: number, dy: number, event: globalThis.PointerEvent) => void;
  end: (isReleased: boolean) => void;
  /** Called on Escape during the drag. When absent, the key is left to other views. */
  takeBack?: () => void;
}

/** The number of running drags that Escape can cancel. */
let takeable = 0;

/** Whether Escape belongs to a running drag. Views that get the key before the drag must check this. */
export const isEscapeOfDrag = ({ key }: KeyboardEvent): boolean => key === 'Escape' && takeable > 0;

/** Follows the pointer from a press to its release, even outside the pressed element and after its removal. */
export function followPointer(press: PointerEvent, { move, end, takeBack }: PointerDrag): void {
  const { pointerId, clientX, clientY } = press;
  press.currentTarget.setPointerCapture(pointerId);
  const listening = new AbortController();
  const hear = (event: globalThis.PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    if (event.type === 'pointermove') return move(event.clientX - clientX, event.clientY - clientY, event);
    listening.abort();
    end(event.type === 'pointerup');
  };
  for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const)
    window.addEventListener(type, hear, listening);
  if (!takeBack) return;
  takeable++;
  listening.signal.addEventListener('abort', () => takeable--);
  const hearKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    listening.abort();
    takeBack();
  };
  window.addEventListener('keydown', hearKey, { capture: true, signal: listening.signal });
}
