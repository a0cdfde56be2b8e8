import type { StarChartPoint, StarChartRect } from './layoutCalculator.ts';
import { TakenPlaces, touch } from './takenPlaces.ts';

const SPACE = 20;

const withSpace = ({ x, y, width, height }: StarChartRect): StarChartRect => ({
  x,
  y,
  width: width + 2 * SPACE,
  height: height + 2 * SPACE,
});

/**
 * Makes room for nodes that the author has placed by hand: the nodes beneath them and all later nodes move further
 * along the story's flow. If another hand-placed node is in the way, only the covered nodes step aside. `x` and `y` of
 * a box are its centre.
 */
export class RoomForHandwork {
  readonly #axis: 'x' | 'y';
  readonly #length: 'width' | 'height';
  readonly #gaps: { from: number; by: number }[] = [];
  /** The new places of boxes that have stepped aside, by the original box. */
  readonly #aside = new Map<StarChartRect, StarChartPoint>();

  /** `cell`: a size that no box exceeds. */
  constructor(
    byHand: readonly StarChartRect[],
    automatic: readonly StarChartRect[],
    isVertical: boolean,
    cell: Pick<StarChartRect, 'width' | 'height'>,
  ) {
    this.#axis = isVertical ? 'y' : 'x';
    this.#length = isVertical ? 'height' : 'width';
    if (byHand.length === 0) return;
    const taken = new TakenPlaces(withSpace({ x: 0, y: 0, ...cell }), byHand);
    let boxes = automatic;
    // Starts at the story's end, so that later nodes have already made room when earlier ones move.
    for (const card of byHand.toSorted((a, b) => this.#start(b) - this.#start(a))) {
      const covered = boxes.filter((box) => touch(box, card));
      if (covered.length === 0) continue;
      const from = Math.min(...covered.map((box) => this.#start(box)));
      const end = card[this.#axis] + card[this.#length] / 2;
      const by = Math.ceil((end - from) / SPACE + 1) * SPACE;
      const movesUnder = (box: StarChartRect) => this.#start(box) >= from && !taken.isFree(this.#move(box, by));
      // Covered boxes are the likeliest to land under a card, so they are checked before thousands of others.
      if (covered.some(movesUnder) || boxes.some(movesUnder)) continue;
      this.#gaps.push({ from, by });
      boxes = boxes.map((box) => (this.#start(box) >= from ? this.#move(box, by) : box));
    }
    const isCovered = boxes.map((box) => !taken.isFree(box));
    for (const box of boxes.filter((_, index) => !isCovered[index])) taken.add(box);
    for (const [index, box] of boxes.entries()) {
      if (!isCovered[index]) continue;
      const { x, y } = taken.nearestAround(withSpace(box), SPACE);
      taken.add({ ...box, x, y });
      this.#aside.set(automatic[index]!, { x, y });
    }
  }

  #start(box: StarChartRect): number {
    return box[this.#axis] - box[this.#length] / 2;
  }

  #wayFrom(along: number): number {
    return this.#gaps.reduce((at, { from, by }) => (at >= from ? at + by : at), along) - along;
  }

  #move<Point extends StarChartPoint>(point: Point, by: number): Point {
    return by === 0 ? point : { ...point, [this.#axis]: point[this.#axis] + by };
  }

  isAside(box: StarChartRect): boolean {
    return this.#aside.has(box);
  }

  push<Box extends StarChartRect>(box: Box): Box {
    const aside = this.#aside.get(box);
    return aside ? { ...box, ...aside } : this.#move(box, this.#wayFrom(this.#start(box)));
  }

  /** `ends`: how far the nodes at the line's ends have moved. */
  pushLine(points: StarChartPoint[], ends: readonly [number, number]): StarChartPoint[] {
    if (this.#gaps.length === 0) return points;
    const last = points.length - 1;
    return points.map((point, index) => {
      const by = index === 0 ? ends[0] : index === last ? ends[1] : this.#wayFrom(point[this.#axis]);
      return this.#move(point, by);
    });
  }
}
