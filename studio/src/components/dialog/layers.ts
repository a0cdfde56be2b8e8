import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { raiseOverDetachedWindows } from '../detached-window/windows.ts';
import { isComposing, useWindowKeys } from '../keyboard.ts';
import { useWindowDocument } from '../windowDocument.ts';

const DIALOG_LAYER_BASE = 100000;

/** Room above each dialog for the menus and help bubbles that belong to it. */
const LAYER_STEP = 10;

let handedOut = 0;

interface DialogLayer {
  level: number;
  /** The window in which the dialog is shown. */
  view: Window;
}

/** The open dialogs in stacking order, top last. */
const openLayers = createSignalStore<readonly DialogLayer[]>([]);

/** Returns a level above every dialog so far. */
function nextDialogZIndex(): number {
  handedOut += 1;
  return DIALOG_LAYER_BASE + LAYER_STEP * handedOut;
}

/** The level of the top dialog, 0 without one. */
export function topDialogZIndex(): number {
  return Math.max(0, ...openLayers.get().map(({ level }) => level));
}

/** The dialogs over a window: its own, and those of the main window, which count for the pop-out windows too. */
const layersOver = (view: Window): DialogLayer[] =>
  openLayers.get().filter((layer) => layer.view === window || layer.view === view);

/** Whether a dialog is open over a window, so that the window's shortcuts don't run. */
export const isUnderDialog = (view: Window | null): boolean => layersOver(view ?? window).length > 0;

/** Whether a dialog is the top one over its window. Only the top dialog closes on Escape and keeps the focus. */
export function isTopDialogLayer(level: number): boolean {
  const layer = openLayers.get().find((open) => open.level === level);
  return !layer || layersOver(layer.view).at(-1) === layer;
}

export function useIsTopDialogLayer(level: number): boolean {
  return useSyncExternalStore(openLayers.subscribe, () => isTopDialogLayer(level));
}

/** How often a dialog was asked for while it was open. */
export const AskedAgain = createContext(0);

/** Holds a dialog's place in the stack while it is shown. */
export function useDialogLayer(): { zIndex: number; raise: () => void } {
  const { window: view } = useWindowDocument();
  const [zIndex, setZIndex] = useState(nextDialogZIndex);
  useLayoutEffect(() => {
    const layer = { level: zIndex, view };
    openLayers.set((layers) => [...layers, layer]);
    return () => openLayers.set((layers) => layers.filter((open) => open !== layer));
  }, [zIndex, view]);
  const askedAgain = useContext(AskedAgain);
  // A dialog that is asked for again is probably behind another window, so its own window is brought to the front.
  useEffect(() => {
    if (askedAgain === 0) return;
    if (view === window) raiseOverDetachedWindows();
    else view.focus();
  }, [askedAgain, view]);
  const raise = useCallback(() => {
    if (!isTopDialogLayer(zIndex)) setZIndex(nextDialogZIndex());
  }, [zIndex]);
  return { zIndex, raise };
}

/** Closes the dialog on Escape if it is on top, unless a menu or field in it has already used the key. */
export function useCloseOnEscape(level: number, onClose: () => void, isClosable = true): void {
  const { window: view } = useWindowDocument();
  useWindowKeys((event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    if (!isClosable || !isTopDialogLayer(level)) return;
    event.preventDefault();
    onClose();
  }, view);
}
