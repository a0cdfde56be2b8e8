export interface RenderCoalescer<T> {
  push: (value: T) => void;
  /** Drops the waiting value. */
  cancel: () => void;
  /** Changes the window for later values. The value that waits now keeps its time. */
  setWindow: (windowMs: number) => void;
  /** Delivers the waiting value at once. */
  flush: () => void;
}

/**
 * Passes on the first value of a burst at once, and then only the latest value once per window. `now` gives the time
 * in milliseconds.
 */
export function createRenderCoalescer<T>(
  sink: (value: T) => void,
  windowMs: number,
  now: () => number = Date.now,
): RenderCoalescer<T> {
  /** Wrapped in an object, since null is a valid value too. */
  let pending: { value: T } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastDelivery = 0;

  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
    pending = undefined;
  };
  const deliver = (value: T) => {
    cancel();
    lastDelivery = now();
    sink(value);
  };
  const flush = () => {
    if (pending) deliver(pending.value);
  };

  return {
    push(value) {
      const elapsed = now() - lastDelivery;
      // If the clock was set back, deliver at once instead of waiting until it has caught up.
      if (elapsed >= windowMs || elapsed < 0) return deliver(value);
      pending = { value };
      timer ??= setTimeout(flush, windowMs - elapsed);
    },
    cancel,
    setWindow: (next) => void (windowMs = next),
    flush,
  };
}
