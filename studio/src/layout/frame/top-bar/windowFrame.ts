import { isWindowsOverlay, useWindowControlsWidth } from '#studio/components/windowControls.ts';

/** The width of the system's window buttons until the real one is known. */
const WINDOWS_BUTTONS_WIDTH = 112;

/** The width that the system's window buttons cover at the right end of the top bar, if they lie over the page. */
export function useWindowButtonsRoom(): number {
  const isOverlay = isWindowsOverlay();
  const measured = useWindowControlsWidth(isOverlay);
  return isOverlay ? (measured ?? WINDOWS_BUTTONS_WIDTH) : 0;
}
