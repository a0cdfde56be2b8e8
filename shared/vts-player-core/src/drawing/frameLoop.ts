/** Advances an animation by the given seconds. Returns whether it needs another frame. */
export type FrameTask = (deltaSec: number) => boolean;

/** Limits a step, in seconds, so that animations don't jump ahead after the page was hidden. */
const LONGEST_STEP = 0.1;

/** Runs several animations in one animation frame. Requests no frames while nothing moves. */
export class FrameLoop {
  readonly #tasks = new Set<FrameTask>();
  #request = 0;
  #last: number | undefined;

  run(task: FrameTask): void {
    this.#tasks.add(task);
    this.#request ||= requestAnimationFrame(this.#next);
  }

  stop(task: FrameTask): void {
    this.#tasks.delete(task);
  }

  dispose(): void {
    this.#tasks.clear();
    cancelAnimationFrame(this.#request);
  }

  readonly #next = (now: number): void => {
    const delta = Math.min(LONGEST_STEP, Math.max(0, now - (this.#last ?? now)) / 1000);
    for (const task of this.#tasks) if (!task(delta)) this.#tasks.delete(task);
    this.#request = this.#tasks.size > 0 ? requestAnimationFrame(this.#next) : 0;
    this.#last = this.#request ? now : undefined;
  };
}
