/*
 * Owns the player adapter and offers it as React state, a frame store and a set of controls. The
 * main effect creates an adapter for the address, loads it into the holder, copies its current
 * frame into the store on each animation frame and destroys it on clean-up. The two short effects
 * must stay after it, since they expect `player.current` to be filled.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { useLatest } from '#studio/components/useLatest.ts';
import { DotLottiePlayerAdapter, PagPlayerAdapter } from '#studio/layout/assets/animation/adapters.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';

export interface PlaySettings {
  isLoop: boolean;
  speed: number;
}

export type Transport = ReturnType<typeof useTransport>;

/** Plays an animation in the holder. Changes of looping and speed don't load it again. */
export function useTransport(
  url: string,
  isPag: boolean,
  holder: RefObject<HTMLElement | null>,
  settings: PlaySettings,
) {
  const player = useRef<DotLottiePlayerAdapter | PagPlayerAdapter>(null);
  const [loaded, setLoaded] = useState({ isLoading: true, loadError: '', duration: 0, totalFrames: 0 });
  // Starts as true to match `autoplay` below.
  const [isPlaying, setIsPlaying] = useState(true);
  /** The current frame. It changes all the time, so it is a store, and only the scrubber renders again. */
  const [frame] = useState(() => createSignalStore(0));
  const isScrubbing = useRef(false);
  const latest = useLatest(settings);

  useEffect(() => {
    let isLive = true;
    // Read through the ref, not as dependencies; otherwise a change of speed would destroy the
    // player and load the file again.
    const { isLoop: loop, speed } = latest.current;
    // Reaching the end stops playback just when looping is off. It is ignored during a drag,
    // because `endScrub` must still see that the animation was playing when the drag began.
    const onComplete = () => isLive && !latest.current.isLoop && !isScrubbing.current && setIsPlaying(false);
    const Adapter = isPag ? PagPlayerAdapter : DotLottiePlayerAdapter;
    const adapter = new Adapter({ autoplay: true, fit: 'contain', loop, speed, onComplete });
    player.current = adapter;
    // Serves success and failure alike. After clean-up it does nothing, so a late result of a
    // destroyed adapter can't overwrite the state.
    const settle = (loadError: string) =>
      isLive &&
      setLoaded({
        isLoading: false,
        loadError,
        duration: adapter.getDuration(),
        totalFrames: adapter.getTotalFrames(),
      });
    adapter.load(url, holder.current!).then(
      () => settle(''),
      (error: unknown) => settle(errorText(error) || translate('viewer.animation.load_failed', '动效加载失败')),
    );

    const sizes = new ResizeObserver(() => adapter.resize());
    sizes.observe(holder.current!);
    let request = requestAnimationFrame(function tick() {
      frame.set(adapter.getCurrentFrame());
      request = requestAnimationFrame(tick);
    });
    return () => {
      isLive = false;
      sizes.disconnect();
      cancelAnimationFrame(request);
      adapter.destroy();
    };
  }, [url, isPag, holder, frame, latest]);

  useEffect(() => player.current!.setLoop(settings.isLoop), [settings.isLoop]);
  useEffect(() => player.current!.setSpeed(settings.speed), [settings.speed]);

  /** Plays on, or from the start if the animation has ended. */
  const play = () => {
    player.current!.play();
    setIsPlaying(true);
  };
  return {
    ...loaded,
    isPlaying,
    frame,
    togglePlay: () => {
      if (!isPlaying) return play();
      player.current!.pause();
      setIsPlaying(false);
    },
    restart: () => {
      player.current!.setProgress(0);
      play();
    },
    /** Pauses the animation during the drag. `isPlaying` stays as it was, so `endScrub` knows whether to play on. */
    startScrub: () => {
      isScrubbing.current = true;
      player.current!.pause();
    },
    scrubTo: (fraction: number) => {
      player.current!.setProgress(fraction);
      // Sets the store at once, so the scrubber needn't wait for the next tick to compare its
      // thumb with the new frame.
      frame.set(player.current!.getCurrentFrame());
    },
    endScrub: () => {
      // The flag is tested first, so a pointer release without a started drag doesn't call `play`.
      if (isScrubbing.current && isPlaying) play();
      isScrubbing.current = false;
    },
  };
}
