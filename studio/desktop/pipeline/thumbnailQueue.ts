import type { Thumbnail } from '../bridge/records.ts';
import { type BuildCancelToken, CancelSource } from './buildCancellation.ts';
import { clampInt } from './mediaPerformance.ts';

interface Entry<T> {
  key: string;
  root: string;
  task: (cancelToken: BuildCancelToken) => Promise<T>;
  cancelFallback: T;
  isQuick: boolean;
  cancellation: CancelSource;
  settle: (answer: T | Promise<T>) => void;
}

/** Bounds how many thumbnails are made at once, and ends those of a project that is closed. One run serves all who ask for the same. */
class ThumbnailQueue<T> {
  readonly #waiting: Entry<T>[] = [];
  readonly #running = new Set<Entry<T>>();
  readonly #inFlight = new Map<string, Promise<T>>();

  constructor(private maxConcurrency = 2) {}

  setMaxConcurrency(count: number): void {
    this.maxConcurrency = clampInt(count, 1, 4, 2);
    this.#pump();
  }

  /** `cancelFallback` is the answer for callers that still wait when their project is closed. Quick tasks pass the others. */
  enqueue(key: string, task: Entry<T>['task'], projectRoot: string, cancelFallback: T, isQuick = false): Promise<T> {
    const known = this.#inFlight.get(key);
    if (known) return known;
    const answer = new Promise<T>((settle) => {
      const cancellation = new CancelSource();
      const entry = { key, root: normalizeRoot(projectRoot), task, cancelFallback, isQuick, cancellation, settle };
      const slower = isQuick ? this.#waiting.findIndex((waiting) => !waiting.isQuick) : -1;
      this.#waiting.splice(slower < 0 ? this.#waiting.length : slower, 0, entry);
    });
    this.#inFlight.set(key, answer);
    this.#pump();
    return answer;
  }

  #pump(): void {
    while (this.#running.size < this.maxConcurrency) {
      const entry = this.#waiting.shift();
      if (!entry) return;
      this.#running.add(entry);
      const answer = entry.task(entry.cancellation);
      entry.settle(answer);
      const end = () => {
        this.#running.delete(entry);
        if (!entry.cancellation.isCancelled) this.#inFlight.delete(entry.key);
        this.#pump();
      };
      answer.then(end, end);
    }
  }

  cancelByProject(projectRoot: string): number {
    const root = normalizeRoot(projectRoot);
    const count = root ? this.#cancel((entry) => entry.root === root) : 0;
    if (count > 0) {
      console.log(`[ThumbnailQueue] 🛑 已中止并清空工程 [${projectRoot}] 的 ${count} 个抽帧任务，硬解通道已释放`);
    }
    return count;
  }

  cancelAll(): number {
    return this.#cancel(() => true);
  }

  /** Frees the keys at once. Callers of a running task get their answer when its work has ended. */
  #cancel(isMeant: (entry: Entry<T>) => boolean): number {
    const waiting = this.#waiting.filter(isMeant);
    const running = [...this.#running].filter((entry) => isMeant(entry) && !entry.cancellation.isCancelled);
    for (const entry of waiting) {
      this.#waiting.splice(this.#waiting.indexOf(entry), 1);
      entry.settle(entry.cancelFallback);
    }
    for (const { key, cancellation } of [...waiting, ...running]) {
      this.#inFlight.delete(key);
      cancellation.cancel();
    }
    return waiting.length + running.length;
  }

  getStats(): { running: number; queued: number; totalInFlight: number } {
    return { running: this.#running.size, queued: this.#waiting.length, totalInFlight: this.#inFlight.size };
  }
}

/** Pages and the system write the same folder differently. */
const normalizeRoot = (root: string): string => root.replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase();

export const globalThumbnailQueue = new ThumbnailQueue<Thumbnail>();
