/** Formats durations and file sizes for display. */

const isKnown = (value: number): boolean => typeof value === 'number' && value > 0;
export const twoDigits = (value: number): string => String(Math.floor(value)).padStart(2, '0');

/** 01:05, or 01:02:05 from an hour on. */
export function formatMediaDuration(seconds: number): string {
  if (!isKnown(seconds)) return '';
  // Rounding comes before splitting, so 59.6 becomes 60 and shows as 01:00, not as 00:60.
  const total = Math.round(seconds);
  const [hours, minutes] = [Math.floor(total / 3600), Math.floor((total % 3600) / 60)];
  return [...(hours > 0 ? [hours] : []), minutes, total % 60].map(twoDigits).join(':');
}

export function formatFileSize(bytes: number): string {
  if (!isKnown(bytes)) return '';
  if (bytes < 1024) return `${bytes} B`;
  // At least 1 here, since smaller sizes have returned already, and at most 3, so 5 × 1024⁴ bytes
  // show as 5120.0 GB. For 1536 the power is 1, which gives 1.5 KB.
  const power = Math.min(3, Math.floor(Math.log(bytes) / Math.log(1024)));
  return `${(bytes / 1024 ** power).toFixed(1)} ${['KB', 'MB', 'GB'][power - 1]}`;
}

/** A position in a video: 0:05, 1:15, 62:05. */
export function formatClock(seconds: number): string {
  // Rounds down, unlike `formatMediaDuration`: 59.6 stays 0:59. NaN, infinite and negative
  // positions show 0:00.
  const total = Number.isFinite(seconds) && seconds > 0 ? Math.floor(seconds) : 0;
  return `${Math.floor(total / 60)}:${twoDigits(total % 60)}`;
}
