import { useEffect } from 'react';
import { useWindowDocument } from './windowDocument.ts';

const CLICK_EVENTS = ['mousedown', 'mouseup', 'click', 'dblclick'] as const;

/** Keeps the second click of a double click, of which the first has closed a dialog or menu, from what lay behind it. */
export function useOwnDoubleClicks(isOpen: boolean): void {
  const { window: view } = useWindowDocument();
  useEffect(() => (isOpen ? () => swallowDoubleClick(view) : undefined), [isOpen, view]);
}

/**
 * The first click on `element` may bring something else under the pointer, as by opening a panel that pushes it aside. The second
 * one is about the same element all the same.
 */
export function keepDoubleClick(element: Element, onDoubleClick: () => void): void {
  const view = element.ownerDocument.defaultView;
  if (view) swallowDoubleClick(view, { element, onDoubleClick });
}

function swallowDoubleClick(view: Window, kept?: { element: Element; onDoubleClick: () => void }): void {
  const watching = new AbortController();
  const follow = (event: MouseEvent) => {
    // The browser counts the clicks at one place. With the next first one, the author means what is there now.
    const isOver = event.detail <= 1 || kept?.element.contains(event.target as Node);
    if (event.type === 'mousedown' && isOver) return watching.abort();
    if (event.detail <= 1) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'dblclick') kept?.onDoubleClick();
  };
  for (const type of CLICK_EVENTS) view.addEventListener(type, follow, { capture: true, signal: watching.signal });
}
