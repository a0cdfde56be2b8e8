/**
 * Makes dragging the view fast by scrolling the pane, which the compositor does without painting or styling.
 * The graph library would go through all nodes on every pointer move. So until the drag ends, it hears of a move
 * only when the view leaves the drawn area, and is then told of a larger view, so that new cards are mounted
 * ahead in batches.
 */
import { type Transform, useReactFlowStoreApi } from '@xyflow/react';
import { useEffect } from 'react';
import { setMountingAhead } from '../culling/softCulling.tsx';
import { endHandleHover } from '../nodes/handleHover.tsx';

/** How far beyond the view cards are drawn, in screen pixels. */
const DRAWN_AHEAD = 100;
/**
 * The scroll position at which a slide starts, in pixels. Scroll positions can't be negative, so this is
 * more than a pointer can travel.
 */
const SCROLL_ROOM = 20_000;

type ViewportStore = ReturnType<typeof useReactFlowStoreApi>['viewportStore'];
type Span = readonly [from: number, to: number];

export function SlidingPan({ isLargeChapter }: { isLargeChapter: boolean }): null {
  const { viewportStore, optionsStore } = useReactFlowStoreApi();
  useEffect(
    () => slideWhileDragged(viewportStore, () => optionsStore.getState().domNode, isLargeChapter),
    [viewportStore, optionsStore, isLargeChapter],
  );
  return null;
}

/** Replaces the store's `setState` to intercept drags, as there is no hook. Returns a function that restores it. */
function slideWhileDragged(
  store: ViewportStore,
  getCanvas: () => HTMLElement | null,
  isLargeChapter: boolean,
): () => void {
  const { setState } = store;
  let slide: Slide | undefined;
  const endSlide = () => {
    slide?.end();
    slide = undefined;
    setMountingAhead(false);
  };
  store.setState = (change: Parameters<ViewportStore['setState']>[0]) => {
    const { paneDragging, transform: shown } = store.getState();
    const transform = 'transform' in change ? change.transform : undefined;
    const canvas = getCanvas();
    if (canvas && paneDragging && transform?.[2] === shown[2]) {
      slide ??= new Slide(canvas, store.getState(), setState);
      setMountingAhead(isLargeChapter);
      slide.moveTo(transform);
      return;
    }
    endSlide();
    setState(change);
  };
  return () => {
    endSlide();
    store.setState = setState;
  };
}

interface View {
  transform: Transform;
  width: number;
  height: number;
}

class Slide {
  readonly #pane: Element;
  readonly #origin: readonly [x: number, y: number];
  readonly #view: View;
  readonly #listening = new AbortController();
  #across: Span;
  #down: Span;

  constructor(
    private readonly canvas: HTMLElement,
    { transform, width, height }: View,
    private readonly tell: (view: View) => void,
  ) {
    this.#origin = [transform[0] + SCROLL_ROOM, transform[1] + SCROLL_ROOM];
    const place = `translate(${this.#origin[0]}px,${this.#origin[1]}px) scale(${transform[2]})`;
    canvas.querySelector<HTMLElement>('.react-flow__viewport')!.style.setProperty('--place-in-slide', place);
    this.#pane = canvas.querySelector('.react-flow__pane')!;
    this.#view = { transform, width, height };
    [this.#across, this.#down] = spansOf(this.#view);
    canvas.toggleAttribute('data-sliding', true);
    this.#keepPointer();
  }

  /** Captures the pointer, so that the cards it passes don't react: each reaction would repaint the whole view. */
  #keepPointer(): void {
    const options = { capture: true, signal: this.#listening.signal };
    const capture = ({ pointerId, pointerType }: PointerEvent) => {
      if (pointerType === 'mouse') this.#pane.setPointerCapture(pointerId);
    };
    addEventListener('pointermove', capture, { ...options, once: true });
    endHandleHover(this.canvas);
    // The events end here, because React would pass each of them through all components around the canvas.
    for (const type of ['pointermove', 'scroll']) addEventListener(type, (event) => event.stopPropagation(), options);
  }

  moveTo(transform: Transform): void {
    const [fromX, fromY] = this.#view.transform;
    this.#view.transform = transform;
    const [seenAcross, seenDown] = spansOf(this.#view);
    if (!holds(this.#across, seenAcross) || !holds(this.#down, seenDown)) {
      // Both directions are extended together, since even a small batch of new cards is slow.
      const across = coverAhead(this.#across, seenAcross, fromX - transform[0]);
      const down = coverAhead(this.#down, seenDown, fromY - transform[1]);
      [this.#across, this.#down] = [across, down];
      this.tell({
        transform: [-across[0], -down[0], transform[2]],
        width: across[1] - across[0],
        height: down[1] - down[0],
      });
    }
    this.#pane.scrollTo(this.#origin[0] - transform[0], this.#origin[1] - transform[1]);
  }

  end(): void {
    this.tell(this.#view);
    this.#listening.abort();
    this.canvas.toggleAttribute('data-sliding', false);
  }
}

const spansOf = ({ transform: [x, y], width, height }: View): [Span, Span] => [
  [-x, width - x],
  [-y, height - y],
];

const holds = (drawn: Span, [from, to]: Span): boolean => from >= drawn[0] && to <= drawn[1];

/** Extends the drawn area ahead of a view that has moved by `step`, and drops what lies far behind it. */
function coverAhead(drawn: Span, [from, to]: Span, step: number): Span {
  if (step < 0) return [from - DRAWN_AHEAD, Math.min(drawn[1], to + DRAWN_AHEAD)];
  if (step > 0) return [Math.max(drawn[0], from - DRAWN_AHEAD), to + DRAWN_AHEAD];
  return drawn;
}
