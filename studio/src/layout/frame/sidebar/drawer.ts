import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { SidebarSide } from './width.ts';

/** Windows this narrow have no room for two panels beside the work. `workbench.css` has the same limit. */
const NARROW = '(width <= 1100px)';

function subscribe(onChange: () => void): () => void {
  const query = window.matchMedia(NARROW);
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

/**
 * In a narrow window the right panel lies over the work: a click on its button opens it, a press outside closes it. The
 * left panel stays beside the work, since it follows the selection.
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

  // Presses in the panel's menus and dialogs count as inside, since React reports them here too.
  const onPointerDownCapture = () => void (isPressInside.current = true);
  return { isNarrow, isOpen: isNarrow && isOpen, setIsOpen, onPointerDownCapture };
}
