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
import { BarButton, filledTo } from '../viewerParts.tsx';
import { useVoicePlayback, type VoicePlayback } from './useVoicePlayback.ts';
import { FactRows, VoiceCard } from './VoiceCard.tsx';
import type { VoiceFacts } from './voiceFacts.ts';
import { fallbackWaveBars, formatSec } from './waveform.ts';

const BAR_HEIGHT = 38;

interface VoicePlayerCardProps {
  audioUrl: string;
  facts: VoiceFacts;
  loadingMeta: boolean;
  copiedKey: string | null;
  onCopyText: (text: string, key: string) => void;
}

/** The recording itself: where it came from, how it sounds, and what was understood. */
export function VoicePlayerCard({ audioUrl, facts, loadingMeta, copiedKey, onCopyText }: VoicePlayerCardProps) {
  const playback = useVoicePlayback(audioUrl, facts.durationMs / 1000);
  const { currentTime, duration } = playback;
  const { transcription, matchedText, sizeBytes, latencyMs } = facts;
  const isCopied = copiedKey === 'asr_inner';
  return (
    <div className="voice-column">
      <VoiceCard icon={<Layers />} title="来源定位溯源" extra={<span className="studio-badge">{facts.origin}</span>}>
        <p className="voice-trail">
          <Step label="章节" value={facts.chapter} />
          <ArrowRight />
          <Step label="节点" value={facts.node} />
          {matchedText && <ArrowRight />}
          {matchedText && <Step label="命中分支" value={matchedText} className="text-ok" />}
        </p>
      </VoiceCard>
      <VoiceCard
        icon={<Mic />}
        title="语音录音播放与波形"
        extra={<span className="studio-badge">{`${formatSec(currentTime)} / ${formatSec(duration)}`}</span>}
      >
        <Waveform playback={playback} fileName={facts.fileName} />
        <input
          type="range"
          className="studio-range"
          style={filledTo(duration > 0 ? currentTime / duration : 0)}
          aria-label="播放位置"
          max={Math.max(duration, currentTime, 0.1)}
          step={0.05}
          value={duration > 0 ? Math.min(currentTime, duration) : currentTime}
          onChange={(event) => playback.seek(event.target.valueAsNumber)}
        />
        <Controls {...playback} />
      </VoiceCard>
      <VoiceCard
        icon={<Bot />}
        title="ASR 语音转写文本"
        extra={
          transcription && (
            <BarButton onClick={() => onCopyText(transcription, 'asr_inner')}>
              {isCopied ? <Check /> : <Copy />}
              {isCopied ? '已复制' : '复制'}
            </BarButton>
          )
        }
      >
        {transcription ? (
          <p className="text-base">“{transcription}”</p>
        ) : (
          <p className="text-faint">{loadingMeta ? '正在读取分析数据…' : '未包含 ASR 转写文字或转写为空'}</p>
        )}
      </VoiceCard>
      <VoiceCard icon={<Clock />} title="音频与网络参数">
        <FactRows
          rows={[
            ['文件大小', sizeBytes ? `${(sizeBytes / 1024).toFixed(1)} KB` : '—'],
            ['音频时长', duration ? `${duration.toFixed(2)} 秒` : '—'],
            ['端到端耗时', latencyMs ? `${latencyMs} ms` : '—'],
            ['格式与编码', `${facts.format} (Opus)`],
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

function Waveform({ playback, fileName }: { playback: VoicePlayback; fileName: string }) {
  const { currentTime, duration, waveBars } = playback;
  const bars = useMemo(() => waveBars ?? fallbackWaveBars(fileName), [waveBars, fileName]);
  const progress = duration > 0 ? Math.min(1, currentTime / duration) : 0;
  const seek = ({ currentTarget, clientX }: MouseEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    if (duration > 0) playback.seek(duration * Math.max(0, Math.min(1, (clientX - left) / width)));
  };
  return (
    <div className="voice-wave" title="点击波形任意位置擦帧跳转" onClick={seek}>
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

function Controls({ isPlaying, settings, togglePlay, seek, change, nextRate }: VoicePlayback) {
  const { loop, muted, volume, playbackRate } = settings;
  return (
    <div className="viewer-controls">
      <IconButton variant="primary" label={isPlaying ? '暂停 (Space)' : '播放 (Space)'} onClick={togglePlay}>
        {isPlaying ? <Pause /> : <Play />}
      </IconButton>
      <IconButton label="重新播放" onClick={() => seek(0)}>
        <RotateCcw />
      </IconButton>
      <IconButton
        label={loop ? '循环播放开启' : '循环播放关闭'}
        aria-pressed={loop}
        onClick={() => change({ loop: !loop })}
      >
        <Zap />
      </IconButton>
      <BarButton className="ml-auto tabular-nums" title="切换播放倍速" onClick={nextRate}>
        {playbackRate.toFixed(playbackRate === 1 ? 0 : 2)}x
      </BarButton>
      <IconButton label={muted ? '取消静音' : '静音'} onClick={() => change({ muted: !muted })}>
        {muted ? <VolumeX /> : <Volume2 />}
      </IconButton>
      <input
        type="range"
        className="studio-range w-16 flex-none"
        style={filledTo(muted ? 0 : volume)}
        aria-label="音量"
        max={1}
        step={0.05}
        value={muted ? 0 : volume}
        onChange={({ target }) => change({ volume: target.valueAsNumber, muted: target.valueAsNumber === 0 })}
      />
    </div>
  );
}
