import { Dialog } from '@base-ui/react/dialog';
import clsx from 'clsx';
import { X } from 'lucide-react';
import {
  type KeyboardEvent as ReactKeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { raiseOverDetachedWindows } from '../detached-window/windows.ts';
import { onFirstClick, useOwnDoubleClicks } from '../doubleClick.ts';
import { IconButton } from '../StudioButton.tsx';
import { popupHost, useWindowDocument } from '../windowDocument.ts';
import { useCloseOnEscape, useDialogLayer, useIsTopDialogLayer } from './layers.ts';
import { useDialogPosition } from './position.ts';

export interface DialogWindowProps {
  title: ReactNode;
  icon?: ReactNode;
  children: ReactNode;
  /** A row under the body, mostly of buttons. */
  footer?: ReactNode;
  width?: number;
  height?: number | string;
  /** Dims and blocks the page behind, and keeps the focus inside. */
  modal?: boolean;
  maskClosable?: boolean;
  escClosable?: boolean;
  titleExtra?: ReactNode;
  ariaLabel?: string;
  /** Keeps the focus inside a dialog that isn't modal. */
  trapFocus?: boolean;
  /** False when the content brings a scrolling region of its own. */
  bodyScroll?: boolean;
  /** Asks the owner to stop rendering the dialog. */
  onClose: () => void;
  /** Remembers under this name where the dialog was dragged. */
  storageKey?: string;
  className?: string;
}

/** The movable window in which the studio shows its dialogs. */
export function DialogWindow({
  title,
  icon,
  children,
  footer,
  width = 720,
  height = 'min(640px, 84vh)',
  modal = true,
  maskClosable = true,
  escClosable = true,
  titleExtra,
  ariaLabel,
  trapFocus = false,
  bodyScroll = true,
  onClose,
  storageKey,
  className,
}: DialogWindowProps) {
  const closeLabel = useLanguage().t('common.close', '关闭');
  const { window: view, document } = useWindowDocument();
  const { zIndex, raise } = useDialogLayer();
  const isTop = useIsTopDialogLayer(zIndex);
  const windowRef = useRef<HTMLDivElement>(null);
  const { position, startDrag } = useDialogPosition(windowRef, width, storageKey);
  const [openerPath] = useState(() => pathToOpener(document.activeElement));
  const keepsFocus = modal || trapFocus;
  useOwnDoubleClicks(true);

  // If the author is in a pop-out window, a dialog of the main window would open behind it.
  useEffect(() => {
    if (view === window) raiseOverDetachedWindows();
  }, [view]);

  useCloseOnEscape(zIndex, onClose, escClosable);

  // React also reports presses in dialogs opened from this one, which have to stay above it.
  const raiseWhenPressed = ({ currentTarget, target }: MouseEvent) => {
    if (currentTarget.contains(target as Node)) raise();
  };

  // The opener gets the focus back, but only if the focus would be lost otherwise: another dialog may have it.
  const returnFocus = () => {
    const focused = document.activeElement;
    const isLost = !focused || focused === document.body || windowRef.current?.contains(focused);
    return isLost && keepsFocus && openerPath.length > 0 && (focusableNear(openerPath) ?? true);
  };

  // Keeps an Enter that closes the dialog from also clicking the opener, which has the focus by then.
  const endEnter = (event: ReactKeyboardEvent) => {
    const field = (event.target as Element).closest('input');
    if (event.key === 'Enter' && field && !field.form) event.preventDefault();
  };

  return (
    <Dialog.Root
      open
      modal={keepsFocus && isTop ? 'trap-focus' : false}
      disablePointerDismissal
      onOpenChange={(_, change) => {
        // The library doesn't close the dialog. `useCloseOnEscape` does, since it knows which dialog is on top.
        change.cancel();
        change.allowPropagation();
      }}
    >
      <Dialog.Portal container={popupHost(document)}>
        <div className={clsx('hv-layer', modal && 'is-modal')} style={{ zIndex }} onMouseDown={raiseWhenPressed}>
          {modal && (
            <div
              className="hv-mask"
              data-dialog-mask
              role="presentation"
              onMouseDown={(event) => event.preventDefault()}
              // The second click of a double click on the opener lands on this mask, and must not close the dialog.
              onClick={maskClosable ? onFirstClick(onClose) : undefined}
            />
          )}
          <Dialog.Popup
            ref={windowRef}
            className={clsx('hv-window', !bodyScroll && 'is-body-contained', className)}
            style={{ width, height, ...(position && { inset: 'auto', left: position.x, top: position.y, margin: 0 }) }}
            data-dialog-native-drag
            onKeyDown={endEnter}
            aria-modal={modal}
            aria-label={ariaLabel}
            initialFocus={keepsFocus && windowRef}
            finalFocus={returnFocus}
          >
            <div className="hv-titlebar" onPointerDown={startDrag}>
              {icon && <span className="hv-icon">{icon}</span>}
              <Dialog.Title render={<div />} className="hv-title">
                {title}
              </Dialog.Title>
              {titleExtra}
              <IconButton
                size="default"
                className="hv-close"
                label={closeLabel}
                disabled={!maskClosable && !escClosable}
                onClick={onClose}
              >
                <X />
              </IconButton>
            </div>
            <div className="hv-body">{children}</div>
            {footer && <div className="hv-footer">{footer}</div>}
          </Dialog.Popup>
        </div>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** The focused element and its ancestors. Empty if nothing is to get the focus back. */
function pathToOpener(focused: Element | null): HTMLElement[] {
  return focused?.closest('[data-gives-focus-back="false"]') ? [] : withAncestors(focused);
}

/** The element and its ancestors up to the body, which is left out. */
function withAncestors(element: Element | null): HTMLElement[] {
  if (!element || element === element.ownerDocument.body) return [];
  return [element as HTMLElement, ...withAncestors(element.parentElement)];
}

const FOCUSABLE = 'button:enabled:not([tabindex="-1"]), [tabindex="0"]';

/**
 * Finds the element that gets the focus back: the opener, or a control near it if the opener was deleted. Undefined if
 * the whole menu of the opener is gone.
 */
function focusableNear([opener, ...ancestors]: readonly HTMLElement[]): HTMLElement | undefined {
  if (!opener || opener.isConnected) return opener;
  const left = ancestors.filter(({ isConnected }) => isConnected);
  return left
    .map(
      (place) =>
        place.querySelector<HTMLElement>('[aria-current="true"]') ?? place.querySelector<HTMLElement>(FOCUSABLE),
    )
    .find((found) => found !== null) as HTMLElement | undefined;
}
