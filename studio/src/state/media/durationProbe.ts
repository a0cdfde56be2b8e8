const PROBE_TIMEOUT_MS = 10_000;

/** Reads a video's length in seconds from its metadata; null when it can't be read. */
export function detectVideoDuration(address: string): Promise<number | null> {
  return new Promise((resolve) => {
    const video = document.createElement('video');
    const finished = new AbortController();
    const settle = (duration: number | null) => {
      if (finished.signal.aborted) return;
      finished.abort();
      clearTimeout(timer);
      // Lets go of the media.
      video.removeAttribute('src');
      video.load();
      resolve(duration);
    };
    const timer = setTimeout(() => settle(null), PROBE_TIMEOUT_MS);
    const on = (event: string, listener: () => void) =>
      video.addEventListener(event, listener, { signal: finished.signal });
    on('loadedmetadata', () => settle(Number.isFinite(video.duration) && video.duration > 0 ? video.duration : null));
    on('error', () => settle(null));
    on('abort', () => settle(null));
    video.preload = 'metadata';
    video.muted = true;
    video.src = address;
  });
}

export const roundVideoDurationSeconds = (seconds: number): number => Math.round(seconds * 10) / 10;
