/**
 * Tells a drag with the right button, which moves the view, from a right click, which opens a menu. Some
 * systems send the `contextmenu` event on release, others on press. On press it is held back until the
 * release shows which of the two it is.
 */
import { useEffect } from 'react';
import { CLICK_TOLERANCE } from './flowOptions.ts';

/** Marks an element in which the right button moves the view. */
const RIGHT_DRAG_PAN_ZONE_ATTR = 'data-right-drag-pan-zone';
const RIGHT_DRAG_PAN_THRESHOLD = CLICK_TOLERANCE;
const MENU_SUPPRESS_WINDOW_MS = 500;

let origin: { x: number; y: number } | null = null;
let moved = false;
let isMenuSuppressed = false;
let suppressTimer: ReturnType<typeof setTimeout> | undefined;
/** The `contextmenu` event that came with the press. */
let heldMenu: MouseEvent | null = null;
let releasedMenu: MouseEvent | null = null;

function clearSuppression(): void {
  clearTimeout(suppressTimer);
  isMenuSuppressed = false;
}

function resetDragState(): void {
  origin = null;
  moved = false;
}

function resetAll(): void {
  resetDragState();
  clearSuppression();
  heldMenu = null;
}

function armMenuSuppression(): void {
  clearSuppression();
  isMenuSuppressed = true;
  suppressTimer = setTimeout(clearSuppression, MENU_SUPPRESS_WINDOW_MS);
}

function isInRightDragPanZone(target: EventTarget | null | undefined): boolean {
  return target instanceof Element && target.closest(`[${RIGHT_DRAG_PAN_ZONE_ATTR}]`) !== null;
}

function beginRightDragPan({ button, target, clientX, clientY }: MouseEvent): void {
  resetAll();
  if (button === 2 && isInRightDragPanZone(target)) origin = { x: clientX, y: clientY };
}

function trackRightDragPanMove({ clientX, clientY }: MouseEvent): void {
  if (origin && !moved) moved = Math.hypot(clientX - origin.x, clientY - origin.y) > RIGHT_DRAG_PAN_THRESHOLD;
}

function endRightDragPan({ button, target, clientX, clientY }: MouseEvent): void {
  if (button !== 2 || !origin) return;
  const isClick = !moved && isInRightDragPanZone(target);
  const menu = heldMenu;
  heldMenu = null;
  resetDragState();
  if (!menu) {
    if (!isClick) armMenuSuppression();
  } else if (isClick) {
    releasedMenu = new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button, clientX, clientY });
    menu.target?.dispatchEvent(releasedMenu);
  }
}

/** Whether a `contextmenu` event belongs to a drag and must be ignored. Each drag ignores only one. */
function consumeRightDragPan(target?: EventTarget | null): boolean {
  const isDrag = isMenuSuppressed || (origin !== null && (moved || !isInRightDragPanZone(target)));
  if (isDrag) clearSuppression();
  resetDragState();
  return isDrag;
}

function handleContextMenu(event: MouseEvent): void {
  if (event === releasedMenu) {
    releasedMenu = null;
    return;
  }
  const isWithPress = origin !== null && !moved && isInRightDragPanZone(event.target);
  if (isWithPress) heldMenu = event;
  if (!isWithPress && !consumeRightDragPan(event.target)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

export function installRightDragPanGuards(): () => void {
  const installed = new AbortController();
  const options = { capture: true, signal: installed.signal };
  window.addEventListener('mousedown', beginRightDragPan, options);
  window.addEventListener('mousemove', trackRightDragPanMove, options);
  window.addEventListener('mouseup', endRightDragPan, options);
  window.addEventListener('contextmenu', handleContextMenu, options);
  window.addEventListener('blur', resetAll, { signal: installed.signal });
  return () => {
    installed.abort();
    resetAll();
  };
}

const consumeRightDrag = (event?: { target: EventTarget | null } | null): boolean => consumeRightDragPan(event?.target);

export function useCanvasRightDragPan() {
  useEffect(installRightDragPanGuards, []);
  return { consumeRightDrag };
}
