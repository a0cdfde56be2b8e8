import { useEffect } from 'react';
import { useWindowDocument } from './windowDocument.ts';

/** Ignores the second click of a double click, since the first may bring another button under the pointer. */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail }: { detail: number }): void => {
    if (detail <= 1) act();
  };

const CLICK_EVENTS = ['mousedown', 'mouseup', 'click', 'dblclick'] as const;

/** If the first click of a double click closes a dialog or menu, keeps the second from hitting what is below. */
export function useOwnDoubleClicks(isOpen: boolean): void {
  const { window: view } = useWindowDocument();
  useEffect(() => (isOpen ? () => swallowDoubleClick(view) : undefined), [isOpen, view]);
}

/**
 * Detects a double click even if the first click moves the element away, as by opening a panel beside it. Call this on
 * the first click.
 */
export function awaitDoubleClick(element: Element, onDoubleClick: () => void): void {
  const view = element.ownerDocument.defaultView;
  if (view) swallowDoubleClick(view, { element, onDoubleClick });
}

function swallowDoubleClick(view: Window, awaited?: { element: Element; onDoubleClick: () => void }): void {
  const watching = new AbortController();
  let press: MouseEvent | undefined;
  const follow = (event: MouseEvent) => {
    // A `detail` of 1 is a new click, not a second one. It is meant for what is there now, so the watch ends.
    if (event.type === 'mousedown' && event.detail <= 1) return watching.abort();
    if (event.detail <= 1) return;
    if (!awaited?.element.contains(event.target as Node)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (event.type === 'mousedown') press = event;
    // Dragging the element away with the second press ends in a "dblclick" too.
    if (event.type === 'dblclick' && press && isAtOnePlace(press, event)) awaited?.onDoubleClick();
  };
  for (const type of CLICK_EVENTS) view.addEventListener(type, follow, { capture: true, signal: watching.signal });
}

const isAtOnePlace = (a: MouseEvent, b: MouseEvent): boolean =>
  Math.hypot(a.screenX - b.screenX, a.screenY - b.screenY) < 5;
