import { useEffect } from 'react';
import { useWindowDocument } from './windowDocument.ts';

/** For a click that brings something else under the pointer, such as the next row: it isn't what a second click is meant for. */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail }: { detail: number }): void => {
    if (detail <= 1) act();
  };

const CLICK_EVENTS = ['mousedown', 'mouseup', 'click', 'dblclick'] as const;

/** Keeps the second click of a double click, of which the first has closed a dialog or menu, from what lay behind it. */
export function useOwnDoubleClicks(isOpen: boolean): void {
  const { window: view } = useWindowDocument();
  useEffect(() => (isOpen ? () => swallowDoubleClick(view) : undefined), [isOpen, view]);
}

/**
 * Called with the first click on `element`. That may bring something else under the pointer, as by opening a panel that pushes the
 * element aside; the second one is about the element all the same.
 */
export function awaitDoubleClick(element: Element, onDoubleClick: () => void): void {
  const view = element.ownerDocument.defaultView;
  if (view) swallowDoubleClick(view, { element, onDoubleClick });
}

function swallowDoubleClick(view: Window, awaited?: { element: Element; onDoubleClick: () => void }): void {
  const watching = new AbortController();
  let press: MouseEvent | undefined;
  const follow = (event: MouseEvent) => {
    // The browser counts the clicks at one place. With the next first one, the author means what is there now.
    if (event.type === 'mousedown' && event.detail <= 1) return watching.abort();
    if (event.detail <= 1) return;
    if (!awaited?.element.contains(event.target as Node)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (event.type === 'mousedown') press = event;
    // A press that has dragged the element away ends in a "dblclick" too.
    if (event.type === 'dblclick' && press && isAtOnePlace(press, event)) awaited?.onDoubleClick();
  };
  for (const type of CLICK_EVENTS) view.addEventListener(type, follow, { capture: true, signal: watching.signal });
}

const isAtOnePlace = (a: MouseEvent, b: MouseEvent): boolean =>
  Math.hypot(a.screenX - b.screenX, a.screenY - b.screenY) < 5;
