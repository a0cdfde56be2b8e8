/** Formats a time as 01:15.3. Rounds to tenths first, or 59.96 s would read 00:60.0. */
export function formatAnimationTime(seconds: number): string {
  const tenths = Math.round(seconds * 10);
  return `${String(Math.floor(tenths / 600)).padStart(2, '0')}:${((tenths % 600) / 10).toFixed(1).padStart(4, '0')}`;
}

export const formatFrameCount = (count: number): string => count.toFixed(Number.isInteger(count) ? 0 : 1);
