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
  /** Whether a variable has changed. */
  hasChanged = false;
  /** Whether an exit was taken. */
  hasLeft = false;

  /** Called once per outside event: `onCut` if receivers were held back, `onChanged` at the end if variables changed. */
  constructor(private readonly host: { onCut: () => void; onChanged: () => void }) {}

  /** Runs a part of the chain. The outermost part is the outside event. */
  run(part: () => void): void {
    this.depth++;
    try {
      part();
      if (this.depth === 1 && this.hasChanged) this.host.onChanged();
    } finally {
      this.depth--;
      if (this.depth === 0) {
        this.receiverRuns = 0;
        this.isCut = this.hasChanged = this.hasLeft = false;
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
