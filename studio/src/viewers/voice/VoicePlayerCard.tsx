/*
 * Draws four stacked cards from one set of facts: the origin trail, the player, the transcription
 * and the technical data. The exported component creates a single playback object and shares it
 * with the waveform, the slider and the controls, so they and the time badge agree on the
 * position. Clicks and slider moves go back through that object's functions, and the new state
 * returns with the next render. Copying is left to the parent: it receives the text with a key,
 * and reports back through copiedKey.
 */
import clsx from 'clsx';
import {
  ArrowRight,
  Bot,
  Check,
  Clock,
  Copy,
  Layers,
  Mic,
  Pause,
  Play,
  RotateCcw,
  Volume2,
  VolumeX,
  Zap,
} from 'lucide-react';
import { type MouseEvent, useMemo } from 'react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { BarButton, filledTo } from '../viewerParts.tsx';
import { useVoicePlayback, type VoicePlayback } from './useVoicePlayback.ts';
import { FactRows, VoiceCard } from './VoiceCard.tsx';
import type { VoiceFacts } from './voiceFacts.ts';
import { fallbackWaveBars, formatSec } from './waveform.ts';

/**
 * Height in pixels of a full bar. Bar heights run from 0 to 1, so a bar of 0.5 is drawn 19 px
 * high.
 */
const BAR_HEIGHT = 38;

interface VoicePlayerCardProps {
  /**
   * A new URL resets the position, the bars and the known lengths in the playback hook, but keeps
   * settings such as volume and speed.
   */
  audioUrl: string;
  facts: VoiceFacts;
  /**
   * Only chooses the notice that is shown while there is no transcription: still reading, or none
   * found.
   */
  loadingMeta: boolean;
  copiedKey: string | null;
  onCopyText: (text: string, key: string) => void;
}

/** Shows the recording: where in the story it was made, a player with its waveform, its text and its technical data. */
export function VoicePlayerCard({ audioUrl, facts, loadingMeta, copiedKey, onCopyText }: VoicePlayerCardProps) {
  const { t } = useLanguage();
  // The analysis counts in milliseconds and the hook in seconds, so 2500 is passed as 2.5. This
  // length is the last resort: the hook prefers the decoded length, then the one learnt from the
  // audio element.
  const playback = useVoicePlayback(audioUrl, facts.durationMs / 1000);
  // The duration may still be 0. The slider's max is therefore at least 0.1, and its fill stays at
  // 0 until a length is known.
  const { currentTime, duration } = playback;
  // Values that the analysis lacks arrive as 0 or an empty string, never as undefined. The markup
  // tests them for truthiness, and shows a dash, a notice or no branch step instead.
  const { transcription, matchedText, sizeBytes, latencyMs } = facts;
  // This key must equal the one passed to onCopyText below, or the button would never switch to
  // its copied state.
  const isCopied = copiedKey === 'asr_inner';
  return (
    <div className="voice-column">
      <VoiceCard
        icon={<Layers />}
        title={t('viewer.voice.origin', '来源定位溯源')}
        extra={<span className="studio-badge">{facts.origin}</span>}
      >
        <p className="voice-trail">
          <Step label={t('viewer.voice.chapter', '章节')} value={facts.chapter} />
          <ArrowRight />
          <Step label={t('viewer.voice.node', '节点')} value={facts.node} />
          {matchedText && <ArrowRight />}
          {matchedText && <Step label={t('viewer.voice.branch', '命中分支')} value={matchedText} className="text-ok" />}
        </p>
      </VoiceCard>
      <VoiceCard
        icon={<Mic />}
        title={t('viewer.voice.recording', '语音录音播放与波形')}
        extra={<span className="studio-badge">{`${formatSec(currentTime)} / ${formatSec(duration)}`}</span>}
      >
        <Waveform playback={playback} fileName={facts.fileName} />
        <input
          type="range"
          className="studio-range"
          style={filledTo(duration > 0 ? currentTime / duration : 0)}
          aria-label={t('viewer.voice.position', '播放位置')}
          max={Math.max(duration, currentTime, 0.1)}
          step={0.05}
          value={duration > 0 ? Math.min(currentTime, duration) : currentTime}
          onChange={(event) => playback.seek(event.target.valueAsNumber)}
        />
        <Controls {...playback} />
      </VoiceCard>
      <VoiceCard
        icon={<Bot />}
        title={t('viewer.voice.transcription', 'ASR 语音转写文本')}
        extra={
          transcription && (
            <BarButton onClick={() => onCopyText(transcription, 'asr_inner')}>
              {isCopied ? <Check /> : <Copy />}
              {isCopied ? t('common.copied', '已复制') : t('common.copy', '复制')}
            </BarButton>
          )
        }
      >
        {transcription ? (
          <p className="text-base">“{transcription}”</p>
        ) : (
          <p className="text-faint">
            {loadingMeta
              ? t('viewer.voice.reading', '正在读取分析数据…')
              : t('viewer.voice.no_transcription', '未包含 ASR 转写文字或转写为空')}
          </p>
        )}
      </VoiceCard>
      <VoiceCard icon={<Clock />} title={t('viewer.voice.facts', '音频与网络参数')}>
        <FactRows
          rows={[
            [t('viewer.voice.size', '文件大小'), sizeBytes ? `${(sizeBytes / 1024).toFixed(1)} KB` : '—'],
            [
              t('viewer.voice.length', '音频时长'),
              duration ? t('viewer.voice.seconds', '{seconds} 秒', { seconds: duration.toFixed(2) }) : '—',
            ],
            [t('viewer.voice.latency', '端到端耗时'), latencyMs ? `${latencyMs} ms` : '—'],
            [t('viewer.voice.format', '格式与编码'), `${facts.format} (Opus)`],
          ]}
        />
      </VoiceCard>
    </div>
  );
}

function Step({ label, value, className }: { label: string; value: string; className?: string }) {
  return (
    <span className={className}>
      <small>{label}</small>
      {value}
    </span>
  );
}

/**
 * Draws the bars with a cursor over them and turns a click into a seek. It holds no position of
 * its own, so the cursor moves only when playback reports a new currentTime.
 */
function Waveform({ playback, fileName }: { playback: VoicePlayback; fileName: string }) {
  const { t } = useLanguage();
  const { currentTime, duration, waveBars } = playback;
  // waveBars is null until decoding succeeds, and stays null if it fails. The memo keeps the
  // fallback bars from being worked out again at each time update.
  const bars = useMemo(() => waveBars ?? fallbackWaveBars(fileName), [waveBars, fileName]);
  // Without a known duration the division would give NaN or Infinity, so progress stays 0. The cap
  // keeps the cursor inside the box if currentTime runs past the duration.
  const progress = duration > 0 ? Math.min(1, currentTime / duration) : 0;
  // currentTarget is the whole wave box even when the click lands on a bar inside it, so the
  // offset is measured from the edge of the box.
  const seek = ({ currentTarget, clientX }: MouseEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    // With the box at 100 and 400 wide, a click at 300 gives 0.5, which is 5 s in a recording of
    // 10 s. While the duration is 0 a click does nothing.
    if (duration > 0) playback.seek(duration * Math.max(0, Math.min(1, (clientX - left) / width)));
  };
  return (
    <div className="voice-wave" title={t('viewer.voice.wave', '点击波形任意位置擦帧跳转')} onClick={seek}>
      {bars.map((height, index) => (
        <i
          key={index}
          className={clsx((index + 1) / bars.length <= progress && 'is-played')}
          style={{ height: Math.round(height * BAR_HEIGHT) }}
        />
      ))}
      <b style={{ left: `${progress * 100}%` }} />
    </div>
  );
}

/**
 * Reads the settings and sends back patches through change, which merges them with the rest. The
 * mute button leaves volume as it is: the slider shows 0 while muted, and returns to the old value
 * afterwards. Moving the slider to 0 mutes, and moving it to another value unmutes. Normal speed
 * is shown as 1x, other speeds with two decimals, such as 1.50x.
 */
function Controls({ isPlaying, settings, togglePlay, seek, change, nextRate }: VoicePlayback) {
  const { t } = useLanguage();
  const { loop, muted, volume, playbackRate } = settings;
  return (
    <div className="viewer-controls">
      <IconButton
        variant="primary"
        label={isPlaying ? t('viewer.voice.pause', '暂停 (Space)') : t('viewer.voice.play', '播放 (Space)')}
        onClick={togglePlay}
      >
        {isPlaying ? <Pause /> : <Play />}
      </IconButton>
      <IconButton label={t('viewer.animation.restart', '重新播放')} onClick={() => seek(0)}>
        <RotateCcw />
      </IconButton>
      <IconButton
        label={loop ? t('viewer.voice.loop_on', '循环播放开启') : t('viewer.voice.loop_off', '循环播放关闭')}
        aria-pressed={loop}
        onClick={() => change({ loop: !loop })}
      >
        <Zap />
      </IconButton>
      <BarButton className="ml-auto tabular-nums" title={t('viewer.voice.speed', '切换播放倍速')} onClick={nextRate}>
        {playbackRate.toFixed(playbackRate === 1 ? 0 : 2)}x
      </BarButton>
      <IconButton
        label={muted ? t('viewer.voice.unmute', '取消静音') : t('viewer.voice.mute', '静音')}
        onClick={() => change({ muted: !muted })}
      >
        {muted ? <VolumeX /> : <Volume2 />}
      </IconButton>
      <input
        type="range"
        className="studio-range w-16 flex-none"
        style={filledTo(muted ? 0 : volume)}
        aria-label={t('viewer.voice.volume', '音量')}
        max={1}
        step={0.05}
        value={muted ? 0 : volume}
        onChange={({ target }) => change({ volume: target.valueAsNumber, muted: target.valueAsNumber === 0 })}
      />
    </div>
  );
}
