import { isAskingForHosts, webHostsAnswered } from '../files/webHosts.tsx';

const PROBE_TIMEOUT_MS = 10_000;
/** The time limit for reading a recording to its end. */
const END_TIMEOUT_MS = 60_000;

/** Finds a video's length in seconds; null when it can't be read. */
export async function detectVideoDuration(address: string): Promise<number | null> {
  const seconds = (await probeVideo(address, true))?.seconds ?? 0;
  return Number.isFinite(seconds) && seconds > 0 ? seconds : null;
}

interface VideoProbe {
  seconds: number;
  /** False when this machine can't decode the picture, even where the sound plays. */
  hasPicture: boolean;
}

/**
 * Loads a video's metadata; null if the video doesn't load in time. Recordings of browsers don't state their length, so
 * `readsToEnd` finds it by a jump to the end.
 */
export function probeVideo(address: string, readsToEnd = false): Promise<VideoProbe | null> {
  return new Promise((resolve) => {
    const video = document.createElement('video');
    const finished = new AbortController();
    const settle = (probe: VideoProbe | null) => {
      if (finished.signal.aborted) return;
      finished.abort();
      clearTimeout(timer);
      // Stops loading and releases the decoder.
      video.removeAttribute('src');
      video.load();
      resolve(probe);
    };
    let timer = setTimeout(() => void giveUp(), PROBE_TIMEOUT_MS);
    const giveUp = async () => {
      if (!isAskingForHosts()) return settle(null);
      await webHostsAnswered();
      // Loading begins only after the author has allowed the host, so the time limit starts again.
      timer = setTimeout(() => settle(null), isAskingForHosts() ? 0 : PROBE_TIMEOUT_MS);
    };
    const on = (event: string, listener: () => void) =>
      video.addEventListener(event, listener, { signal: finished.signal });
    const report = () => settle({ seconds: video.duration, hasPicture: video.videoWidth > 0 });
    on('loadedmetadata', () => {
      if (!readsToEnd || video.duration < Infinity) return report();
      clearTimeout(timer);
      timer = setTimeout(report, END_TIMEOUT_MS);
      on('durationchange', report);
      video.currentTime = 1e9;
    });
    on('error', () => settle({ seconds: 0, hasPicture: false }));
    on('abort', () => settle(null));
    video.preload = 'metadata';
    video.muted = true;
    video.src = address;
  });
}

export const roundVideoDurationSeconds = (seconds: number): number => Math.round(seconds * 10) / 10;
