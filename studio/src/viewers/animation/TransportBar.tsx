/*
 * Draws the controls below an animation: play, restart, slider, looping and speed. The buttons
 * call the transport, while looping and speed go to the parent through `onChange`, as a complete
 * settings object each time. `Scrubber` alone subscribes to the frame store, so a new frame
 * renders the slider and its time but not the buttons.
 */
import { Pause, Play, Repeat, RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { filledTo } from '../viewerParts.tsx';
import { formatAnimationTime, formatFrameCount } from './readouts.ts';
import type { PlaySettings, Transport } from './useTransport.ts';

const SPEEDS = [0.5, 1, 1.5, 2].map((value) => ({ value, label: `${value}x` }));
/**
 * The slider moves in whole steps from 0 to 1000, and dividing by this gives the fraction to seek
 * to: step 250 is 0.25.
 */
const SCRUB_STEPS = 1000;

interface TransportBarProps {
  transport: Transport;
  settings: PlaySettings;
  onChange: (settings: PlaySettings) => void;
}

export function TransportBar({ transport, settings, onChange }: TransportBarProps) {
  const { t } = useLanguage();
  const { isPlaying, togglePlay, restart } = transport;
  const { isLoop, speed } = settings;
  const playLabel = isPlaying
    ? t('viewer.animation.pause', '暂停 (空格键)')
    : t('viewer.animation.resume', '播放 (空格键)');
  return (
    <footer className="viewer-controls viewer-transport">
      <IconButton variant="primary" label={playLabel} onClick={togglePlay}>
        {isPlaying ? <Pause /> : <Play />}
      </IconButton>
      <IconButton label={t('viewer.animation.restart', '重新播放')} onClick={restart}>
        <RotateCcw />
      </IconButton>
      <Scrubber {...transport} />
      <IconButton
        label={isLoop ? t('viewer.animation.loop', '循环播放已开启') : t('viewer.animation.once', '单次播放')}
        aria-pressed={isLoop}
        onClick={() => onChange({ speed, isLoop: !isLoop })}
      >
        <Repeat />
      </IconButton>
      <SegmentedControl options={SPEEDS} value={speed} onChange={(next) => onChange({ isLoop, speed: next })} />
    </footer>
  );
}

function Scrubber({ frame, duration, totalFrames, startScrub, scrubTo, endScrub }: Transport) {
  const { t } = useLanguage();
  const currentFrame = useSignalStore(frame);
  // Frames count from 0, so 120 frames end at 119. The minimum of 1 prevents a division by zero
  // for one frame or none.
  const lastFrame = Math.max(1, totalFrames - 1);
  // The slider may have finer steps than the animation has frames, so the thumb stays where it was put until the
  // frame changes.
  const [put, setPut] = useState(0);
  // With 101 frames the last is 100. A thumb put at 0.254 gives round(25.4) = 25, so it stays at
  // 0.254 while frame 25 is current; at frame 26 the fraction becomes 0.26. The cap of 1 covers a
  // frame number beyond the last.
  const fraction = Math.round(put * lastFrame) === currentFrame ? put : Math.min(1, currentFrame / lastFrame);
  const frames = formatFrameCount(totalFrames);
  // Pads the frame number to the length of the total, so the text keeps its length while counting:
  // 7 of 120 gets two leading spaces.
  const place = { frame: String(currentFrame).padStart(frames.length), frames };
  return (
    <>
      <span className="viewer-time">
        {formatAnimationTime(fraction * duration)} / {formatAnimationTime(duration)}
        {totalFrames > 0 && <small>{` (${t('viewer.animation.frame', '{frame} / {frames} 帧', place)})`}</small>}
      </span>
      <input
        type="range"
        className="studio-range"
        style={filledTo(fraction)}
        title={t('viewer.animation.scrub', '拖动逐帧擦帧预览')}
        max={SCRUB_STEPS}
        value={Math.round(fraction * SCRUB_STEPS)}
        onPointerDown={startScrub}
        onPointerUp={endScrub}
        onPointerCancel={endScrub}
        onChange={({ target }) => {
          setPut(target.valueAsNumber / SCRUB_STEPS);
          scrubTo(target.valueAsNumber / SCRUB_STEPS);
        }}
      />
    </>
  );
}
