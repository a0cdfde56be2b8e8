import type { StarChartPoint } from '#core';

const GRID = 20;
export const snapToGrid = (length: number): number => Math.round(length / GRID) * GRID;

interface Hand {
  /** `by`: how far the pointer is from where the drag began, in pixels of the chart. */
  move(by: StarChartPoint): void;
  drop(): void;
}

/** Follows the drag of a part of the chart, such as a node or region, while the chart itself stays still. */
export function followHand(event: PointerEvent, scaleNow: () => number, hand: Hand): void {
  if (event.button !== 0) return;
  event.stopPropagation();
  const element = event.currentTarget as HTMLElement;
  const end = new AbortController();
  const { signal } = end;
  const follow = ({ clientX, clientY }: PointerEvent) =>
    hand.move({ x: (clientX - event.clientX) / scaleNow(), y: (clientY - event.clientY) / scaleNow() });
  const drop = () => {
    end.abort();
    hand.drop();
  };
  element.setPointerCapture(event.pointerId);
  element.addEventListener('pointermove', follow, { signal });
  element.addEventListener('pointerup', drop, { signal });
  element.addEventListener('pointercancel', drop, { signal });
}
