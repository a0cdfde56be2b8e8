import { onScopeDispose, type Ref, shallowRef, watchEffect } from 'vue';
import type { PloqScreenOrientation } from '#schema';

/**
 * Whether a touch screen is held upright for a landscape work, or the other way round. The page is then turned by 90°.
 */
export function useQuarterTurn(orientation: () => PloqScreenOrientation | undefined): Ref<boolean> {
  const isTurned = shallowRef(false);
  const touch = matchMedia('(pointer: coarse)');
  const upright = matchMedia('(orientation: portrait)');
  const look = () => {
    const wanted = orientation();
    isTurned.value = touch.matches && wanted !== undefined && upright.matches !== (wanted === 'portrait');
  };
  watchEffect(look);
  for (const query of [touch, upright]) query.addEventListener('change', look);
  onScopeDispose(() => {
    for (const query of [touch, upright]) query.removeEventListener('change', look);
  });
  return isTurned;
}

interface ClientPoint {
  clientX: number;
  clientY: number;
}

const isOnTurnedPage = (element: Element) => element.closest('.is-turned') !== null;

/** Where a pointer is on an element, also on a page that was turned. */
export function pointOn(element: Element, { clientX, clientY }: ClientPoint): { x: number; y: number } {
  const { left, top, right } = element.getBoundingClientRect();
  return isOnTurnedPage(element) ? { x: clientY - top, y: right - clientX } : { x: clientX - left, y: clientY - top };
}

/** Where a part of an element is on it, also on a page that was turned. */
export function boxOn(element: Element, part: Element | Range) {
  const { left, top, right, bottom } = part.getBoundingClientRect();
  const a = pointOn(element, { clientX: left, clientY: top });
  const b = pointOn(element, { clientX: right, clientY: bottom });
  return { left: a.x, right: b.x, top: Math.min(a.y, b.y), bottom: Math.max(a.y, b.y) };
}

/** How far a pointer has moved along the axes of the page, which may be turned. */
export function pointerWay(element: Element, from: ClientPoint, to: ClientPoint): { x: number; y: number } {
  const [x, y] = [to.clientX - from.clientX, to.clientY - from.clientY];
  return isOnTurnedPage(element) ? { x: y, y: -x } : { x, y };
}
