// Limits how much of the machine media tasks may take. The page sets the limits by its performance profile.
const DEFAULTS = {
  thumbnailConcurrency: 2,
  /** 0 leaves the number to ffmpeg. */
  transcodeThreads: 0,
};
let settings = { ...DEFAULTS };

export function clampInt(value: unknown, min: number, max: number, fallback: number): number {
  const rounded = Math.round(Number(value));
  return Number.isFinite(rounded) ? Math.min(max, Math.max(min, rounded)) : fallback;
}

const getTranscodeThreadLimit = (): number => settings.transcodeThreads;

/** Inserts the limit before the output's path, which comes last. */
export function withThreadLimit(args: string[]): string[] {
  const limit = getTranscodeThreadLimit();
  return limit > 0 && args.length > 0 ? [...args.slice(0, -1), '-threads', String(limit), ...args.slice(-1)] : args;
}

/** Replaces all settings. A missing value becomes the default. */
export function applyMediaPerformance(wanted: Partial<Record<keyof typeof DEFAULTS, unknown>>): typeof DEFAULTS {
  settings = {
    thumbnailConcurrency: clampInt(wanted.thumbnailConcurrency, 1, 4, DEFAULTS.thumbnailConcurrency),
    transcodeThreads: clampInt(wanted.transcodeThreads, 0, 16, DEFAULTS.transcodeThreads),
  };
  return settings;
}
