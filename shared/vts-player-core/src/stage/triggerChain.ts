/** How many receivers one event may run, so that a runaway chain ends soon. */
const MAX_RECEIVER_RUNS = 10_000;
/**
 * The deepest nesting of calls, two for each receiver that triggers the next one. It keeps the call stack from
 * overflowing, with room to spare for the host's own calls.
 */
const MAX_DEPTH = 400;

/** Counts the receivers that one outside event sets off, and stops them if they trigger each other without end. */
export class TriggerChain {
  private depth = 0;
  private receiverRuns = 0;
  private isCut = false;
  /** Whether an exit was taken. Then nothing is tried again. */
  hasLeft = false;
  /** Set while what was locked is tried again. Holds the receivers that have done so, lest they repeat each other. */
  repeated: Set<unknown> | null = null;

  /** `onCut` is called if receivers were held back, once per outside event. `onEnd` tries again what was locked. */
  constructor(private readonly host: { onCut: () => void; onEnd: () => void }) {}

  /** Runs a part of the chain. What it sets off is also a repeat, unless a receiver acts there for the first time. */
  run(part: () => void, repeated = this.repeated): void {
    const repeatedAround = this.repeated;
    this.repeated = repeated;
    this.depth++;
    try {
      part();
      // What opens in the first round may open more in the second.
      for (let round = 0; round < 2 && this.depth === 1 && !this.hasLeft; round++) {
        this.repeated = new Set();
        this.host.onEnd();
      }
    } finally {
      this.repeated = repeatedAround;
      this.depth--;
      if (this.depth === 0) {
        this.receiverRuns = 0;
        this.isCut = this.hasLeft = false;
      }
    }
  }

  /** Whether one more receiver may run. */
  admitReceiver(): boolean {
    if (this.depth < MAX_DEPTH && this.receiverRuns < MAX_RECEIVER_RUNS) {
      this.receiverRuns++;
      return true;
    }
    if (!this.isCut) this.host.onCut();
    this.isCut = true;
    return false;
  }
}
