import { useEffect, useRef, useState } from 'react';
import { usePlayKey } from '../usePlayKey.ts';
import { decodeWaveform } from './waveform.ts';

const RATES = [0.75, 1, 1.25, 1.5, 2];

const UNPLAYED = {
  isPlaying: false,
  currentTime: 0,
  /** The length that the recording declares; if it declares none, the furthest position that was played. */
  playedDuration: 0,
  decodedDuration: 0,
  waveBars: null as number[] | null,
};

export type VoicePlayback = ReturnType<typeof useVoicePlayback>;

/** Plays a recording and decodes its waveform. `recordedDuration` is the length in its analysis, in seconds. */
export function useVoicePlayback(audioUrl: string, recordedDuration: number) {
  const audio = useRef<HTMLAudioElement>(null);
  const [known, setKnown] = useState({ ...UNPLAYED, audioUrl });
  const [settings, setSettings] = useState({ playbackRate: 1, loop: false, muted: false, volume: 1 });
  if (known.audioUrl !== audioUrl) setKnown({ ...UNPLAYED, audioUrl });

  useEffect(() => {
    const element = new Audio(audioUrl);
    audio.current = element;
    const life = new AbortController();
    const { signal } = life;
    const follow = () => {
      const { paused, ended, currentTime, duration } = element;
      const reached = Number.isFinite(duration) ? duration : currentTime;
      setKnown((last) => {
        const playedDuration = Math.max(last.playedDuration, reached);
        const end = last.decodedDuration || playedDuration;
        return { ...last, isPlaying: !paused && !ended, currentTime: ended ? end : currentTime, playedDuration };
      });
    };
    for (const type of ['play', 'pause', 'ended', 'timeupdate', 'loadedmetadata']) {
      element.addEventListener(type, follow, { signal });
    }
    void decodeWaveform(audioUrl, signal)
      // If the recording can't be decoded, the fallback waveform stays.
      .catch(() => null)
      .then((sound) => {
        if (!sound || signal.aborted) return;
        setKnown((last) => ({ ...last, waveBars: sound.bars, decodedDuration: sound.duration }));
      });
    return () => {
      life.abort();
      element.pause();
    };
  }, [audioUrl]);

  // A new audio element starts at normal speed and unmuted, so it gets the settings too.
  useEffect(() => void Object.assign(audio.current!, settings), [settings, audioUrl]);

  const togglePlay = () => {
    // A recording that can't be played simply stays silent.
    if (audio.current!.paused) audio.current!.play().catch(() => undefined);
    else audio.current!.pause();
  };
  usePlayKey(togglePlay);
  const change = (patch: Partial<typeof settings>) => setSettings({ ...settings, ...patch });
  return {
    ...known,
    duration: known.decodedDuration || known.playedDuration || Math.max(0, recordedDuration),
    settings,
    change,
    togglePlay,
    nextRate: () => change({ playbackRate: RATES[(RATES.indexOf(settings.playbackRate) + 1) % RATES.length]! }),
    seek: (currentTime: number) => {
      audio.current!.currentTime = currentTime;
      setKnown((last) => ({ ...last, currentTime }));
    },
  };
}
