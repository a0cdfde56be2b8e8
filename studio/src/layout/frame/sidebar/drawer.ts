import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { usePanelRequest } from './panels.ts';
import type { SidebarSide } from './width.ts';

/** Windows this narrow have no room for two panels beside the work. `workbench.css` has the same limit. */
const NARROW = '(width <= 1100px)';

function subscribe(onChange: () => void): () => void {
  const query = window.matchMedia(NARROW);
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

/**
 * In a narrow window the right panel lies over the work: a click on its button or a request from elsewhere opens it, a
 * press outside closes it. The left panel stays beside the work, since it follows the selection.
 */
export function useDrawer(side: SidebarSide) {
  const isNarrow = useSyncExternalStore(subscribe, () => side === 'right' && window.matchMedia(NARROW).matches);
  const [isOpen, setIsOpen] = useState(false);
  const panel = useRef<HTMLDivElement>(null);
  usePanelRequest(`vts:open-${side}-panel`, () => setIsOpen(true));

  useEffect(() => {
    if (!isOpen) return undefined;
    const closeUnlessInside = ({ target }: PointerEvent) => {
      // Menus and dialogs aren't in the page's root element. They may belong to the panel, so presses there don't count.
      const root = panel.current?.closest('body > *');
      if (root?.contains(target as Node) && !panel.current!.contains(target as Node)) setIsOpen(false);
    };
    window.addEventListener('pointerdown', closeUnlessInside);
    return () => window.removeEventListener('pointerdown', closeUnlessInside);
  }, [isOpen]);

  return { isNarrow, isOpen: isNarrow && isOpen, setIsOpen, panel };
}
