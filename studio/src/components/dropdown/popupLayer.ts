import { useEffect } from 'react';
import { topDialogZIndex } from '../dialog/layers.ts';
import { useWindowDocument } from '../windowDocument.ts';

const POPUP_BASE_Z_INDEX = 1200;

/** While the body has this class, title bars don't drag the window: a press on them closes the menu. */
export const OPEN_CLASS = 'has-open-dropdown';

/** Above the dialog from which a popup opens, below the next one. */
export function resolvePopupZIndex(): number {
  return Math.max(POPUP_BASE_Z_INDEX, topDialogZIndex() + 2);
}

let openLayerCount = 0;

export function useOpenPopupFlag(open: boolean): void {
  const { document } = useWindowDocument();
  useEffect(() => {
    if (!open) return undefined;
    openLayerCount += 1;
    document.body.classList.add(OPEN_CLASS);
    return () => {
      openLayerCount -= 1;
      if (openLayerCount === 0) document.body.classList.remove(OPEN_CLASS);
    };
  }, [open, document]);
}
