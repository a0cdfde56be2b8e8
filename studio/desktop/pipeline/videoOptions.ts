// Turns the author's choice of quality into settings for converting a film.

export interface VideoTranscodeOptions {
  preset: string;
  resolution: string;
  /** The target bitrate; unset for encoding by quality. */
  videoBitrate?: string;
  cq: number;
  gopSeconds: number;
  /** 0 keeps the film's own rate. */
  maxFps: number;
  level?: string;
  faststart: boolean;
  /** "auto", "cpu", or the family of a hardware encoder. */
  hwaccel: string;
  audioBitrate: string;
  /** Seconds for which the last frame is held, in silence. */
  tailPadSec?: number;
}

interface VideoPreset {
  resolution: string;
  cq: number;
  /** Limits for encoding by quality, in kbit/s and kbit. */
  maxRate: number;
  bufferSize: number;
}

const STANDARD_WEB: VideoPreset = { resolution: '1080p', cq: 23, maxRate: 5000, bufferSize: 8000 };
const PRESETS: Record<string, VideoPreset> = {
  ultra_4k: { resolution: '4k', cq: 18, maxRate: 16_000, bufferSize: 24_000 },
  original: { resolution: 'original', cq: 18, maxRate: 15_000, bufferSize: 22_000 },
  cinema_hq: { resolution: '2k', cq: 19, maxRate: 10_000, bufferSize: 16_000 },
  mobile_light: { resolution: '720p', cq: 28, maxRate: 2000, bufferSize: 3500 },
  linear_drama: { resolution: '1080p', cq: 24, maxRate: 2500, bufferSize: 4500 },
};
export const videoPreset = (id: string): VideoPreset => (Object.hasOwn(PRESETS, id) ? PRESETS[id]! : STANDARD_WEB);

/** The preset whose bitrate limits apply to custom settings, by resolution. */
const PRESET_OF_SIZE: Record<string, string> = { '4k': 'ultra_4k', '2k': 'cinema_hq', original: 'original' };

/** Pixels of the longer side. */
const MAX_SIDES: Record<string, number> = { '4k': 3840, '2k': 2560, '1080p': 1920, '720p': 1280 };
export const resolutionMaxSide = (resolution: string): number | undefined => MAX_SIDES[resolution];

/** Adds defaults. Build cache keys depend on the fields' order. */
export function resolveVideoTranscodeOptions(wanted: Partial<VideoTranscodeOptions> = {}): VideoTranscodeOptions {
  const ownSize = wanted.preset === 'custom' && PRESET_OF_SIZE[wanted.resolution ?? ''];
  const preset = ownSize || wanted.preset || 'standard_web';
  const { videoBitrate, tailPadSec = 0 } = wanted;
  return {
    preset,
    resolution: wanted.resolution || videoPreset(preset).resolution,
    videoBitrate: videoBitrate ? videoBitrate + (/[km]$/i.test(videoBitrate) ? '' : 'k') : undefined,
    cq: wanted.cq ?? videoPreset(preset).cq,
    gopSeconds: wanted.gopSeconds ?? (preset === 'linear_drama' ? 4 : 1),
    maxFps: wanted.maxFps ?? (preset === 'original' ? 0 : 30),
    level: wanted.level,
    faststart: wanted.faststart !== false,
    hwaccel: wanted.hwaccel || 'auto',
    audioBitrate: wanted.audioBitrate || '128k',
    tailPadSec: tailPadSec > 0 ? tailPadSec : undefined,
  };
}

export const holdLastFrame = ({ tailPadSec }: VideoTranscodeOptions): string[] =>
  tailPadSec ? [`tpad=stop_mode=clone:stop_duration=${tailPadSec}`] : [];
