import { type ReactNode, useLayoutEffect, useRef } from 'react';

/** Arranges cards in the start page's columns. If the focused card is removed, a neighbour gets the focus. */
export function CardGrid({ children }: { children: ReactNode }) {
  const gridRef = useRef<HTMLDivElement>(null);
  const focusedIndex = useRef<number | null>(null);

  useLayoutEffect(() => {
    const cards = gridRef.current!.children;
    if (focusedIndex.current === null || document.activeElement !== document.body) return;
    cards[Math.min(focusedIndex.current, cards.length - 1)]?.querySelector('button')?.focus();
  });

  return (
    <div
      ref={gridRef}
      className="start-page-grid"
      onFocus={({ target }) => {
        const cards = [...gridRef.current!.children];
        focusedIndex.current = cards.findIndex((card) => card.contains(target));
      }}
      onBlur={() => void (focusedIndex.current = null)}
    >
      {children}
    </div>
  );
}
