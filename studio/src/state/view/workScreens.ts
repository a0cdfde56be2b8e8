/** Leads the author to one of the work's own screens, in the panel that holds them. */
export type WorkScreen = 'start' | 'good' | 'bad';

export const WORK_SCREENS_PANEL_ID = 'builtin.panel.screens';
const FOCUS_EVENT = 'vts:focus-work-screen';

let pendingScreen: WorkScreen | null = null;

export function focusWorkScreen(screen: WorkScreen): void {
  if (typeof window === 'undefined') return;
  // The panel may have to be opened first: it then asks for the screen.
  pendingScreen = screen;
  window.dispatchEvent(new CustomEvent('vts:open-left-panel', { detail: { panelId: WORK_SCREENS_PANEL_ID } }));
  window.dispatchEvent(new CustomEvent(FOCUS_EVENT));
}

/** Takes the wanted screen, so that it counts once. */
export function consumePendingWorkScreen(): WorkScreen | null {
  const screen = pendingScreen;
  pendingScreen = null;
  return screen;
}

export function subscribeWorkScreenFocus(listener: () => void): () => void {
  window.addEventListener(FOCUS_EVENT, listener);
  return () => window.removeEventListener(FOCUS_EVENT, listener);
}
