import type { PointerEvent } from 'react';

/** A press on the shutter is its own business, also where others watch for presses outside a menu. */
export const isShutter = (target: EventTarget | null): boolean =>
  Boolean((target as Partial<Element> | null)?.classList?.contains('popup-shutter'));

/**
 * Lies between an open menu and the page, so that a press anywhere closes the menu, also over frames and over regions
 * that drag the window. A press on the trigger of another menu opens that one.
 */
export function PopupShutter({ zIndex, onDismiss }: { zIndex: number; onDismiss: () => void }) {
  const press = (event: PointerEvent<HTMLDivElement>) => {
    event.preventDefault();
    const shutter = event.currentTarget;
    const { clientX, clientY } = event;
    shutter.style.pointerEvents = 'none';
    const below = shutter.ownerDocument.elementFromPoint(clientX, clientY);
    shutter.style.pointerEvents = '';
    onDismiss();

    const trigger = below?.closest('[data-dropdown-trigger]');
    if (!trigger || trigger.querySelector('[data-popup-open]')) return;
    // Menus open on the press, so the press is what has to be passed on, once this menu has gone.
    requestAnimationFrame(() =>
      below?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true, clientX, clientY })),
    );
  };
  return (
    <div className="popup-shutter" aria-hidden style={{ zIndex }} onPointerDown={press} onWheel={() => onDismiss()} />
  );
}
