import { ChevronLeft, ChevronRight, Gauge, Play, Repeat } from 'lucide-react';
import type { PointerEvent } from 'react';
import { clamp } from '#core';
import type { StageSegmentedConfig } from '#schema';
import { useBufferedEdit } from '#studio/components/inputs/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { Measure } from '../../card/rows.tsx';
import { useFrameMetadata } from './frameMetadata.ts';

/** A part of the track that is narrower, in percent, has no room for its label. */
const LABEL_ROOM = 22;

interface FrameTimelineProps {
  assetUrl: string;
  format: 'lottie' | 'pag';
  introEndSec: number;
  onChange: (segments: StageSegmentedConfig) => void;
}

/** Places the cut between the intro, which plays once, and the rest, which loops. */
export function AnimationFrameTimeline({ assetUrl, format, introEndSec, onChange }: FrameTimelineProps) {
  const { totalFrames, fps } = useFrameMetadata(assetUrl, format);
  const toFrame = (frame: number) => clamp(Math.round(frame), 0, totalFrames);
  const toSeconds = (frame: number) => Number((frame / fps).toFixed(3));
  // A drag shows at once, and is one edit when it ends.
  const cut = useBufferedEdit<number, number>({
    value: toFrame(introEndSec * fps),
    pauseMs: Infinity,
    toDraft: toFrame,
    fromDraft: toFrame,
    onCommit: (frame) =>
      onChange({ introEndSec: toSeconds(frame), loopStartSec: toSeconds(frame), loopEndSec: toSeconds(totalFrames) }),
  });
  const frame = toFrame(cut.draft);
  const split = (frame / totalFrames) * 100;
  const follow = ({ currentTarget, clientX }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    if (width > 0) cut.edit(toFrame(((clientX - left) / width) * totalFrames));
  };
  return (
    <div className="frame-timeline">
      <div className="sticker-line justify-between">
        <span className="flex items-center gap-1 font-medium text-text">
          <Gauge />
          分段循环帧切分
        </span>
        <span>{`总长: ${totalFrames} 帧 ${fps} FPS (${(totalFrames / fps).toFixed(2)}s)`}</span>
      </div>
      <div className="flex justify-between gap-1 text-2xs">
        <span className="shrink-0">0 帧</span>
        <span className="text-center text-accent">{`切分点: 第 ${frame} 帧 (${(frame / fps).toFixed(2)}s)`}</span>
        <span className="shrink-0">{totalFrames} 帧</span>
      </div>
      <div
        className="frame-track"
        role="group"
        aria-label="帧切分轨道"
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          follow(event);
        }}
        onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && follow(event)}
        onLostPointerCapture={cut.finish}
      >
        <span className="bg-accent-soft text-text" style={{ width: `${split}%` }}>
          {split >= LABEL_ROOM && (
            <>
              <Play />
              {`进场 (0~${frame})`}
            </>
          )}
        </span>
        <span className="flex-1">
          {100 - split >= LABEL_ROOM && (
            <>
              <Repeat />
              {`循环 (${frame}~${totalFrames})`}
            </>
          )}
        </span>
        <i style={{ left: `${split}%` }} />
      </div>
      <div className="sticker-line justify-between">
        <StudioButton size="compact" disabled={frame <= 0} onClick={() => cut.set(frame - 1)}>
          <ChevronLeft />
          -1帧
        </StudioButton>
        <Measure
          before="切分帧:"
          unit={`/ ${totalFrames}`}
          min={0}
          max={totalFrames}
          value={frame}
          onCommit={cut.set}
        />
        <StudioButton size="compact" disabled={frame >= totalFrames} onClick={() => cut.set(frame + 1)}>
          +1帧
          <ChevronRight />
        </StudioButton>
      </div>
    </div>
  );
}
