const DIALOGS = '[role=dialog], [role=alertdialog]';
const STOPS = ':is(button, input, select, textarea, summary, a[href], [tabindex]):not(:disabled, [tabindex="-1"])';

/** Keeps the Tab key within the topmost dialog, so that the keyboard can't reach the page under it. */
export function keepFocusInDialog(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return;
  const dialog = [...document.querySelectorAll(DIALOGS)].findLast((one) => one.getClientRects().length > 0);
  if (!dialog) return;
  const stops = [...dialog.querySelectorAll<HTMLElement>(STOPS)].filter((stop) => stop.getClientRects().length > 0);
  if (event.shiftKey) stops.reverse();
  const focused = document.activeElement;
  if (dialog.contains(focused) && focused !== stops.at(-1) && !focused!.matches('.view-frame')) return;
  event.preventDefault();
  stops[0]?.focus();
}

/** Focuses an element that has appeared, unless the focus is outside this page, such as in the studio around it. */
export function takeFocus(element: HTMLElement): void {
  if (document.hasFocus()) element.focus({ preventScroll: true });
}
