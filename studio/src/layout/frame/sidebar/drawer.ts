import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { SidebarSide } from './width.ts';

/** In step with the style sheet: windows as narrow as this have no room for two panels beside the work. */
const NARROW = '(width <= 1100px)';

function subscribe(onChange: () => void): () => void {
  const query = window.matchMedia(NARROW);
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

/**
 * In a narrow window the right panel lies over the work, from a click on its button to the next press beside it. The left one
 * stays beside the work: it follows the selection.
 */
export function useDrawer(side: SidebarSide) {
  const isNarrow = useSyncExternalStore(subscribe, () => side === 'right' && window.matchMedia(NARROW).matches);
  const [isOpen, setIsOpen] = useState(false);
  const isPressInside = useRef(false);

  useEffect(() => {
    if (!isOpen) return undefined;
    const closeUnlessInside = () => {
      if (!isPressInside.current) setIsOpen(false);
      isPressInside.current = false;
    };
    window.addEventListener('pointerdown', closeUnlessInside);
    return () => window.removeEventListener('pointerdown', closeUnlessInside);
  }, [isOpen]);

  // Menus and dialogs of the panel are inside for React, wherever they are drawn.
  const onPointerDownCapture = () => void (isPressInside.current = true);
  return { isNarrow, isOpen: isNarrow && isOpen, setIsOpen, onPointerDownCapture };
}
