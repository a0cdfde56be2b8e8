/*
 * Creates and plays a preview video in step with the pointer. Entering the preview starts a timer,
 * which sets `isArmed` once the canvas is at rest; the component that uses the hook can then mount
 * a video element, and `bindVideo` gives it its source. Playing by hover needs both `isArmed` and
 * `isHovered`. Leaving doesn't undo the arming, so a later hover plays without the delay.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { isCanvasGestureMoving } from '../canvas/gestureFlag.ts';
import { releaseVideo } from '#studio/state/media/decodeFirstFrame.ts';

/** How long the pointer has to stay on a preview before the video element is created. */
const HOVER_ARM_DELAY_MS = 200;

export type HoverPlayback = ReturnType<typeof useHoverPlayback>;

/** Plays a preview while the pointer is on it, if `nodeHoverPlay` is set. */
export function useHoverPlayback(videoSrc: string, nodeHoverPlay: boolean) {
  const video = useRef<HTMLVideoElement>(null);
  const armTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // The hook only reads this flag. The caller sets it for the length of a seek and has to clear
  // it, or leaving no longer pauses the video.
  const isSeekingRef = useRef(false);
  const [isHovered, setIsHovered] = useState(false);
  const [isArmed, setIsArmed] = useState(false);
  const [isPlaying, setIsPlaying] = useState(false);
  const [progress, setProgress] = useState(0);
  const [duration, setDuration] = useState(0);

  useEffect(() => () => clearTimeout(armTimer.current), []);

  // If the browser refuses to play, the still just stays.
  const play = useCallback(() => void video.current?.play().catch(() => undefined), []);
  const pause = useCallback(() => video.current?.pause(), []);
  useEffect(() => {
    if (isArmed && isHovered && nodeHoverPlay && !isCanvasGestureMoving()) play();
  }, [isArmed, isHovered, nodeHoverPlay, play]);

  // The callback changes with `videoSrc`, so React runs the old cleanup, which releases the
  // element, and then binds the element again with the new address.
  const bindVideo = useCallback(
    (element: HTMLVideoElement) => {
      video.current = element;
      element.src = videoSrc;
      return () => {
        video.current = null;
        releaseVideo(element);
      };
    },
    [videoSrc],
  );

  // If the pointer enters at 0 ms and a canvas gesture ends at 250 ms, the check at 200 ms starts
  // the timer again and the one at 400 ms arms.
  const armAfterRest = () => {
    clearTimeout(armTimer.current);
    armTimer.current = setTimeout(
      () => (isCanvasGestureMoving() ? armAfterRest() : setIsArmed(true)),
      HOVER_ARM_DELAY_MS,
    );
  };
  const readDuration = () => {
    // The duration is NaN before the metadata are loaded and Infinity for an endless stream. Both
    // become 0, which makes `seek` do nothing.
    const seconds = video.current?.duration ?? 0;
    setDuration(Number.isFinite(seconds) ? seconds : 0);
  };

  return {
    isHovered,
    isArmed,
    isPlaying,
    progress,
    duration,
    isSeekingRef,
    play,
    pause,
    bindVideo,
    seek: (ratio: number) => {
      if (!video.current || duration <= 0) return;
      video.current.currentTime = ratio * duration;
      setProgress(ratio * duration);
    },
    hoverHandlers: {
      onPointerEnter: () => {
        setIsHovered(true);
        if (videoSrc && !isArmed) armAfterRest();
      },
      /** Does nothing during a seek, when the pointer may leave the card. */
      onPointerLeave: () => {
        if (isSeekingRef.current) return;
        setIsHovered(false);
        clearTimeout(armTimer.current);
        pause();
      },
    },
    videoHandlers: {
      onPlay: () => setIsPlaying(true),
      onPause: () => setIsPlaying(false),
      onEnded: () => setIsPlaying(false),
      onTimeUpdate: () => !isSeekingRef.current && setProgress(video.current?.currentTime ?? 0),
      onLoadedMetadata: readDuration,
      onDurationChange: readDuration,
    },
  };
}
