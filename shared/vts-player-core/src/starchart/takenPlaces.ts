import type { StarChartRect } from './layoutCalculator.ts';

/** Packs a cell's column and row into one number. Cells that share a number only cost time. */
const ROWS = 100_003;

/** Finds free places on a chart. `x` and `y` of a box are its centre. */
export class TakenPlaces {
  readonly #cell: Pick<StarChartRect, 'width' | 'height'>;
  /** The boxes by grid cell. Long chapters have thousands, so each is compared only with boxes in the same cells. */
  readonly #cells = new Map<number, StarChartRect[]>();

  /** `cell`: a size that no box exceeds. */
  constructor(cell: Pick<StarChartRect, 'width' | 'height'>, boxes: readonly StarChartRect[]) {
    this.#cell = cell;
    for (const box of boxes) this.add(box);
  }

  /** The cells in which the corners of a box lie. */
  #around({ x, y, width, height }: StarChartRect): Set<number> {
    const cellAt = (left: number, top: number) =>
      Math.floor(left / this.#cell.width) * ROWS + Math.floor(top / this.#cell.height);
    const [left, top, right, bottom] = [x - width / 2, y - height / 2, x + width / 2, y + height / 2];
    return new Set([cellAt(left, top), cellAt(right, top), cellAt(left, bottom), cellAt(right, bottom)]);
  }

  add(box: StarChartRect): void {
    for (const cell of this.#around(box)) {
      const boxes = this.#cells.get(cell);
      if (boxes) boxes.push(box);
      else this.#cells.set(cell, [box]);
    }
  }

  isFree(box: StarChartRect): boolean {
    for (const cell of this.#around(box)) {
      if (this.#cells.get(cell)?.some((other) => touch(box, other))) return false;
    }
    return true;
  }

  /** The free place nearest to the box, by steps up and down, if there is one within reach. */
  nearest(box: StarChartRect, step: number, reach: number): StarChartRect | undefined {
    for (let way = 0; way <= reach; way += step) {
      for (const y of [box.y + way, box.y - way]) {
        const moved = { ...box, y };
        if (this.isFree(moved)) return moved;
      }
    }
    return undefined;
  }

  /** The free place nearest to the box, straight above, below or beside it. */
  nearestAround(box: StarChartRect, step: number): StarChartRect {
    for (let way = 0; ; way += step) {
      const places = [
        { ...box, y: box.y + way },
        { ...box, y: box.y - way },
        { ...box, x: box.x + way },
        { ...box, x: box.x - way },
      ];
      const free = places.find((place) => this.isFree(place));
      if (free) return free;
    }
  }
}

export const touch = (a: StarChartRect, b: StarChartRect) =>
  Math.abs(a.x - b.x) < (a.width + b.width) / 2 && Math.abs(a.y - b.y) < (a.height + b.height) / 2;
