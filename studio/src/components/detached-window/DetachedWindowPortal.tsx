import clsx from 'clsx';
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useMemo, useState } from 'react';
import { createPortal } from 'react-dom';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { Notices } from '../notice.tsx';
import { type WindowDocument, WindowDocumentContext } from '../windowDocument.ts';
import { markScroll, moveContainerPreservingScroll, type ScrollMemory, settleStyles } from './scroll.ts';
import { acquireDetachedWindow, type DetachedWindowHandle, releaseDetachedWindow } from './windows.ts';

const MAX_SCROLL_MARKS = 256;

export interface DetachedWindowPortalProps {
  windowId: string;
  title: string;
  detached: boolean;
  /** Called when the pop-out window was closed or could not be opened. */
  onRequestClose: () => void;
  defaultWidth?: number;
  defaultHeight?: number;
  /** The element that holds the panel in the main window. */
  inlineSlot?: Element | null;
  children: ReactNode;
}

/** Shows a panel in the main window or in a pop-out window. When it moves, it keeps its state and scroll positions. */
export function DetachedWindowPortal({
  windowId,
  title,
  detached,
  onRequestClose,
  defaultWidth = 420,
  defaultHeight = 760,
  inlineSlot,
  children,
}: DetachedWindowPortalProps) {
  const [{ container, memory, popOut }] = useState(createContainer);
  const handle = useSignalStore(popOut);
  const shownIn = detached ? handle : null;

  const requestClose = useEffectEvent(() => onRequestClose());
  const moveInto = useEffectEvent((child: DetachedWindowHandle) => {
    moveContainerPreservingScroll(container, child.document.body, memory);
    nameWindow(child, title);
  });

  useLayoutEffect(() => {
    if (!detached) return undefined;
    const acquired = acquireDetachedWindow(windowId, { width: defaultWidth, height: defaultHeight });
    if (!acquired) {
      requestClose();
      return undefined;
    }
    const forgetClose = acquired.onUserClose(() => requestClose());
    const onLoaded = () => moveInto(acquired);
    acquired.window.addEventListener('DOMContentLoaded', onLoaded);
    let isHeld = true;
    const show = () => isHeld && popOut.set(acquired);
    const styles = settleStyles(acquired.document);
    if (styles) void styles.then(show);
    else show();
    return () => {
      isHeld = false;
      forgetClose();
      acquired.window.removeEventListener('DOMContentLoaded', onLoaded);
      popOut.set(null);
      releaseDetachedWindow(windowId, acquired.window);
    };
  }, [detached, windowId, defaultWidth, defaultHeight, popOut]);

  const host = detached ? shownIn?.document.body : inlineSlot;
  useLayoutEffect(() => {
    if (host) moveContainerPreservingScroll(container, host, memory);
  }, [host, container, memory]);
  useLayoutEffect(() => () => container.remove(), [container]);

  useEffect(() => {
    if (shownIn) nameWindow(shownIn, title);
  }, [shownIn, title]);

  const windowDocument = useMemo<WindowDocument>(() => shownIn ?? { window, document }, [shownIn]);
  return createPortal(
    <WindowDocumentContext value={windowDocument}>
      <div className={clsx('hv-detached-root', shownIn && 'is-detached')}>
        {shownIn && (
          <div className="hv-detached-titlebar">
            <span className="hv-detached-title">{title}</span>
          </div>
        )}
        <div className="hv-detached-content">{children}</div>
        {/* The pop-out shows notices itself, since the main window may lie behind it. */}
        {shownIn && <Notices />}
      </div>
    </WindowDocumentContext>,
    container,
  );
}

function nameWindow({ document }: DetachedWindowHandle, title: string): void {
  document.title = title;
}

/** Creates the element that moves between the windows, and records the scroll positions in it. */
function createContainer() {
  const container = document.createElement('div');
  container.className = 'hv-detached-container';
  const memory: ScrollMemory = new Map();
  const remember = ({ target }: Event) => {
    // Elements that are in no document report scroll positions of 0.
    if (!container.isConnected) return;
    memory.set(target as Element, markScroll(target as Element));
    if (memory.size <= MAX_SCROLL_MARKS) return;
    for (const el of memory.keys()) if (!container.contains(el)) memory.delete(el);
  };
  container.addEventListener('scroll', remember, { capture: true, passive: true });
  return { container, memory, popOut: createSignalStore<DetachedWindowHandle | null>(null) };
}
