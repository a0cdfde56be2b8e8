import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useRef } from 'react';

interface RowsInViewProps<Row> {
  rows: readonly Row[];
  /** In pixels, with the gap to the next row. */
  rowHeight?: number;
  children: (row: Row) => ReactNode;
}

/** A long list of rows in a scrolling box. Only the rows near the view are drawn. */
export function RowsInView<Row>({ rows, rowHeight = 24, children }: RowsInViewProps<Row>) {
  const list = useRef<HTMLDivElement>(null);
  const above = list.current ? list.current.offsetTop - list.current.parentElement!.offsetTop : 0;
  const inView = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current?.parentElement ?? null,
    estimateSize: () => rowHeight,
    scrollMargin: above,
    overscan: 4,
  });
  const shown = inView.getVirtualItems();
  const paddingTop = (shown[0]?.start ?? above) - above;
  return (
    <div ref={list} className="flex-none" style={{ height: inView.getTotalSize(), paddingTop }}>
      {shown.map(({ index }) => children(rows[index]!))}
    </div>
  );
}
