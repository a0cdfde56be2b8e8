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

/** The dialogs now shown, the latest raised last. */
const openLayers = createSignalStore<readonly DialogLayer[]>([]);

/** A level above every dialog so far, for overlays that stay out of the stack. */
function nextDialogZIndex(): number {
  handedOut += 1;
  return DIALOG_LAYER_BASE + LAYER_STEP * handedOut;
}

/** The highest open level, 0 without a dialog. */
export function topDialogZIndex(): number {
  return Math.max(0, ...openLayers.get().map(({ level }) => level));
}

/** A dialog of the main window speaks for the whole studio. One in a pop-out window has nothing to do with the others. */
const layersOver = (view: Window): DialogLayer[] =>
  openLayers.get().filter((layer) => layer.view === window || layer.view === view);

/** Whether a dialog has the keys that are pressed in that window. */
export const isUnderDialog = (view: Window | null): boolean => layersOver(view ?? window).length > 0;

/** Whether a dialog is the one raised last over its window, which alone takes Escape and keeps the focus. */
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
  // Whoever asks for a dialog that is open doesn't see it: its window lies behind another.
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

/** A menu or a field over the dialog takes the key first. */
export function useCloseOnEscape(level: number, onClose: () => void, isClosable = true): void {
  const { window: view } = useWindowDocument();
  useWindowKeys((event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    if (!isClosable || !isTopDialogLayer(level)) return;
    event.preventDefault();
    onClose();
  }, view);
}
