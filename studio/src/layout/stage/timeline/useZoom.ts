import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { clamp } from '#core';
import { draggedBlock } from './blocks.tsx';

/** The limits of the zoom, in pixels for each second. */
const MIN_SCALE_WIDTH = 24;
const MAX_SCALE_WIDTH = 640;
/** Pixels before time 0. The paddings below are pixels after the stage's end. */
export const START_LEFT = 12;
const FIT_PADDING = 24;
export const TRAILING_PADDING = 80;

const ZOOM_STEP = 1.25;
const WHEEL_STEP = 1.0018;

export interface GridScroll {
  getScrollLeft: () => number;
  setScrollLeft: (pixels: number) => void;
  canScrollRows: () => boolean;
}

const held = (scaleWidth: number) => clamp(scaleWidth, MIN_SCALE_WIDTH, MAX_SCALE_WIDTH);

/** The timeline's zoom. Within its limits it fits the stage into the container, until the author zooms. */
export function useTimelineWheelZoom(
  container: RefObject<HTMLElement | null>,
  grid: RefObject<GridScroll | null>,
  duration: number,
) {
  const [room, setRoom] = useState(0);
  const [chosen, setChosen] = useState<{ scaleWidth: number; scrollLeft: number } | null>(null);
  const fitted = room > 0 ? held(Math.max(40, room - START_LEFT - FIT_PADDING) / duration) : 80;
  const scaleWidth = chosen?.scaleWidth ?? fitted;
  const scrollTo = (pixels: number) =>
    grid.current?.setScrollLeft(
      clamp(pixels, 0, Math.max(0, START_LEFT + duration * scaleWidth + TRAILING_PADDING - room)),
    );

  // Runs once the grid has its new width, since the old width would limit the scrolling.
  const restoreScroll = useEffectEvent(scrollTo);
  useLayoutEffect(() => restoreScroll(chosen?.scrollLeft ?? 0), [chosen]);

  /** Zooms in or out. The time that is `x` pixels into the container stays in place. */
  function zoomBy(factor: number, x: number): void {
    const time = (grid.current!.getScrollLeft() + x - START_LEFT) / scaleWidth;
    const next = held(scaleWidth * factor);
    setChosen({ scaleWidth: next, scrollLeft: time * next - (x - START_LEFT) });
  }

  const turnWheel = useEffectEvent((event: WheelEvent) => {
    const { deltaX, deltaY, ctrlKey, metaKey, shiftKey, buttons } = event;
    // No zooming or scrolling during a drag: its distance is measured with the zoom and scroll position at its start.
    if (buttons > 0 || draggedBlock.get()) return event.preventDefault();
    const isZoom = ctrlKey || metaKey;
    const isSideways = Math.abs(deltaX) > Math.abs(deltaY);
    if (!isZoom && !isSideways && !shiftKey && grid.current!.canScrollRows()) return;
    event.preventDefault();
    if (isZoom) zoomBy(WHEEL_STEP ** -deltaY, event.clientX - container.current!.getBoundingClientRect().left);
    else scrollTo(grid.current!.getScrollLeft() + (isSideways ? deltaX : deltaY));
  });
  useEffect(() => {
    const element = container.current!;
    const size = new ResizeObserver(() => setRoom(element.clientWidth));
    const listener = (event: WheelEvent) => turnWheel(event);
    size.observe(element);
    element.addEventListener('wheel', listener, { passive: false });
    return () => {
      size.disconnect();
      element.removeEventListener('wheel', listener);
    };
  }, [container]);

  return {
    room,
    scaleWidth,
    zoomPercent: Math.round((scaleWidth / fitted) * 100),
    zoomIn: () => zoomBy(ZOOM_STEP, START_LEFT),
    zoomOut: () => zoomBy(1 / ZOOM_STEP, START_LEFT),
    fitToWindow: () => (chosen ? setChosen(null) : scrollTo(0)),
  };
}

export type TimelineZoom = ReturnType<typeof useTimelineWheelZoom>;
