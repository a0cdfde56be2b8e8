import type { PointerEvent } from 'react';

/** Whether an event hit the shutter. The library has to ignore such a press, since the shutter closes the menu. */
export const isShutter = (target: EventTarget | null): boolean =>
  Boolean((target as Partial<Element> | null)?.classList?.contains('popup-shutter'));

/**
 * An invisible layer between an open menu and the page, so that a press anywhere closes the menu, also over frames and
 * over regions that drag the window. A press on the trigger of another menu opens that menu.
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
    // Menus open on `mousedown`, so that event is sent to the trigger once the open menu has gone.
    requestAnimationFrame(() =>
      below?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true, clientX, clientY })),
    );
  };
  return (
    <div className="popup-shutter" aria-hidden style={{ zIndex }} onPointerDown={press} onWheel={() => onDismiss()} />
  );
}
