import clsx from 'clsx';
import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { shownPanels } from '#studio/registries/signals/trackers.ts';
import { ActivityBar, type ActivityBarProps } from './ActivityBar.tsx';
import { useDrawer } from './drawer.ts';
import { limitWidth, useSidebarWidth, type WidthLimits } from './width.ts';

export interface SidebarShellProps extends ActivityBarProps, Partial<WidthLimits> {
  /** The active panel. */
  children: ReactNode;
  showActivityBar?: boolean;
  /** The width until the author chooses another. */
  contentWidth?: number;
  storageKey?: string;
  /** The project for which the width is remembered. */
  projectRoot?: string | null;
  /**
   * Whether the active panel is about the canvas's selected nodes. Their shortcuts, except for deleting and
   * duplicating, then also work while the panel has the focus.
   */
  isOfCanvas?: boolean;
}

/** The activity bar at the window's edge, and beside it the active panel with a handle to change its width. */
export function SidebarShell({
  side,
  items,
  activeId,
  collapsed,
  onPick,
  children,
  showActivityBar = true,
  contentWidth = 300,
  storageKey = `halvenor:sidebar-width:${side}`,
  minWidthPercent = 10,
  maxWidthPercent = 40,
  projectRoot,
  isOfCanvas = false,
}: SidebarShellProps) {
  const { width, setWidth, storeWidth } = useSidebarWidth({ side, storageKey, contentWidth, projectRoot });
  const drawer = useDrawer(side);
  const isHidden = collapsed || (drawer.isNarrow && !drawer.isOpen);
  const shownId = isHidden ? null : (activeId ?? null);
  useEffect(() => {
    shownPanels[side].set(shownId);
    return () => shownPanels[side].set(null);
  }, [side, shownId]);
  const pick = (id: string) => {
    drawer.setIsOpen(isHidden || id !== activeId);
    // In a narrow window a click on the active panel's button only hides or shows the panel, which stays mounted.
    if (!drawer.isNarrow || collapsed || id !== activeId) onPick(id);
  };
  const limits = { minWidthPercent, maxWidthPercent };
  if (items.length === 0) return null;
  return (
    <div ref={drawer.panel} className={clsx('sidebar', `is-${side}`, drawer.isOpen && 'is-over')}>
      {showActivityBar && <ActivityBar {...{ side, items, activeId }} collapsed={isHidden} onPick={pick} />}
      {!collapsed && activeId && (
        <>
          <div
            ref={keepFocus}
            className="sidebar-content"
            style={{ width }}
            // Gets the focus when a click hits no control. Else the next Delete would remove what is selected on the
            // canvas.
            tabIndex={-1}
            data-own-keys={isOfCanvas ? undefined : true}
          >
            <ViewBoundary key={activeId}>{children}</ViewBoundary>
          </div>
          <ResizeHandle {...{ side, width, limits }} onResize={setWidth} onResized={storeWidth} />
        </>
      )}
    </div>
  );
}

/**
 * Focuses the panel when the focused button was removed or disabled, as by its own click. Else nothing would have the
 * focus, and the next Delete would remove what is selected on the canvas.
 */
function keepFocus(panel: HTMLDivElement | null): () => void {
  const keep = ({ target }: FocusEvent) =>
    queueMicrotask(() => {
      const { isConnected, disabled } = target as HTMLButtonElement;
      if ((!isConnected || disabled) && document.activeElement === document.body) panel?.focus({ preventScroll: true });
    });
  panel?.addEventListener('focusout', keep);
  return () => panel?.removeEventListener('focusout', keep);
}

const KEY_STEP = 16;

interface ResizeHandleProps {
  side: SidebarShellProps['side'];
  width: number;
  limits: WidthLimits;
  onResize: (width: number) => void;
  onResized: (width: number) => void;
}

function ResizeHandle({ side, width, limits, onResize, onResized }: ResizeHandleProps) {
  const { t } = useLanguage();
  const drag = useRef<{ x: number; width: number }>(null);
  const growth = side === 'left' ? 1 : -1;
  const label = t('sidebar.resize', '拖拽调整宽度');

  const start = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    // Until the button is released, all pointer events go to the handle.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, width };
  };
  const move = ({ clientX }: PointerEvent) => {
    if (!drag.current) return;
    onResize(limitWidth(drag.current.width + growth * (clientX - drag.current.x), window.innerWidth, limits));
  };
  const end = () => {
    if (drag.current && drag.current.width !== width) onResized(width);
    drag.current = null;
  };
  const step = (event: KeyboardEvent) => {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!direction) return;
    event.preventDefault();
    // The canvas moves its nodes with the same keys.
    event.stopPropagation();
    onResized(limitWidth(width + growth * direction * KEY_STEP, window.innerWidth, limits));
  };
  return (
    <div
      className={clsx('sidebar-handle', `is-${side}`)}
      // Hides the handle in screenshots of the skin preview, whose edge it covers.
      data-preview-capture-helper="true"
      role="separator"
      tabIndex={0}
      title={label}
      aria-label={label}
      aria-orientation="vertical"
      aria-valuenow={Math.round(width)}
      onMouseDown={(event) => event.preventDefault()}
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={end}
      onKeyDown={step}
    />
  );
}
