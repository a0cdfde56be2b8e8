/** Shows one of the work's own screens (start, good ending, bad ending) in the panel that contains them. */
export type WorkScreen = 'start' | 'good' | 'bad';

export const WORK_SCREENS_PANEL_ID = 'builtin.panel.screens';
const FOCUS_EVENT = 'vts:focus-work-screen';

let pendingScreen: WorkScreen | null = null;

export function focusWorkScreen(screen: WorkScreen): void {
  if (typeof window === 'undefined') return;
  // A panel that isn't open yet reads the pending screen when it opens.
  pendingScreen = screen;
  window.dispatchEvent(new CustomEvent('vts:open-left-panel', { detail: { panelId: WORK_SCREENS_PANEL_ID } }));
  window.dispatchEvent(new CustomEvent(FOCUS_EVENT));
}

/** Returns the requested screen and clears the request, so that it is shown only once. */
export function consumePendingWorkScreen(): WorkScreen | null {
  const screen = pendingScreen;
  pendingScreen = null;
  return screen;
}

export function subscribeWorkScreenFocus(listener: () => void): () => void {
  window.addEventListener(FOCUS_EVENT, listener);
  return () => window.removeEventListener(FOCUS_EVENT, listener);
}
