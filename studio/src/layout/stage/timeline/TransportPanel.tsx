/*
 * Renders the timeline's controls: playback, time and frame readouts, trimming and zoom. It holds
 * no state of its own: actions and zoom arrive as props, while the duration, the stickers and the
 * play state come from the session and its transport. The running time is read in two small
 * components near the end, which keeps the rest of the panel from redrawing at every step.
 */
import { Maximize2, Pause, Play, SkipBack, StepBack, StepForward, ZoomIn, ZoomOut } from 'lucide-react';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useStageSession } from '../session/session.ts';
import type { StageTransportController } from '../session/transport.ts';
import { usePlayheadTime, useTransportState } from '../session/usePlayhead.ts';
import { formatTime, FPS, frameAt } from './model.ts';
import type { TimelineZoom } from './useZoom.ts';

export interface Trimming {
  /** The name of the sticker that is trimmed; null while there is none. */
  name: string | null;
  /**
   * None of the three takes a time. The playhead is read when the action runs, so the panel can
   * offer the buttons without following the time itself.
   */
  setInPoint: () => void;
  setOutPoint: () => void;
  setSpanAll: () => void;
}

interface TimelineTransportPanelProps {
  onTogglePlay: () => void;
  onReset: () => void;
  /**
   * Takes -1 or 1 here, a number of frames and not of seconds. The scrubber divides it by `FPS`.
   */
  stepFrame: (direction: number) => void;
  zoom: TimelineZoom;
  /** Absent on stages without stickers, and while the timeline is locked. */
  trimming: Trimming | undefined;
}

export function TimelineTransportPanel({
  onTogglePlay,
  onReset,
  stepFrame,
  zoom,
  trimming,
}: TimelineTransportPanelProps) {
  const { t } = useLanguage();
  const transport = useStageSession((session) => session.transportController);
  // The session's own value, without the floor of 0.1 that the scrubber applies, so the readouts
  // can show a length of 0.
  const duration = useStageSession((session) => session.duration);
  const trackCount = useStageSession(({ entities }) => entities.length);
  // Follows changes of state, not of time. Each state other than 'playing' shows the play icon and
  // its title.
  const isPlaying = useTransportState(transport) === 'playing';
  const playLabel = isPlaying ? t('timeline.pause', '暂停 (Space)') : t('timeline.play', '播放 (Space)');
  return (
    <div className="timeline-panel">
      <div className="timeline-transport">
        <StudioButton className="is-icon" title={t('timeline.reset', '回到起点')} onClick={onReset}>
          <SkipBack />
        </StudioButton>
        <StudioButton className="is-icon" title={t('timeline.step_back', '后退1帧 (←)')} onClick={() => stepFrame(-1)}>
          <StepBack />
        </StudioButton>
        <StudioButton className="flex-1" title={playLabel} onClick={onTogglePlay}>
          {isPlaying ? <Pause className="fill-current text-warn" /> : <Play className="fill-current" />}
        </StudioButton>
        <StudioButton
          className="is-icon"
          title={t('timeline.step_forward', '前进1帧 (→)')}
          onClick={() => stepFrame(1)}
        >
          <StepForward />
        </StudioButton>
      </div>
      <div>
        <span className="timeline-readout mr-auto">
          <TimeCode transport={transport} /> / {formatTime(duration)}
        </span>
        {trimming && <TrimButtons {...trimming} />}
      </div>
      <div>
        <IconButton label={t('timeline.zoom_out', '缩小')} onClick={zoom.zoomOut}>
          <ZoomOut />
        </IconButton>
        <span className="timeline-readout w-8 text-center">{zoom.zoomPercent}%</span>
        <IconButton label={t('timeline.zoom_in', '放大')} onClick={zoom.zoomIn}>
          <ZoomIn />
        </IconButton>
        <IconButton label={t('timeline.fit_window', '适应窗口 (Ctrl+0)')} onClick={zoom.fitToWindow}>
          <Maximize2 />
        </IconButton>
        {trackCount > 0 && (
          <span
            className="timeline-readout"
            title={t('stage.timeline.tracks_stickers_stage', '当前舞台共 {trackCount} 个贴片轨道', { trackCount })}
          >
            {trackCount}
            {t('stage.timeline.tracks', '轨')}
          </span>
        )}
        <span className="timeline-readout ml-auto">
          F<FrameNumber transport={transport} />/{frameAt(duration)} ({FPS}fps)
        </span>
      </div>
    </div>
  );
}

// In this panel, only these two components redraw as time passes.
const TimeCode = ({ transport }: { transport: StageTransportController }) => (
  <b data-testid="timeline-time">{formatTime(usePlayheadTime(transport))}</b>
);
/**
 * Gives the bare number, which the span around it styles. The total beside it goes through
 * `frameAt` as well, so both are converted in the same way.
 */
const FrameNumber = ({ transport }: { transport: StageTransportController }) => frameAt(usePlayheadTime(transport));

/**
 * Draws the buttons for the in point, the out point and the whole span. They stay visible but
 * disabled while `name` is null, and their title then says that a sticker must be selected first.
 */
function TrimButtons({ name, setInPoint, setOutPoint, setSpanAll }: Trimming) {
  const { t } = useLanguage();
  // The titles are built even without a sticker, so null becomes an empty text here. Those titles
  // aren't shown, because the hint replaces them.
  const named = { name: name ?? '' };
  // Each entry holds label, title and action, in the order of display. `as const` keeps them as
  // tuples, so that each part has its own type when it is unpacked below.
  const buttons = [
    [
      t('stage.timeline.in', '入点'),
      t('stage.timeline.comes_playhead', '将当前游标设为【{name}】的入点 (快捷键 I)', named),
      setInPoint,
    ],
    [
      t('stage.timeline.out', '出点'),
      t('stage.timeline.leaves_playhead', '将当前游标设为【{name}】的出点 (快捷键 O)', named),
      setOutPoint,
    ],
    [
      t('stage.timeline.always', '全程'),
      t('stage.timeline.stays_all_time', '将【{name}】设为全时段生效', named),
      setSpanAll,
    ],
  ] as const;
  // The label serves as the key, so the three must differ in every language. The test is for null
  // and not for an empty name, which would leave the buttons enabled.
  return buttons.map(([label, title, run]) => (
    <StudioButton
      key={label}
      size="compact"
      className="px-1.5"
      disabled={name === null}
      title={name === null ? t('stage.timeline.first_select_component', '请先在时间轴或画布中选中一个组件') : title}
      onClick={run}
    >
      {label}
    </StudioButton>
  ));
}
