import { computed, onMounted, onUnmounted, type ShallowRef, shallowRef } from 'vue';
import type { StarChartPoint, StarChartRect } from '#core';
import { pointOn } from '../../shell/orientation.ts';

const LEAST = 0.2;
const MOST = 2.5;
const STEP = 1.25;
/** A press that moves by less than this doesn't drag the sheet, but clicks what lies under it. */
const DRAG_THRESHOLD = 5;

/** The height that is kept free for the bar above the sheet, in em. */
const HEAD = 4.6;
/** The text size in pixels for which sheets are made. */
const USUAL_TEXT = 14;

/** One of `stops` always reaches this many pixels into the frame. */
const IN_VIEW = 60;

const AREA_STEP = 600;

const clampScale = (scale: number) => Math.min(MOST, Math.max(LEAST, scale));

interface PanZoomEvents {
  onZoom(scale: number): void;
  /** Called when the size of the frame changes, and once at the beginning. */
  onResize(): void;
}

interface View extends StarChartPoint {
  scale: number;
}

/**
 * Moves and scales a large sheet within its frame: by hand, by wheel and by two fingers. `stops` lie on the sheet, with
 * `x` and `y` for their centres; one of them always stays in view.
 */
export function usePanZoom(
  frame: Readonly<ShallowRef<HTMLElement | null>>,
  stops: () => readonly StarChartRect[],
  events: PanZoomEvents,
) {
  const room = shallowRef({ width: 0, height: 0, head: 0 });
  /** How much larger than usual the text is on this screen. */
  const enlargement = computed(() => room.value.head / HEAD / USUAL_TEXT);
  /** The view that drags and commands ask for, even if it would show nothing of the sheet. */
  const wanted = shallowRef<View>({ x: 0, y: 0, scale: 1 });
  const view = computed(() => keepInView(wanted.value, stops(), room.value));
  /** Whether a move is animated. Commands are, drags aren't. */
  const isGliding = shallowRef(false);
  const pointers = new Map<number, StarChartPoint>();
  let isDragging = false;

  function move(next: View, glides: boolean): void {
    isGliding.value = glides;
    const hasZoomed = next.scale !== wanted.value.scale;
    wanted.value = next;
    if (hasZoomed) events.onZoom(next.scale);
  }

  /** Scales the sheet around the point `at`, which stays where it is. */
  function scaleAt(at: StarChartPoint, factor: number, glides = false): void {
    const { x, y, scale } = view.value;
    const next = clampScale(scale * factor);
    const part = next / scale;
    move({ x: at.x - (at.x - x) * part, y: at.y - (at.y - y) * part, scale: next }, glides);
  }

  const size = () => ({ width: room.value.width, height: room.value.height - room.value.head });
  const middle = () => ({ x: size().width / 2, y: room.value.head + size().height / 2 });

  /** Scales the whole sheet into the frame, unless it is too large. */
  function fit({ x, y, width, height }: StarChartRect, most = 1, glides = true): void {
    const inner = size();
    if (width <= 0 || inner.width <= 0) return;
    const scale = clampScale(Math.min(inner.width / width, inner.height / height, most));
    const centre = middle();
    move({ x: centre.x - (x + width / 2) * scale, y: centre.y - (y + height / 2) * scale, scale }, glides);
  }

  /** Scrolls a point to the centre, but never beyond the sheet's edges. */
  function show(point: StarChartPoint, scale: number, sheet: StarChartRect): void {
    const { width, height } = size();
    const place = (at: number, from: number, length: number, room: number) =>
      length * scale < room
        ? room / 2 - (from + length / 2) * scale
        : Math.min(-from * scale, Math.max(room - (from + length) * scale, room / 2 - at * scale));
    const x = place(point.x, sheet.x, sheet.width, width);
    move({ x, y: room.value.head + place(point.y, sheet.y, sheet.height, height), scale }, false);
  }

  function press(event: PointerEvent): void {
    pointers.set(event.pointerId, pointOn(frame.value!, event));
    if (pointers.size === 1) isDragging = false;
    wanted.value = view.value;
  }

  function drag(event: PointerEvent): void {
    const before = pointers.get(event.pointerId);
    if (!before) return;
    const now = pointOn(frame.value!, event);
    const other = [...pointers].find(([id]) => id !== event.pointerId)?.[1];
    if (!isDragging && !other && Math.hypot(now.x - before.x, now.y - before.y) < DRAG_THRESHOLD) return;
    isDragging = true;
    frame.value!.setPointerCapture(event.pointerId);
    pointers.set(event.pointerId, now);
    if (other) {
      const spread = (point: StarChartPoint) => Math.hypot(point.x - other.x, point.y - other.y);
      scaleAt(other, spread(now) / Math.max(1, spread(before)));
    } else {
      const { x, y, scale } = wanted.value;
      move({ x: x + now.x - before.x, y: y + now.y - before.y, scale }, false);
    }
  }

  const release = ({ pointerId }: PointerEvent) => void pointers.delete(pointerId);

  function wheel(event: WheelEvent): void {
    event.preventDefault();
    // Touchpads report a pinch as a wheel event with the Ctrl key.
    const factor = Math.exp(-event.deltaY * (event.ctrlKey ? 0.01 : 0.0015));
    scaleAt(pointOn(frame.value!, event), factor);
  }

  const resizing = new ResizeObserver(() => {
    const { clientWidth: width, clientHeight: height } = frame.value!;
    room.value = { width, height, head: HEAD * parseFloat(getComputedStyle(frame.value!).fontSize) };
    events.onResize();
  });
  onMounted(() => {
    frame.value!.addEventListener('wheel', wheel, { passive: false });
    resizing.observe(frame.value!);
  });
  onUnmounted(() => resizing.disconnect());

  /**
   * The visible part of the sheet with a margin. It changes only in large steps, so that small moves draw nothing anew.
   */
  const area = computed((before?: StarChartRect): StarChartRect => {
    const { x, y, scale } = view.value;
    const snap = (length: number) => Math.floor(length / AREA_STEP) * AREA_STEP;
    const [left, top] = [snap(-x / scale) - AREA_STEP, snap(-y / scale) - AREA_STEP];
    const width = snap(room.value.width / scale) + 4 * AREA_STEP;
    const height = snap(room.value.height / scale) + 4 * AREA_STEP;
    const isSame = before?.x === left && before.y === top && before.width === width && before.height === height;
    return isSame ? before : { x: left, y: top, width, height };
  });

  return {
    area,
    scale: computed(() => view.value.scale),
    style: computed(() => {
      const { x, y, scale } = view.value;
      return {
        transform: `translate(${x}px, ${y}px) scale(${scale})`,
        transition: isGliding.value ? 'transform 0.25s ease-out' : undefined,
      };
    }),
    listeners: { pointerdown: press, pointermove: drag, pointerup: release, pointercancel: release },
    enlargement,
    show,
    fit,
    zoomIn: () => scaleAt(middle(), STEP, true),
    zoomOut: () => scaleAt(middle(), 1 / STEP, true),
    resetZoom: () => scaleAt(middle(), 1 / view.value.scale, true),
  };
}

/** Returns the view nearest to the wanted one in which at least one stop is visible. */
export function keepInView(
  wanted: View,
  stops: readonly StarChartRect[],
  frame: Pick<StarChartRect, 'width' | 'height'> & { head: number },
): View {
  let nearest = { x: Infinity, y: Infinity };
  const { scale } = wanted;
  for (const { x, y, width, height } of stops) {
    const way = {
      x: wayInto(wanted.x + (x - width / 2) * scale, width * scale, IN_VIEW, frame.width - IN_VIEW),
      y: wayInto(wanted.y + (y - height / 2) * scale, height * scale, frame.head + IN_VIEW, frame.height - IN_VIEW),
    };
    if (way.x === 0 && way.y === 0) return wanted;
    if (Math.hypot(way.x, way.y) < Math.hypot(nearest.x, nearest.y)) nearest = way;
  }
  return nearest.x === Infinity ? wanted : { ...wanted, x: wanted.x + nearest.x, y: wanted.y + nearest.y };
}

/** How far a range has to move to reach the range from `first` to `last`. */
function wayInto(start: number, length: number, first: number, last: number): number {
  if (start + length < first) return first - start - length;
  return Math.min(0, last - start);
}
