/** Tells which cards of the glow gallery are drawn, and which one moves by itself. */
import { type RefObject, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';

const PREVIEW_SPOTLIGHT_MS = 3000;

/** The index of the first visible card from `start` on, wrapping round; -1 if there is none. */
export function nextVisibleIndex(order: readonly string[], visible: ReadonlySet<string>, start: number): number {
  const count = order.length;
  for (let step = 0; step < count; step += 1) {
    // The second remainder brings a negative start into range: -1 in a list of five gives 4. An
    // empty list never gets here and yields -1.
    const index = (((start + step) % count) + count) % count;
    if (visible.has(order[index]!)) return index;
  }
  return -1;
}

/**
 * Returns the id of the one card that moves, or undefined when switched off or when no card is on
 * the screen. The cursor is only where the search starts, so if its card scrolls away, the next
 * visible one takes over at once without waiting for the timer.
 */
export function useSpotlight(
  order: readonly string[],
  onScreen: ReadonlySet<string>,
  isOn: boolean,
): string | undefined {
  const [cursor, setCursor] = useState(0);
  const index = nextVisibleIndex(order, onScreen, cursor);
  // An effect event reads the latest order and visible set, so scrolling does not restart the
  // interval. With cards 1 and 3 of five visible, the index goes from 1 to 3 and wraps back to 1.
  // If none is visible, -1 becomes 0.
  const moveOn = useEffectEvent(() => setCursor(Math.max(0, nextVisibleIndex(order, onScreen, index + 1))));
  useEffect(() => {
    if (!isOn) return undefined;
    const timer = setInterval(moveOn, PREVIEW_SPOTLIGHT_MS);
    return () => clearInterval(timer);
  }, [isOn]);
  return isOn ? order[index] : undefined;
}

/** Watches which cards are on the screen, and which were ever near the gallery's view. `data-card` is a card's id. */
export function useCardsInView(gallery: RefObject<HTMLElement | null>) {
  const [near, setNear] = useState<ReadonlySet<string>>(new Set());
  const [onScreen, setOnScreen] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    const root = gallery.current!;
    // Copies the set before changing it, because React would skip a state update that returns the
    // same object.
    const seen = (before: ReadonlySet<string>, entries: IntersectionObserverEntry[]) => {
      const ids = new Set(before);
      for (const { target, isIntersecting } of entries)
        ids[isIntersecting ? 'add' : 'delete'](target.getAttribute('data-card')!);
      return ids;
    };
    // The first observer drops entries that leave, so `near` only grows and a card once reached
    // stays in it. The second also removes cards, and having no root it measures against the
    // viewport.
    const observers = [
      new IntersectionObserver(
        (entries) =>
          setNear((ids) =>
            seen(
              ids,
              entries.filter(({ isIntersecting }) => isIntersecting),
            ),
          ),
        {
          root,
          rootMargin: '80px 0px',
        },
      ),
      new IntersectionObserver((entries) => setOnScreen((ids) => seen(ids, entries)), { threshold: [0, 0.01] }),
    ];
    // Cards are looked up once, when the effect runs, so they must already be in the gallery by
    // then.
    for (const card of root.querySelectorAll('[data-card]')) observers.forEach((observer) => observer.observe(card));
    return () => observers.forEach((observer) => observer.disconnect());
  }, [gallery]);
  return { near, onScreen };
}

/**
 * Defined outside the hook so that its identity is stable; a new function on each render would
 * make React subscribe again.
 */
function subscribeVisibility(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener);
  return () => document.removeEventListener('visibilitychange', listener);
}

export const useIsInForeground = (): boolean => useSyncExternalStore(subscribeVisibility, () => !document.hidden);
