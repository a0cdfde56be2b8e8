export interface RenderCoalescer<T> {
  push: (value: T) => void;
  /** Drops what waits. */
  cancel: () => void;
  /** Changes the window for later values. A value that waits keeps its time. */
  setWindow: (windowMs: number) => void;
  /** Delivers what waits at once. */
  flush: () => void;
}

/**
 * Passes on the first value of a burst at once and then only the latest, once in each window. The clock may be any that
 * counts milliseconds.
 */
export function createRenderCoalescer<T>(
  sink: (value: T) => void,
  windowMs: number,
  now: () => number = Date.now,
): RenderCoalescer<T> {
  /** In a box, for null is a value too. */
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
      // A clock that was set back would otherwise hold everything until it has caught up.
      if (elapsed >= windowMs || elapsed < 0) return deliver(value);
      pending = { value };
      timer ??= setTimeout(flush, windowMs - elapsed);
    },
    cancel,
    setWindow: (next) => void (windowMs = next),
    flush,
  };
}
