import { useEffect } from 'react';
import { useWindowDocument } from './windowDocument.ts';

const CLICK_EVENTS = ['mousedown', 'mouseup', 'click', 'dblclick'] as const;

/** Keeps the second click of a double click, of which the first has closed a dialog or menu, from what lay behind it. */
export function useOwnDoubleClicks(isOpen: boolean): void {
  const { window: view } = useWindowDocument();
  useEffect(() => (isOpen ? () => swallowDoubleClick(view) : undefined), [isOpen, view]);
}

function swallowDoubleClick(view: Window): void {
  const watching = new AbortController();
  const follow = (event: MouseEvent) => {
    // The browser counts the clicks at one place. With the next first one, the author means what is there now.
    if (event.type === 'mousedown' && event.detail <= 1) return watching.abort();
    if (event.detail <= 1) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of CLICK_EVENTS) view.addEventListener(type, follow, { capture: true, signal: watching.signal });
}
