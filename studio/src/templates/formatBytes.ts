/**
 * Formats a byte count in steps of 1024 up to TiB; negative and non-finite counts read as zero.
 */
const UNITS = ['B', 'KiB', 'MiB', 'GiB', 'TiB'];

export function formatBytes(bytes: number, fractionDigits = 1): string {
  let value = Number.isFinite(bytes) && bytes > 0 ? bytes : 0;
  let unit = 0;
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024;
  return `${value.toLocaleString(undefined, { maximumFractionDigits: unit === 0 ? 0 : fractionDigits })} ${UNITS[unit]}`;
}
