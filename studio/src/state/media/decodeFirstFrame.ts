/** Decodes stills of videos in the page, a few at a time. */

export const decoding = {
  /** Maximum width of a still, in pixels. */
  width: 480,
  concurrency: 2,
};

interface StillFormat {
  /** A smaller video is not enlarged. */
  width: number;
  type: string;
  quality: number;
  timeoutMs: number;
}

const THUMBNAIL = { type: 'image/jpeg', quality: 0.7, timeoutMs: 2500 };
/** Some videos have no frame at time 0. */
const FIRST_FRAME_AT = 0.001;
const SEEK_TOLERANCE = 0.01;

/** The page can't load the video: it may be missing, broken or of an unknown format. */
export class UnplayableVideoError extends Error {}

export const abortError = (): DOMException => new DOMException('Thumbnail task cancelled', 'AbortError');

let activeCount = 0;
const waiting: (() => void)[] = [];

function startWaiting(): void {
  while (activeCount < decoding.concurrency && waiting.length > 0) waiting.shift()!();
}

/**
 * Decodes a video's first frame to a JPEG data URL, when its turn has come. The signal cancels it, also while it waits.
 */
export function decodeFirstFrame(src: string, signal: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return reject(abortError());
    const start = () => {
      activeCount++;
      signal.removeEventListener('abort', leaveQueue);
      void readFirstFrame(src, signal, { ...THUMBNAIL, width: decoding.width })
        .finally(() => {
          activeCount--;
          startWaiting();
        })
        .then(resolve, reject);
    };
    const leaveQueue = () => {
      waiting.splice(waiting.indexOf(start), 1);
      reject(abortError());
    };
    signal.addEventListener('abort', leaveQueue, { once: true });
    waiting.push(start);
    startWaiting();
  });
}

/** Decodes the first frame to a data URL at once, without waiting for a turn. */
export async function readFirstFrame(src: string, signal: AbortSignal, format: StillFormat): Promise<string> {
  const video = document.createElement('video');
  // The page can read the pixels of a video from another host only if that host allows it (CORS).
  video.crossOrigin = 'anonymous';
  video.muted = true;
  video.preload = 'metadata';
  const finished = new AbortController();
  const options = { once: true, signal: finished.signal };
  try {
    return await new Promise<string>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('Thumbnail decode timed out')), format.timeoutMs);
      finished.signal.addEventListener('abort', () => clearTimeout(timer));
      signal.addEventListener('abort', () => reject(abortError()), options);
      video.addEventListener(
        'error',
        () => reject(new UnplayableVideoError(`Failed to decode thumbnail: ${src}`)),
        options,
      );
      video.addEventListener('loadedmetadata', () => (video.currentTime = FIRST_FRAME_AT), options);
      video.addEventListener(
        'seeked',
        () => {
          try {
            resolve(drawStill(video, format));
          } catch (error) {
            reject(error);
          }
        },
        options,
      );
      video.src = src;
    });
  } finally {
    finished.abort();
    releaseVideo(video);
  }
}

function drawStill(video: HTMLVideoElement, { width, type, quality }: StillFormat): string {
  const { videoWidth, videoHeight, currentTime } = video;
  if (!videoWidth || !videoHeight || Math.abs(currentTime - FIRST_FRAME_AT) > SEEK_TOLERANCE) {
    throw new Error('First frame unavailable');
  }
  const scale = Math.min(1, width / videoWidth);
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(videoWidth * scale);
  canvas.height = Math.round(videoHeight * scale);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Thumbnail canvas unavailable');
  context.drawImage(video, 0, 0, canvas.width, canvas.height);
  const still = canvas.toDataURL(type, quality);
  if (!still.startsWith(`data:${type}`)) throw new Error('Thumbnail encoding failed');
  return still;
}

/** Releases the video's decoder, which a removed element could keep for a long time. */
export function releaseVideo(video: HTMLVideoElement): void {
  video.pause();
  video.removeAttribute('src');
  video.load();
}
