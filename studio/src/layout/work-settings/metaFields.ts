/** Between what the fields of the manifest show and what is stored. */

/** For a date-and-time field: local time, to the minute. Empty for what is no date. */
export function toDateTimeLocal(isoTime = ''): string {
  const time = new Date(isoTime);
  if (Number.isNaN(time.getTime())) return '';
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

export function fromDateTimeLocal(text: string): string {
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? '' : time.toISOString();
}

export function parseGenres(text: string): string[] {
  return text
    .split(',')
    .map((genre) => genre.trim())
    .filter(Boolean);
}

/** Empty when nothing of the text may stand in an id. */
export const cleanBundleId = (text: string): string => text.replaceAll(/[^\w-]/g, '').slice(0, 128);
