import { useEffect, useRef } from 'react';

/** Scrolls once to the row of a revealed file. `index` is -1 until the file is among the rows. */
export function useRevealedRow(
  rows: { scrollToIndex: (index: number, how: { align: 'center' }) => void },
  index: number,
) {
  const isDone = useRef(false);
  useEffect(() => {
    if (index < 0 || isDone.current) return undefined;
    // Waits until new rows have their height.
    const timer = setTimeout(() => {
      isDone.current = true;
      rows.scrollToIndex(index, { align: 'center' });
    }, 50);
    return () => clearTimeout(timer);
  }, [rows, index]);
}
