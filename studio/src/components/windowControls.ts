import { useEffect, useState } from 'react';

/** The browser API for a title bar that the page draws, with the system's window buttons on top. */
interface WindowControlsOverlay extends EventTarget {
  getTitlebarAreaRect: () => DOMRect;
}

const overlayOf = ({ windowControlsOverlay }: Navigator & { windowControlsOverlay?: WindowControlsOverlay }) =>
  windowControlsOverlay;

export const isMac = (): boolean => navigator.userAgent.includes('Macintosh');

export const isWindowsOverlay = (): boolean =>
  !isMac() && Boolean(globalThis.vantoroDesktop) && Boolean(overlayOf(navigator));

/** The width of the system's buttons, kept up to date. */
export function useWindowControlsWidth(isOverlay: boolean): number | undefined {
  const [width, setWidth] = useState<number>();
  useEffect(() => {
    const overlay = isOverlay ? overlayOf(navigator) : undefined;
    if (!overlay) return undefined;
    const measure = () => {
      const free = overlay.getTitlebarAreaRect();
      // The free width is 0 where the system draws the title bar; its buttons don't lie over the page then.
      setWidth(free.width && Math.max(0, Math.ceil(window.innerWidth - free.x - free.width)));
    };
    measure();
    const listening = new AbortController();
    overlay.addEventListener('geometrychange', measure, listening);
    window.addEventListener('resize', measure, listening);
    return () => listening.abort();
  }, [isOverlay]);
  return width;
}
