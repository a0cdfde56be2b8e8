import { useEffect } from 'react';
import { topDialogZIndex } from '../dialog/layers.ts';
import { useWindowDocument } from '../windowDocument.ts';

const POPUP_BASE_Z_INDEX = 1200;

/** While the body has this class, title bars don't drag the window: a press on them closes the menu. */
export const OPEN_CLASS = 'has-open-dropdown';

/** The level of a new menu: above the dialog that opens it, below the next dialog. */
export function resolvePopupZIndex(): number {
  return Math.max(POPUP_BASE_Z_INDEX, topDialogZIndex() + 2);
}

/** How many open menus and popovers set the class in each window. */
const openLayerCounts = new WeakMap<Document, number>();

export function useOpenPopupFlag(open: boolean): void {
  const { document } = useWindowDocument();
  useEffect(() => {
    if (!open) return undefined;
    const count = (change: number) => {
      const openCount = (openLayerCounts.get(document) ?? 0) + change;
      openLayerCounts.set(document, openCount);
      document.body.classList.toggle(OPEN_CLASS, openCount > 0);
    };
    count(1);
    return () => count(-1);
  }, [open, document]);
}
