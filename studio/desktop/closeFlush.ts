import { setTimeout as sleep } from 'node:timers/promises';
import { DISCARD_OFFER_MS } from './bridge/records.ts';
import type { DesktopRuntime, DesktopWindow, QuitRequest } from './runtime/index.ts';

/** A page that is silent for longer counts as hung. With a large work, seconds of silence are normal. */
const FLUSH_BEFORE_CLOSE_TIMEOUT_MS = 6000;
/** A page that is still saving after this time is given up: its edits are in the user's settings by then. */
const LONGEST_FLUSH_MS = 60_000;
/** Time is counted in ticks, since the clock may go on while the computer sleeps. */
const TICK_MS = 1000;
/** Writes that the main process has already begun may take this much longer before it ends. */
const LAST_WRITES_TIMEOUT_MS = 5000;

/** "given-up": no answer in time, or a second close after a failed save. "stays": the user cancelled the close. */
type FlushOutcome = 'saved' | 'failed' | 'stays' | 'given-up';
type OpenWindows = () => Iterable<DesktopWindow>;

const keepsOpen = (outcome: FlushOutcome): boolean => outcome === 'failed' || outcome === 'stays';

/**
 * Has pages save their pending edits before their windows close. A page that hangs is given up after a while. After a
 * failed save, the window stays open with a warning, and closes if the user closes it again while that is shown.
 */
export class CloseFlush {
  private readonly flushable = new WeakSet<DesktopWindow>();
  private readonly flushing = new WeakSet<DesktopWindow>();
  private readonly letThrough = new WeakSet<DesktopWindow>();
  private readonly warnedAt = new WeakMap<DesktopWindow, number>();
  private lastRequest = 0;
  private allowQuit = false;
  private quitFlushing = false;

  /** `lastWrites` settles when the main process has written all story files. */
  constructor(
    private readonly runtime: DesktopRuntime,
    private readonly lastWrites: () => Promise<unknown> = async () => {},
  ) {}

  attachWindowCloseFlush(window: DesktopWindow): void {
    this.flushable.add(window);
    window.on('close-request', (request) => {
      // A flush allows one close. If the page keeps its window open, the next close flushes again.
      if (this.allowQuit || this.letThrough.delete(window) || !window.hasPage) return;
      request.prevent();
      if (!this.flushing.has(window)) void this.flushAndClose(window);
    });
  }

  private async flushAndClose(window: DesktopWindow): Promise<void> {
    this.flushing.add(window);
    const outcome = await this.flush(window);
    this.flushing.delete(window);
    if (window.isDestroyed || keepsOpen(outcome)) return;
    if (outcome === 'given-up') return window.destroy();
    this.letThrough.add(window);
    window.close();
  }

  /** Whether the page has written what was pending; true also when there is no page left to ask. */
  async flushWindow(window: DesktopWindow): Promise<boolean> {
    return (await this.ask(window)) === 'saved';
  }

  async flushAllWindows(openWindows: OpenWindows): Promise<boolean> {
    const outcomes = await Promise.all(this.underFlush(openWindows).map((window) => this.ask(window)));
    return outcomes.every((outcome) => outcome === 'saved');
  }

  /** Lets the application quit without asking the pages again. */
  markAllowQuit(): void {
    this.allowQuit = true;
  }

  installAppQuitFlush(openWindows: OpenWindows): void {
    this.runtime.app.on('quit-request', (request) => {
      if (this.allowQuit) return;
      request.prevent();
      if (!this.quitFlushing) void this.flushAndQuit(openWindows, request);
    });
  }

  private async flushAndQuit(openWindows: OpenWindows, request: QuitRequest): Promise<void> {
    this.quitFlushing = true;
    const outcomes = await Promise.all(this.underFlush(openWindows).map((window) => this.flush(window)));
    if (outcomes.some(keepsOpen)) {
      this.quitFlushing = false;
      return;
    }
    await Promise.race([this.lastWrites(), sleep(LAST_WRITES_TIMEOUT_MS, undefined, { ref: false })]);
    this.allowQuit = true;
    for (const window of openWindows()) void window.destroy();
    request.repeat();
  }

  private underFlush(openWindows: OpenWindows): DesktopWindow[] {
    return [...openWindows()].filter((window) => !window.isDestroyed && this.flushable.has(window));
  }

  private async flush(window: DesktopWindow): Promise<FlushOutcome> {
    const outcome = await this.ask(window);
    if (outcome !== 'failed') this.warnedAt.delete(window);
    else if (Date.now() - (this.warnedAt.get(window) ?? -Infinity) < DISCARD_OFFER_MS) return 'given-up';
    else this.warnedAt.set(window, Date.now());
    return outcome;
  }

  private ask(window: DesktopWindow): Promise<FlushOutcome> {
    if (window.isDestroyed || !window.hasPage) return Promise.resolve('saved');
    const id = ++this.lastRequest;
    return new Promise((resolve) => {
      let left = LONGEST_FLUSH_MS;
      let silence = 0;
      const settle = (outcome: FlushOutcome) => {
        clearInterval(timer);
        stopListening();
        stopWatching();
        resolve(outcome);
      };
      const timer = setInterval(() => {
        left -= TICK_MS;
        silence += TICK_MS;
        if (left <= 0 || silence >= FLUSH_BEFORE_CLOSE_TIMEOUT_MS) settle('given-up');
      }, TICK_MS);
      const stopWatching = window.on('closed', () => settle('saved'));
      const stopListening = this.runtime.channels.listen('project:flush-ack', (from, payload) => {
        const answer = payload as { id?: unknown; ok?: unknown } | null;
        if (from !== window || answer?.id !== id) return;
        // The page is still saving, so it hasn't hung.
        if (answer.ok === 'saving') silence = 0;
        else if (answer.ok === 'stays') settle('stays');
        else settle(answer.ok === false ? 'failed' : 'saved');
      });
      window.send('project:flush-before-close', { id, timeoutMs: FLUSH_BEFORE_CLOSE_TIMEOUT_MS });
    });
  }
}
