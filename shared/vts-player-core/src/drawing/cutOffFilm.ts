/** Detects a film that breaks off before its first frame. Browsers raise no error, but loop it without a pause. */
export function whenCutOff(clip: HTMLVideoElement, giveUp: () => void): () => void {
  clip.onended = clip.onseeked = () => clip.getVideoPlaybackQuality().totalVideoFrames === 0 && giveUp();
  return () => (clip.onended = clip.onseeked = null);
}
