/*
 * Draws the play, seek and enlarge controls over a card's video. The playback object owns the
 * state: the buttons and the track call its functions, and its progress and duration come back as
 * the clock and the filled part of the track.
 */
import { Maximize2, Pause, Play } from 'lucide-react';
import type { CSSProperties, PointerEvent } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatClock } from '#studio/state/media/formatMedia.ts';
import type { HoverPlayback } from './hoverPlayback.ts';

interface PreviewControlsProps {
  playback: HoverPlayback;
  onEnlarge: () => void;
}

/** The playback controls on a card. The browser's own would keep the card from being dragged by its video. */
export function PreviewControls({ playback, onEnlarge }: PreviewControlsProps) {
  const { t } = useLanguage();
  const { isPlaying, progress, play, pause } = playback;
  const enlarge = t('canvas.card.enlarge', '大屏预览素材');
  return (
    <div className="sn-controls nodrag nopan">
      <button
        type="button"
        title={isPlaying ? t('canvas.card.pause', '暂停') : t('canvas.card.play', '播放')}
        onClick={isPlaying ? pause : play}
      >
        {isPlaying ? <Pause size={11} fill="currentColor" /> : <Play size={11} fill="currentColor" />}
      </button>
      <SeekTrack {...playback} />
      <span className="sn-controls-clock">{formatClock(progress)}</span>
      <button type="button" title={enlarge} aria-label={enlarge} onClick={onEnlarge}>
        <Maximize2 size={11} />
      </button>
    </div>
  );
}

function SeekTrack({ progress, duration, isSeekingRef, seek }: HoverPlayback) {
  const { t } = useLanguage();
  const seekTo = ({ clientX, currentTarget }: PointerEvent) => {
    // Turns the pointer's place into a share of the track: with left 100 and width 200, an x of
    // 150 seeks to 0.25, and 400 is clamped to 1. A track without width is skipped, as it would
    // divide by zero.
    const { left, width } = currentTarget.getBoundingClientRect();
    if (width > 0) seek(Math.min(1, Math.max(0, (clientX - left) / width)));
  };
  const stopSeeking = () => {
    isSeekingRef.current = false;
  };
  // Stays 0 until the duration is known.
  const played = duration > 0 ? Math.min(1, progress / duration) : 0;
  return (
    <div
      className="sn-seek"
      title={t('canvas.card.seek', '拖动预览播放进度')}
      style={{ '--played': `${played * 100}%` } as CSSProperties}
      onPointerDown={(event) => {
        event.preventDefault();
        event.stopPropagation();
        // Moves seek only while this is set. The capture keeps them coming when the pointer leaves
        // the thin track, and a cancelled pointer clears the flag just as a release does.
        isSeekingRef.current = true;
        event.currentTarget.setPointerCapture(event.pointerId);
        seekTo(event);
      }}
      onPointerMove={(event) => isSeekingRef.current && seekTo(event)}
      onPointerUp={stopSeeking}
      onPointerCancel={stopSeeking}
    />
  );
}
