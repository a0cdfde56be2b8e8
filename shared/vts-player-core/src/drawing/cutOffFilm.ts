/** A file that breaks off before its first frame raises no error: it shows nothing, and loops thousands of times a second. */
export function whenCutOff(clip: HTMLVideoElement, giveUp: () => void): () => void {
  clip.onended = clip.onseeked = () => clip.getVideoPlaybackQuality().totalVideoFrames === 0 && giveUp();
  return () => (clip.onended = clip.onseeked = null);
}
