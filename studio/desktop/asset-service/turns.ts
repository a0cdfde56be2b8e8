/** Lets a few downloads run at once. The others follow in the order in which they came. */
export class Turns {
  #running = 0;
  readonly #waiting = new Set<() => void>();

  /** A download that is stopped while it waits fails at once, and takes no turn. */
  async take<T>(atOnce: number, signal: AbortSignal, work: () => Promise<T>): Promise<T> {
    if (this.#running < atOnce) this.#running++;
    else await this.#wait(signal);
    try {
      return await work();
    } finally {
      const [next] = this.#waiting;
      if (next) next();
      else this.#running--;
    }
  }

  #wait(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const start = () => {
        this.#waiting.delete(start);
        resolve();
      };
      this.#waiting.add(start);
      signal.addEventListener('abort', () => {
        this.#waiting.delete(start);
        reject(signal.reason);
      });
    });
  }
}
