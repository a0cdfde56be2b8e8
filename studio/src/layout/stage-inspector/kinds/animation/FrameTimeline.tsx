/*
 * Draws a track split in two at a movable cut and turns the cut into the three times of a
 * segmented loop. Times come in as seconds, are handled as whole frames using the file's frame
 * count and rate, and go out as seconds again. Dragging, the step buttons and the number field all
 * go through one buffered edit, whose draft drives the display.
 */
import { ChevronLeft, ChevronRight, Gauge, Play, Repeat } from 'lucide-react';
import type { PointerEvent } from 'react';
import { clamp } from '#core';
import type { StageSegmentedConfig } from '#schema';
import { useBufferedEdit } from '#studio/components/inputs/bufferedEdit.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { Measure } from '../../card/rows.tsx';
import { useFrameMetadata } from './frameMetadata.ts';

/** The least width, in percent of the track, at which a part has room for its label. */
const LABEL_ROOM = 22;

interface FrameTimelineProps {
  assetUrl: string;
  format: 'lottie' | 'pag';
  introEndSec: number;
  /**
   * Receives all three times at once, even though the author moves only the cut.
   */
  onChange: (segments: StageSegmentedConfig) => void;
}

/** Places the cut between the intro, which plays once, and the rest, which loops. */
export function AnimationFrameTimeline({ assetUrl, format, introEndSec, onChange }: FrameTimelineProps) {
  const { t } = useLanguage();
  // These are assumed numbers until the file has been read, so the track may rescale shortly after
  // it first appears.
  const { totalFrames, fps } = useFrameMetadata(assetUrl, format);
  // Both ends are allowed. With 60 frames, 61.4 becomes 60 and -3 becomes 0.
  const toFrame = (frame: number) => clamp(Math.round(frame), 0, totalFrames);
  // Three decimals are enough to find the frame again: frame 10 at 30 fps is stored as 0.333,
  // which reads back as 9.99 and rounds to 10.
  const toSeconds = (frame: number) => Number((frame / fps).toFixed(3));
  // While the cut is dragged, only the display follows. The end of the drag makes one edit.
  const cut = useBufferedEdit<number, number>({
    value: toFrame(introEndSec * fps),
    pauseMs: Infinity,
    toDraft: toFrame,
    fromDraft: toFrame,
    // The loop starts where the intro ends and runs to the end of the file. A cut at frame 15 of
    // 60 at 30 fps gives 0.5, 0.5 and 2 seconds.
    onCommit: (frame) =>
      onChange({ introEndSec: toSeconds(frame), loopStartSec: toSeconds(frame), loopEndSec: toSeconds(totalFrames) }),
  });
  // Limited again here, because totalFrames can shrink while a draft made under the larger count
  // is still held.
  const frame = toFrame(cut.draft);
  // The frame count is at least 1, so this can't divide by zero. Frame 15 of 60 gives 25, which
  // leaves room for both labels.
  const split = (frame / totalFrames) * 100;
  // Measures against the whole track, even when the pointer is over a label. On a 300 px track
  // with 60 frames, 100 px from the left is frame 20.
  const follow = ({ currentTarget, clientX }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    if (width > 0) cut.edit(toFrame(((clientX - left) / width) * totalFrames));
  };
  return (
    <div className="frame-timeline">
      <div className="sticker-line justify-between">
        <span className="flex items-center gap-1 font-medium text-text">
          <Gauge />
          {t('stage.kinds.intro_loop', '分段循环帧切分')}
        </span>
        <span>
          {t('stage.kinds.frames_fps', '总长: {totalFrames} 帧 {fps} FPS ({seconds}s)', {
            totalFrames,
            fps,
            seconds: (totalFrames / fps).toFixed(2),
          })}
        </span>
      </div>
      <div className="flex justify-between gap-1 text-2xs">
        <span className="shrink-0">{t('stage.kinds.frame', '0 帧')}</span>
        <span className="text-center text-accent">
          {t('stage.kinds.cut_frame', '切分点: 第 {frame} 帧 ({seconds}s)', {
            frame,
            seconds: (frame / fps).toFixed(2),
          })}
        </span>
        <span className="shrink-0">
          {totalFrames} {t('stage.kinds.frames', '帧')}
        </span>
      </div>
      <div
        className="frame-track"
        role="group"
        aria-label={t('stage.kinds.track_cut_intro', '帧切分轨道')}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          // Capture keeps moves coming after the pointer leaves the track, and it also marks the
          // drag as active, since onPointerMove ignores pointers without it. Losing it ends the
          // drag and finishes the edit.
          event.currentTarget.setPointerCapture(event.pointerId);
          // Follows at once, so that a click without movement also places the cut.
          follow(event);
        }}
        onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && follow(event)}
        onLostPointerCapture={cut.finish}
      >
        <span className="bg-accent-soft text-text" style={{ width: `${split}%` }}>
          {split >= LABEL_ROOM && (
            <>
              <Play />
              {t('stage.kinds.intro', '进场 (0~{frame})', { frame })}
            </>
          )}
        </span>
        <span className="flex-1">
          {100 - split >= LABEL_ROOM && (
            <>
              <Repeat />
              {t('stage.kinds.loop', '循环 ({frame}~{totalFrames})', { frame, totalFrames })}
            </>
          )}
        </span>
        <i style={{ left: `${split}%` }} />
      </div>
      <div className="sticker-line justify-between">
        <StudioButton size="compact" disabled={frame <= 0} onClick={() => cut.set(frame - 1)}>
          <ChevronLeft />
          {t('stage.kinds.frame_2', '-1帧')}
        </StudioButton>
        <Measure
          before={t('stage.kinds.cut', '切分帧:')}
          unit={`/ ${totalFrames}`}
          min={0}
          max={totalFrames}
          value={frame}
          onCommit={cut.set}
        />
        <StudioButton size="compact" disabled={frame >= totalFrames} onClick={() => cut.set(frame + 1)}>
          {t('stage.kinds.frame_3', '+1帧')}
          <ChevronRight />
        </StudioButton>
      </div>
    </div>
  );
}
