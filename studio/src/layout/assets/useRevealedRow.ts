import { useEffect, useRef } from 'react';

/** Scrolls to a revealed file once it is among the rows, and then leaves the scrolling to the author. -1 while it is not. */
export function useRevealedRow(
  rows: { scrollToIndex: (index: number, how: { align: 'center' }) => void },
  index: number,
) {
  const isDone = useRef(false);
  useEffect(() => {
    if (index < 0 || isDone.current) return undefined;
    // Rows that have just appeared get their height first.
    const timer = setTimeout(() => {
      isDone.current = true;
      rows.scrollToIndex(index, { align: 'center' });
    }, 50);
    return () => clearTimeout(timer);
  }, [rows, index]);
}
