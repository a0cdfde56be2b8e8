// Declares the timers that every host has, since this code is built without page or Node types.
declare function setTimeout(handler: () => void, delayMs: number): unknown;
declare function clearTimeout(timerId: unknown): void;
declare function setInterval(handler: () => void, intervalMs: number): unknown;
declare function clearInterval(timerId: unknown): void;

/** Tells the time in milliseconds, and runs timers. */
export interface Clock {
  now(): number;
  setTimeout(handler: () => void, delayMs: number): unknown;
  clearTimeout(timerId: unknown): void;
  setInterval(handler: () => void, intervalMs: number): unknown;
  clearInterval(timerId: unknown): void;
}

/** The part of the game's clock that a stage uses: it tells whether the game is running. */
export interface GameClockView {
  onTick(listener: (reading: { active: boolean }) => void): () => void;
}

/** The wall clock. */
export class SystemClock implements Clock {
  now(): number {
    return Date.now();
  }

  setTimeout(handler: () => void, delayMs: number): unknown {
    return setTimeout(handler, delayMs);
  }

  clearTimeout(timerId: unknown): void {
    clearTimeout(timerId);
  }

  setInterval(handler: () => void, intervalMs: number): unknown {
    return setInterval(handler, intervalMs);
  }

  clearInterval(timerId: unknown): void {
    clearInterval(timerId);
  }
}
