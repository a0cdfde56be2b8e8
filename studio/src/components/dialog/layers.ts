import { useCallback, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { createSignalStore } from '#studio/platform/signalStore.ts';

const DIALOG_LAYER_BASE = 100000;

/** Room above each dialog for the menus and help bubbles that belong to it. */
const LAYER_STEP = 10;

let handedOut = 0;

/** The levels of the dialogs now shown, the latest raised last. Dialogs of pop-out windows are among them. */
const openLayers = createSignalStore<readonly number[]>([]);

/** A level above every dialog so far, for overlays that stay out of the stack. */
function nextDialogZIndex(): number {
  handedOut += 1;
  return DIALOG_LAYER_BASE + LAYER_STEP * handedOut;
}

function addLayer(level: number): void {
  openLayers.set((levels) => [...levels, level]);
}

function releaseDialogLayer(level: number): void {
  openLayers.set((levels) => (levels.includes(level) ? levels.filter((open) => open !== level) : levels));
}

/** The highest open level, 0 without a dialog. */
export function topDialogZIndex(): number {
  return Math.max(0, ...openLayers.get());
}

/** Whether a dialog is the one raised last, which alone takes Escape and keeps the focus. */
export function isTopDialogLayer(level: number): boolean {
  const levels = openLayers.get();
  return levels.length === 0 || levels.at(-1) === level;
}

export function useIsTopDialogLayer(level: number): boolean {
  return useSyncExternalStore(openLayers.subscribe, () => isTopDialogLayer(level));
}

/** Holds a dialog's place in the stack while it is shown. */
export function useDialogLayer(): { zIndex: number; raise: () => void } {
  const [zIndex, setZIndex] = useState(nextDialogZIndex);
  useLayoutEffect(() => {
    addLayer(zIndex);
    return () => releaseDialogLayer(zIndex);
  }, [zIndex]);
  const raise = useCallback(() => {
    if (!isTopDialogLayer(zIndex)) setZIndex(nextDialogZIndex());
  }, [zIndex]);
  return { zIndex, raise };
}
