/** The paths of a work's chapter files, and caches of its story texts. */
import type { PloqChapter } from '#schema';

export interface ExportEntry {
  json: string;
  checksum: string;
}

/**
 * Caches of serialized texts, by the part of the snapshot that they came from. An edit replaces only the parts that it
 * changes, so a save reuses the texts of the others.
 */
export const jsonExportCache = new WeakMap<object, ExportEntry>();
export const chapterExportCache = new WeakMap<PloqChapter, ExportEntry & { path: string }>();

const MAX_SLUG_LENGTH = 40;

export function buildChapterPath({ index, label }: { index?: number; label?: string }): string {
  const number = String((index ?? 0) + 1).padStart(2, '0');
  const fallback = `chapter-${number}`;
  const slug = (label || fallback)
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_SLUG_LENGTH);
  return `chapters/${number}-${slug || fallback}.json`;
}
