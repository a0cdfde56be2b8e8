/** Converts between the texts in the manifest's fields and the stored values. */

/** The text for a date-and-time field: local time, to the minute. Empty for an invalid date. */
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

/** Removes the characters that an id can't have, so the result may be empty. */
export const cleanBundleId = (text: string): string => text.replaceAll(/[^\w-]/g, '').slice(0, 128);
