export const SEEK_TOLERANCE_SEC = 0.01;

const seekSlots = new WeakMap<HTMLVideoElement, { pendingTarget: number | null }>();

/** Seeks in a video. Requests during a seek wait for its end, and only the last of them is carried out. */
export function seekVideo(video: HTMLVideoElement | null, seconds: number): void {
  if (!video || !Number.isFinite(seconds) || seconds < 0) return;
  const target = video.duration > 0 ? Math.min(seconds, video.duration) : seconds;
  const slot = seekSlots.get(video) ?? createSlot(video);
  slot.pendingTarget = video.seeking ? target : null;
  if (!video.seeking && Math.abs(video.currentTime - target) > SEEK_TOLERANCE_SEC) video.currentTime = target;
}

function createSlot(video: HTMLVideoElement) {
  const slot = { pendingTarget: null as number | null };
  seekSlots.set(video, slot);
  video.addEventListener('seeked', () => slot.pendingTarget !== null && seekVideo(video, slot.pendingTarget));
  return slot;
}
