// The time limit of an interaction is stored in seconds: negative for no limit, 0 to go on at once, else a countdown.

export type TimeoutMode = 'unlimited' | 'auto' | 'countdown';

export const TIMEOUT_COUNTDOWN_PRESETS = [5, 10, 15] as const;
const DEFAULT_COUNTDOWN_SECONDS = 10;

export function timeoutSecondsToMode(seconds: unknown): TimeoutMode {
  if (typeof seconds !== 'number' || Number.isNaN(seconds) || seconds < 0) return 'unlimited';
  return seconds === 0 ? 'auto' : 'countdown';
}

export function timeoutModeToSeconds(mode: TimeoutMode, countdownSeconds: number): number {
  if (mode === 'unlimited') return -1;
  if (mode === 'auto') return 0;
  return Number.isFinite(countdownSeconds) ? resolveCountdownSeconds(countdownSeconds) : DEFAULT_COUNTDOWN_SECONDS;
}

export function resolveCountdownSeconds(seconds: unknown): number {
  return typeof seconds === 'number' && seconds > 0 ? seconds : DEFAULT_COUNTDOWN_SECONDS;
}
