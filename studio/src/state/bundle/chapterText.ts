import { type PloqChapter, shortenDigest } from '#schema';
import { buildChapterPath, chapterExportCache } from './storyFiles.ts';
import { inPieces, type Steps } from '#studio/platform/inPieces.ts';

/**
 * Serializes changed chapters in small steps, so that the page stays responsive. `packPloqEntries` uses these texts.
 */
export async function prepareChapterTexts(chapters: readonly PloqChapter[]): Promise<void> {
  for (const chapter of chapters) {
    if (chapterExportCache.has(chapter)) continue;
    const json = (await inPieces(writeChapter(chapter)))!;
    chapterExportCache.set(chapter, { path: buildChapterPath(chapter), json, checksum: await checksumAside(json) });
  }
}

/** Gives the same text as `JSON.stringify(chapter, null, 2)`, one list item per step. */
function* writeChapter(chapter: PloqChapter): Steps<string> {
  const parts: string[] = [];
  for (const [name, value] of Object.entries(chapter) as [string, unknown][]) {
    if (value === undefined) continue;
    parts.push(parts.length > 0 ? ',\n  ' : '{\n  ', `${JSON.stringify(name)}: `);
    if (Array.isArray(value) && value.length > 0) yield* writeList(value, parts);
    else parts.push(toIndentedJson(value, '  '));
  }
  parts.push('\n}');
  return parts.join('');
}

function* writeList(list: readonly unknown[], parts: string[]): Steps<void> {
  for (const [index, item] of list.entries()) {
    parts.push(index > 0 ? ',\n    ' : '[\n    ', toIndentedJson(item ?? null, '    '));
    yield;
  }
  parts.push('\n  ]');
}

/** Indents the JSON text of a value. Strings are safe, since JSON escapes their line breaks. */
const toIndentedJson = (value: unknown, indent: string): string =>
  JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);

/** Gives the same checksum as `sha256Hex`. `crypto.subtle` calculates it outside the page's thread. */
export async function checksumAside(text: string): Promise<string> {
  const parts = (await inPieces(encode(text)))!;
  const digest = await crypto.subtle.digest('SHA-256', await new Blob(parts).arrayBuffer());
  const digits = Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0'));
  return shortenDigest(digits.join(''));
}

const PART = 1 << 18;

function* encode(text: string): Steps<Uint8Array<ArrayBuffer>[]> {
  const encoder = new TextEncoder();
  const parts: Uint8Array<ArrayBuffer>[] = [];
  for (let start = 0, end; start < text.length; start = end) {
    end = start + PART;
    // Don't split a surrogate pair: each half alone would be encoded as a replacement character.
    if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end++;
    parts.push(encoder.encode(text.slice(start, end)));
    yield;
  }
  return parts;
}
