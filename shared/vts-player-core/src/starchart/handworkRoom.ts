import type { StarChartPoint, StarChartRect } from './layoutCalculator.ts';
import { touch } from './takenPlaces.ts';

const SPACE = 20;

/**
 * What was placed by hand stays there. Where it would cover some of the automatic layout, that makes room: from there on, all
 * of it lies further along the story's flow. `x` and `y` of a box are its centre.
 */
export class RoomForHandwork {
  readonly #axis: 'x' | 'y';
  readonly #length: 'width' | 'height';
  readonly #gaps: { from: number; by: number }[] = [];

  constructor(byHand: readonly StarChartRect[], automatic: readonly StarChartRect[], isVertical: boolean) {
    this.#axis = isVertical ? 'y' : 'x';
    this.#length = isVertical ? 'height' : 'width';
    const inOrder = byHand.toSorted((a, b) => this.#start(a) - this.#start(b));
    let boxes = automatic;
    // What makes room for one card may come to lie under another.
    for (let pass = 0, gaps = -1; pass < inOrder.length && gaps < this.#gaps.length; pass++) {
      gaps = this.#gaps.length;
      for (const card of inOrder) {
        const covered = boxes.filter((box) => touch(box, card)).map((box) => this.#start(box));
        if (covered.length === 0) continue;
        const from = Math.min(...covered);
        const end = card[this.#axis] + card[this.#length] / 2;
        const by = Math.ceil((end - from) / SPACE + 1) * SPACE;
        this.#gaps.push({ from, by });
        boxes = boxes.map((box) => (this.#start(box) >= from ? this.#move(box, by) : box));
      }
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

  push<Box extends StarChartRect>(box: Box): Box {
    return this.#move(box, this.#wayFrom(this.#start(box)));
  }

  /** `ends`: how far the nodes at the line's ends have made room. */
  pushLine(points: StarChartPoint[], ends: readonly [number, number]): StarChartPoint[] {
    if (this.#gaps.length === 0) return points;
    const last = points.length - 1;
    return points.map((point, index) => {
      const by = index === 0 ? ends[0] : index === last ? ends[1] : this.#wayFrom(point[this.#axis]);
      return this.#move(point, by);
    });
  }
}
