import { isWindowsOverlay, useWindowControlsWidth } from '#studio/components/windowControls.ts';

/** The width of the system's window buttons until the real one is known. */
const WINDOWS_BUTTONS_WIDTH = 112;

/** The room at the right end of the bar that the system's window buttons take, where it is the window's title bar as well. */
export function useWindowButtonsRoom(): number {
  const isOverlay = isWindowsOverlay();
  const measured = useWindowControlsWidth(isOverlay);
  return isOverlay ? (measured ?? WINDOWS_BUTTONS_WIDTH) : 0;
}
