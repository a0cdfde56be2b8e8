/** The only file that imports the grid library. `timeline.css` styles the library's elements. */
import { Timeline, type TimelineState } from '@xzdarcy/react-timeline-editor';
import '@xzdarcy/react-timeline-editor/dist/react-timeline-editor.css';
import {
  type CSSProperties,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
} from 'react';
import { clamp } from '#core';
import { openDocument } from '#studio/state/document/openWork.ts';
import type { StageTransportController } from '../session/transport.ts';
import { followPlayhead } from './cursor.ts';
import { formatRulerTime, type TimelineBlock, type TimelineRow, TRIGGER_ROW_HEIGHT } from './model.ts';
import { type GridScroll, START_LEFT, TRAILING_PADDING } from './useZoom.ts';

interface GridProps {
  ref: Ref<GridScroll>;
  /** The rows, which must belong to the grid alone: the library writes into them. */
  rows: TimelineRow[];
  /** The row of the selected sticker, which is scrolled into view. */
  selectedRowId: string | undefined;
  duration: number;
  scaleWidth: number;
  room: number;
  transport: StageTransportController;
  renderBlock: (block: TimelineBlock, row: TimelineRow) => ReactNode;
  onPressBlock: (entityId: string) => void;
  onDragBlock: (block: TimelineBlock, start: number, end: number) => void;
  onDropBlock: (block: TimelineBlock, start: number, end: number) => void;
  /** Called for a press outside the stickers' blocks. `timeAt` turns a window position into a time. */
  onPressGround: (press: PointerEvent, timeAt: (clientX: number) => number) => void;
}

/** Clamps a drag to the grid, since past its sides the library stops quick drags short of the start or end. */
function holdInside(grid: HTMLElement): void {
  const { left, right } = grid.getBoundingClientRect();
  const pressed = new AbortController();
  const hold = (event: globalThis.PointerEvent) => {
    const clientX = clamp(event.clientX, left + 1, right - 1);
    if (clientX === event.clientX) return;
    event.stopImmediatePropagation();
    const { pointerId, pointerType, isPrimary, buttons, clientY } = event;
    const held = { pointerId, pointerType, isPrimary, buttons, clientX, clientY, bubbles: true, cancelable: true };
    event.target!.dispatchEvent(new PointerEvent(event.type, held));
  };
  window.addEventListener('pointermove', hold, { capture: true, signal: pressed.signal });
  for (const type of ['pointerup', 'pointercancel'])
    window.addEventListener(type, () => pressed.abort(), { capture: true, signal: pressed.signal });
}

/**
 * Fakes a press on the document. The library remembers the elements of the first and the last press, so without fake
 * ones it would keep a closed work in memory.
 */
function pressNothing(): void {
  for (const pointerType of ['mouse', 'touch', 'pen'])
    for (const type of ['pointerdown', 'pointerup']) document.dispatchEvent(new PointerEvent(type, { pointerType }));
}

/** Ignores presses in a menu: an artificial press beside the menu would close it before it gets the author's press. */
function prepareFirstPress({ target }: globalThis.PointerEvent): void {
  if (target instanceof Element && target.closest('[data-base-ui-portal]')) return;
  window.removeEventListener('pointerdown', prepareFirstPress, true);
  pressNothing();
}

window.addEventListener('pointerdown', prepareFirstPress, true);
let pressedWork = openDocument.work;
openDocument.subscribe(() => {
  if (openDocument.work === pressedWork) return;
  pressedWork = openDocument.work;
  pressNothing();
});

const NO_EFFECTS = {};
const ROWS = '.timeline-editor-edit-area .ReactVirtualized__Grid';

const heightOf = (rows: TimelineRow[]) => rows.reduce((sum, { rowHeight = TRIGGER_ROW_HEIGHT }) => sum + rowHeight, 0);

export function Grid({
  ref,
  rows,
  selectedRowId,
  duration,
  scaleWidth,
  room,
  transport,
  renderBlock,
  ...on
}: GridProps) {
  const root = useRef<HTMLDivElement>(null);
  const library = useRef<TimelineState>(null);
  const cursor = useRef<HTMLDivElement>(null);
  const scrollLeft = useRef(0);
  useImperativeHandle(ref, () => ({
    getScrollLeft: () => scrollLeft.current,
    setScrollLeft: (pixels) => {
      library.current!.setScrollLeft(pixels);
      scrolled(pixels);
    },
    canScrollRows: () => {
      const { scrollHeight, clientHeight } = root.current!.querySelector(ROWS)!;
      return scrollHeight > clientHeight + 1;
    },
  }));

  function scrolled(pixels: number): void {
    scrollLeft.current = pixels;
    cursor.current?.style.setProperty('translate', `${-pixels}px`);
  }
  // The library draws all its rows again whenever its own cursor moves, so the playhead is drawn here.
  const moveCursor = useEffectEvent((seconds: number) => {
    // The clock can still tick between the cursor's removal and the end of the subscription.
    if (cursor.current) cursor.current.style.transform = `translateX(${START_LEFT + seconds * scaleWidth}px)`;
  });
  useEffect(() => followPlayhead(transport, (seconds) => moveCursor(seconds)), [transport, scaleWidth]);

  const showRow = useEffectEvent((rowId: string) => {
    const index = rows.findIndex(({ id }) => id === rowId);
    const [top, bottom] = [heightOf(rows.slice(0, index)), heightOf(rows.slice(0, index + 1))];
    const list = root.current!.querySelector(ROWS);
    if (list) list.scrollTop = clamp(list.scrollTop, bottom - list.clientHeight, top);
  });
  useEffect(() => {
    if (!selectedRowId) return undefined;
    // Waits for a frame, since the library draws new rows a moment later.
    const frame = requestAnimationFrame(() => showRow(selectedRowId));
    return () => cancelAnimationFrame(frame);
  }, [selectedRowId]);

  function press(event: PointerEvent): void {
    const target = event.target as HTMLElement;
    if (event.button !== 0) return;
    const block = target.closest('.timeline-editor-action')?.querySelector<HTMLElement>('[data-timeline-entity]');
    if (block) {
      // Puts the library's own hidden cursor at the playhead, so that dragged blocks snap there.
      library.current!.setTime(transport.getTime());
      holdInside(root.current!);
      return on.onPressBlock(block.dataset.timelineEntity!);
    }
    const { offsetX, offsetY } = event.nativeEvent;
    if (target.matches(ROWS) && (offsetX >= target.clientWidth || offsetY >= target.clientHeight)) return;
    const { left } = root.current!.getBoundingClientRect();
    on.onPressGround(event, (clientX) => (clientX - left + scrollLeft.current - START_LEFT) / scaleWidth);
  }

  type Step = { action: TimelineBlock; start: number; end: number };
  const drag = ({ action, start, end }: Step) => on.onDragBlock(action, start, end);
  const drop = ({ action, start, end }: Step) => on.onDropBlock(action, start, end);
  const seconds = Math.ceil(Math.max(duration + TRAILING_PADDING / scaleWidth, (room - START_LEFT) / scaleWidth));
  return (
    <div
      ref={root}
      className="timeline-grid"
      style={{ '--rows-height': `${heightOf(rows)}px` } as CSSProperties}
      onPointerDown={press}
    >
      <Timeline
        ref={library}
        editorData={rows}
        effects={NO_EFFECTS}
        scale={1}
        scaleSplitCount={5}
        scaleWidth={scaleWidth}
        startLeft={START_LEFT}
        minScaleCount={seconds}
        maxScaleCount={seconds}
        rowHeight={TRIGGER_ROW_HEIGHT}
        dragLine
        autoReRender={false}
        getActionRender={renderBlock}
        getScaleRender={(value) => formatRulerTime(value, scaleWidth)}
        onChange={() => false}
        onScroll={(scroll: { scrollLeft: number }) => scrolled(scroll.scrollLeft)}
        onActionMoving={drag}
        onActionResizing={drag}
        onActionMoveEnd={drop}
        onActionResizeEnd={drop}
        onDoubleClickAction={(_event: MouseEvent, { action }) => transport.seek(action.start)}
      />
      <div ref={cursor} className="timeline-cursor" />
    </div>
  );
}
