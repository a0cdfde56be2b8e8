export const TRANSCODE_CANCELLED = 'TRANSCODE_CANCELLED';

/** Tells media tasks when to stop. */
export interface BuildCancelToken {
  readonly isCancelled: boolean;
  /** Calls `callback` when the task is cancelled; at once if it already is. */
  onCancel(callback: () => void): void;
}

export class CancelSource implements BuildCancelToken {
  isCancelled = false;
  #callbacks: (() => void)[] = [];

  onCancel(callback: () => void): void {
    if (this.isCancelled) callback();
    else this.#callbacks.push(callback);
  }

  readonly cancel = (): void => {
    if (this.isCancelled) return;
    this.isCancelled = true;
    for (const callback of this.#callbacks.splice(0)) {
      try {
        callback();
      } catch (error) {
        console.warn('[buildCancellation] cancellation callback failed', error);
      }
    }
  };

  forgetCallbacks(): void {
    this.#callbacks = [];
  }
}

export function cancelledBy(signal: AbortSignal): BuildCancelToken {
  const source = new CancelSource();
  signal.addEventListener('abort', source.cancel, { once: true });
  if (signal.aborted) source.cancel();
  return source;
}

/** Builds run one at a time. */
let currentBuild: CancelSource | null = null;

export function createBuildCancellation(signal?: AbortSignal): { cancelToken: BuildCancelToken; dispose(): void } {
  const build = new CancelSource();
  currentBuild = build;
  signal?.addEventListener('abort', build.cancel, { once: true });
  if (signal?.aborted) build.cancel();
  return {
    cancelToken: build,
    dispose() {
      signal?.removeEventListener('abort', build.cancel);
      build.forgetCallbacks();
      if (currentBuild === build) currentBuild = null;
    },
  };
}

export const cancelActiveExport = (): void => currentBuild?.cancel();
