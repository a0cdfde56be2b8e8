import { useEffect, useState } from 'react';
import { isMac, isWindowsOverlay, useWindowControlsWidth } from '#studio/components/windowControls.ts';

const MAC_BUTTONS_WIDTH = 80;
/** The width of the system's window buttons until the real one is known. */
const WINDOWS_BUTTONS_WIDTH = 112;

/** The room that the system's window buttons take at either end of the bar, which is the window's title bar as well. */
export function useWindowButtonsRoom(): { left: number; right: number } {
  const isFullscreen = useIsFullscreen();
  const isOverlay = isWindowsOverlay();
  const measured = useWindowControlsWidth(isOverlay);
  return {
    left: isMac() && !isFullscreen ? MAC_BUTTONS_WIDTH : 0,
    right: isOverlay ? (measured ?? WINDOWS_BUTTONS_WIDTH) : 0,
  };
}

function useIsFullscreen(): boolean {
  const [isFullscreen, setIsFullscreen] = useState(false);
  useEffect(() => {
    const desktop = globalThis.vantoroDesktop;
    if (!desktop || !isMac()) return undefined;
    let hasChanged = false;
    const unsubscribe = desktop.onFullscreenChange((next) => {
      hasChanged = true;
      setIsFullscreen(next);
    });
    desktop.isFullscreen().then(
      (first) => hasChanged || setIsFullscreen(first),
      () => undefined,
    );
    return () => {
      hasChanged = true;
      unsubscribe();
    };
  }, []);
  return isFullscreen;
}
