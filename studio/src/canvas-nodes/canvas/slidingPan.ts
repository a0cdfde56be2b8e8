/**
 * While the view is dragged, what is drawn slides as one layer, which the compositor moves without painting. The graph library
 * would look through all nodes and draw anew with every move of the pointer: it is told of the move only when the view leaves
 * what is drawn, and then of a larger view, so that cards are mounted ahead in batches.
 */
import { type Transform, useReactFlowStoreApi } from '@xyflow/react';
import { useEffect } from 'react';
import { setMountingAhead } from '../culling/index.ts';

/** In pixels of the screen. */
const DRAWN_AHEAD = 100;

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

/** Steps between the library's gesture and its store; it offers no other way in. Returns what undoes that. */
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
  store.setState = ((change: Parameters<ViewportStore['setState']>[0]) => {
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
  }) as ViewportStore['setState'];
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
  /** Holds the layer in its place. Moved by its style, it would have the browser sort the page into layers with every frame. */
  readonly #hold: Animation;
  readonly #view: View;
  #across: Span;
  #down: Span;

  constructor(
    private readonly canvas: HTMLElement,
    { transform, width, height }: View,
    private readonly tell: (view: View) => void,
  ) {
    this.#hold = canvas.querySelector('.react-flow__viewport')!.animate(null, { duration: 1000, iterations: Infinity });
    this.#view = { transform, width, height };
    [this.#across, this.#down] = spansOf(this.#view);
    canvas.toggleAttribute('data-sliding', true);
    canvas.addEventListener('pointermove', this.#keepPointer, { once: true });
  }

  /** Whatever lit up under the passing pointer would have the whole page painted again. */
  readonly #keepPointer = ({ pointerId, pointerType }: PointerEvent) => {
    if (pointerType === 'mouse') this.canvas.querySelector('.react-flow__pane')?.setPointerCapture(pointerId);
  };

  moveTo(transform: Transform): void {
    this.#view.transform = transform;
    const [seenAcross, seenDown] = spansOf(this.#view);
    const [across, down] = [coverAhead(this.#across, seenAcross), coverAhead(this.#down, seenDown)];
    if (across !== this.#across || down !== this.#down) {
      [this.#across, this.#down] = [across, down];
      this.tell({
        transform: [-across[0], -down[0], transform[2]],
        width: across[1] - across[0],
        height: down[1] - down[0],
      });
    }
    const place = `translate(${transform[0]}px,${transform[1]}px) scale(${transform[2]})`;
    (this.#hold.effect as KeyframeEffect).setKeyframes({ transform: [place, place] });
  }

  /** Text is sharp again once it is painted with the page. */
  end(): void {
    this.tell(this.#view);
    this.#hold.cancel();
    this.canvas.removeEventListener('pointermove', this.#keepPointer);
    this.canvas.toggleAttribute('data-sliding', false);
  }
}

const spansOf = ({ transform: [x, y], width, height }: View): [Span, Span] => [
  [-x, width - x],
  [-y, height - y],
];

/** The same span while it holds what is seen; else one that reaches ahead of the view, and drops what is far behind it. */
function coverAhead(drawn: Span, [from, to]: Span): Span {
  if (from < drawn[0]) return [from - DRAWN_AHEAD, Math.min(drawn[1], to + DRAWN_AHEAD)];
  if (to > drawn[1]) return [Math.max(drawn[0], from - DRAWN_AHEAD), to + DRAWN_AHEAD];
  return drawn;
}
