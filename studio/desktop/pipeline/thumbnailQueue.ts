import type { Thumbnail } from '../bridge/records.ts';
import { type BuildCancelToken, CancelSource } from './buildCancellation.ts';
import { clampInt } from './mediaPerformance.ts';

interface Entry<T> {
  key: string;
  root: string;
  task: (cancelToken: BuildCancelToken) => Promise<T>;
  cancelFallback: T;
  isQuick: boolean;
  isTriedAgain: boolean;
  cancellation: CancelSource;
  settle: (answer: T | Promise<T>) => void;
}

/** A task that shows no progress for so long makes room for others. ffmpeg may hang, or a cloud drive may be slow. */
const LONGEST_SILENCE_MS = 20_000;
/** Limits how many hanging tasks make room, since each may block one of the few file threads for good. */
const MOST_SILENT = 4;

/** Limits how many thumbnails are made at once, and cancels those of closed projects. Equal requests share a task. */
export class ThumbnailQueue<T> {
  readonly #waiting: Entry<T>[] = [];
  readonly #running = new Set<Entry<T>>();
  /** Tasks that have made room for others and still hang. */
  readonly #silent = new Set<Promise<T>>();
  readonly #inFlight = new Map<string, Promise<T>>();

  constructor(
    private maxConcurrency = 2,
    private readonly longestSilenceMs = LONGEST_SILENCE_MS,
  ) {}

  setMaxConcurrency(count: number): void {
    this.maxConcurrency = clampInt(count, 1, 4, 2);
    this.#pump();
  }

  /** Quick tasks go first. `cancelFallback` is returned for a task that never begins, or keeps hanging. */
  enqueue(key: string, task: Entry<T>['task'], projectRoot: string, cancelFallback: T, isQuick = false): Promise<T> {
    const known = this.#inFlight.get(key);
    if (known) return known;
    const answer = new Promise<T>((settle) => {
      const cancellation = new CancelSource();
      const isTriedAgain = false;
      const root = normalizeRoot(projectRoot);
      const entry = { key, root, task, cancelFallback, isQuick, isTriedAgain, cancellation, settle };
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
      this.#run(entry);
    }
  }

  #run(entry: Entry<T>): void {
    const { cancellation, isTriedAgain } = entry;
    this.#running.add(entry);
    let lastSign = performance.now();
    const answer = entry.task({
      /** A task reads this again and again while it works on a large film: each read shows that it isn't hanging. */
      get isCancelled() {
        lastSign = performance.now();
        return cancellation.isCancelled;
      },
      onCancel: (callback) => cancellation.onCancel(callback),
    });
    const longest = this.longestSilenceMs * (isTriedAgain ? 3 : 1);
    const watch = setInterval(() => {
      if (performance.now() - lastSign <= longest || this.#silent.size >= MOST_SILENT) return;
      clearInterval(watch);
      this.#silent.add(answer);
      this.#running.delete(entry);
      this.#tryLast(entry);
    }, longest / 10);
    const end = () => {
      clearInterval(watch);
      if (this.#silent.delete(answer)) return;
      this.#running.delete(entry);
      entry.settle(answer);
      if (!cancellation.isCancelled) this.#inFlight.delete(entry.key);
      this.#pump();
    };
    answer.then(end, end);
  }

  #tryLast(entry: Entry<T>): void {
    const isWanted = !entry.cancellation.isCancelled;
    entry.cancellation.cancel();
    if (isWanted && !entry.isTriedAgain) {
      this.#waiting.push(Object.assign(entry, { isTriedAgain: true, cancellation: new CancelSource() }));
    } else {
      if (isWanted) this.#inFlight.delete(entry.key);
      entry.settle(entry.cancelFallback);
    }
    this.#pump();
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

  /** Cancels tasks, so that new requests start anew. A running task still answers its callers at its end. */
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

/** Makes paths comparable, since pages and the system write the same folder differently. */
const normalizeRoot = (root: string): string => root.replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase();

export const globalThumbnailQueue = new ThumbnailQueue<Thumbnail>();
