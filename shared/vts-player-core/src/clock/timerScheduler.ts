import type { Clock } from './clock.ts';

/** Both kinds of timers stop during a pause; "gameplay" timers also while the game's clock is inactive. */
export type TimeBase = 'wall' | 'gameplay';

interface TimeoutTask {
  key: string;
  handler: () => void;
  startTime: number;
  /** Time still to run; while the task counts down, as of `startTime`. */
  remainingMs: number;
  /** Set while the task counts down, absent while it is frozen. */
  timerId?: unknown;
  base: TimeBase;
}

interface IntervalTask {
  key: string;
  handler: () => void;
  intervalMs: number;
  timerId?: unknown;
  base: TimeBase;
}

/** Keyed timeouts and intervals that can be paused. Timeouts keep the time that they had left. */
export class TimerScheduler {
  private readonly timeouts = new Map<string, TimeoutTask>();
  private readonly intervals = new Map<string, IntervalTask>();
  private isPaused = false;
  private gameplaySuspended = false;

  constructor(private readonly clock: Clock) {}

  getClock(): Clock {
    return this.clock;
  }

  now(): number {
    return this.clock.now();
  }

  isCurrentlyPaused(): boolean {
    return this.isPaused;
  }

  /** Starts a timeout; an earlier one under the same key is cancelled. */
  setTimeout(key: string, handler: () => void, delayMs: number, base: TimeBase = 'wall'): void {
    this.clearTimeout(key);
    const task: TimeoutTask = { key, handler, startTime: this.now(), remainingMs: Math.max(0, delayMs), base };
    this.timeouts.set(key, task);
    if (!this.taskBlocked(task)) this.armTimeout(task);
  }

  clearTimeout(key: string): void {
    const task = this.timeouts.get(key);
    if (!task) return;
    this.clock.clearTimeout(task.timerId);
    this.timeouts.delete(key);
  }

  hasTimeout(key: string): boolean {
    return this.timeouts.has(key);
  }

  getRemainingTimeoutMs(key: string): number | undefined {
    const task = this.timeouts.get(key);
    return task && this.timeLeft(task);
  }

  /** Repeats a handler. After a pause, the next run comes one full period later. */
  setInterval(key: string, handler: () => void, intervalMs: number, base: TimeBase = 'wall'): void {
    this.clearInterval(key);
    const task: IntervalTask = { key, handler, intervalMs: Math.max(1, intervalMs), base };
    this.intervals.set(key, task);
    this.settleInterval(task);
  }

  clearInterval(key: string): void {
    const task = this.intervals.get(key);
    if (!task) return;
    this.clock.clearInterval(task.timerId);
    this.intervals.delete(key);
  }

  hasInterval(key: string): boolean {
    return this.intervals.has(key);
  }

  taskBlocked(task: { base: TimeBase }): boolean {
    return this.isPaused || (task.base === 'gameplay' && this.gameplaySuspended);
  }

  armTimeout(task: TimeoutTask): void {
    task.startTime = this.now();
    task.timerId = this.clock.setTimeout(() => {
      if (this.timeouts.get(task.key) !== task) return;
      this.timeouts.delete(task.key);
      task.handler();
    }, task.remainingMs);
  }

  freezeTimeout(task: TimeoutTask): void {
    if (task.timerId === undefined) return;
    task.remainingMs = this.timeLeft(task);
    this.clock.clearTimeout(task.timerId);
    task.timerId = undefined;
  }

  setGameplaySuspended(suspended: boolean): void {
    if (suspended === this.gameplaySuspended) return;
    this.gameplaySuspended = suspended;
    this.settle();
  }

  pause(): void {
    if (this.isPaused) return;
    this.isPaused = true;
    this.settle();
  }

  resume(): void {
    if (!this.isPaused) return;
    this.isPaused = false;
    this.settle();
  }

  /** Cancels the timeouts whose keys begin with the prefix, or all of them. Intervals stay. */
  clearTimeouts(prefix = ''): void {
    for (const key of this.timeouts.keys()) if (key.startsWith(prefix)) this.clearTimeout(key);
  }

  dispose(): void {
    this.clearTimeouts();
    for (const key of this.intervals.keys()) this.clearInterval(key);
    this.isPaused = false;
  }

  private timeLeft(task: TimeoutTask): number {
    if (task.timerId === undefined) return task.remainingMs;
    return Math.max(0, task.remainingMs - Math.max(0, this.now() - task.startTime));
  }

  /** Stops the timers that may not run now, and starts the others. */
  private settle(): void {
    for (const task of this.timeouts.values()) {
      if (this.taskBlocked(task)) this.freezeTimeout(task);
      else if (task.timerId === undefined) this.thawTimeout(task);
    }
    for (const task of this.intervals.values()) this.settleInterval(task);
  }

  private thawTimeout(task: TimeoutTask): void {
    if (task.remainingMs > 0) {
      this.armTimeout(task);
      return;
    }
    this.timeouts.delete(task.key);
    try {
      task.handler();
    } catch {
      // One failing handler must not keep the later timeouts frozen.
    }
  }

  private settleInterval(task: IntervalTask): void {
    const blocked = this.taskBlocked(task);
    if (blocked && task.timerId !== undefined) {
      this.clock.clearInterval(task.timerId);
      task.timerId = undefined;
    } else if (!blocked && task.timerId === undefined) {
      task.timerId = this.clock.setInterval(task.handler, task.intervalMs);
    }
  }
}
