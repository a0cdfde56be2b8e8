import { isAskingForHosts, webHostsAnswered } from '../files/webHosts.tsx';

const PROBE_TIMEOUT_MS = 10_000;

/** Reads a video's length in seconds from its metadata; null when it can't be read. */
export async function detectVideoDuration(address: string): Promise<number | null> {
  const seconds = (await probeVideo(address))?.seconds ?? 0;
  return Number.isFinite(seconds) && seconds > 0 ? seconds : null;
}

interface VideoProbe {
  seconds: number;
  /** False when this machine can't decode the picture, even where the sound plays. */
  hasPicture: boolean;
}

/** Null when the video doesn't answer. */
export function probeVideo(address: string): Promise<VideoProbe | null> {
  return new Promise((resolve) => {
    const video = document.createElement('video');
    const finished = new AbortController();
    const settle = (probe: VideoProbe | null) => {
      if (finished.signal.aborted) return;
      finished.abort();
      clearTimeout(timer);
      // Lets go of the media.
      video.removeAttribute('src');
      video.load();
      resolve(probe);
    };
    let timer = setTimeout(() => void giveUp(), PROBE_TIMEOUT_MS);
    const giveUp = async () => {
      if (!isAskingForHosts()) return settle(null);
      await webHostsAnswered();
      // Only now the video begins to load.
      timer = setTimeout(() => settle(null), isAskingForHosts() ? 0 : PROBE_TIMEOUT_MS);
    };
    const on = (event: string, listener: () => void) =>
      video.addEventListener(event, listener, { signal: finished.signal });
    on('loadedmetadata', () => settle({ seconds: video.duration, hasPicture: video.videoWidth > 0 }));
    on('error', () => settle({ seconds: 0, hasPicture: false }));
    on('abort', () => settle(null));
    video.preload = 'metadata';
    video.muted = true;
    video.src = address;
  });
}

export const roundVideoDurationSeconds = (seconds: number): number => Math.round(seconds * 10) / 10;
