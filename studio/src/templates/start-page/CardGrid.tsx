import { type ReactNode, useLayoutEffect, useRef } from 'react';

/** Lays cards out in the columns of the start page. When the card with the focus goes, its neighbour takes over. */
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
