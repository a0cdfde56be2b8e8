/** Translates messages that are written only in Chinese, such as those of the main process and the compilers. */
import { REPORTS } from './dictionaries.ts';
import { currentLang, interpolate } from './language.tsx';

interface KnownReport {
  /** The Chinese text with a group for each placeholder. */
  pattern: RegExp;
  english: string;
}

let patterns: KnownReport[] | undefined;

/** Longest first. Otherwise the short "[缓存复用] {file}" would also match longer messages that begin the same way. */
const readPatterns = (): KnownReport[] =>
  Object.entries(REPORTS)
    .filter(([text]) => /\{\w+\}/.test(text))
    .toSorted(([a], [b]) => b.length - a.length)
    .map(([text, english]) => {
      const literal = text.replace(/[$()*+.?[\\\]^|]/g, String.raw`\$&`);
      return { english, pattern: new RegExp(`^${literal.replace(/\{(\w+)\}/g, '(?<$1>.*)')}$`, 's') };
    });

/**
 * Translates a message into the page's language. Without a known translation it stays as it is. The values inside a
 * message may be messages themselves, so they are translated too.
 */
export function translateReport(text: string): string {
  if (currentLang() === 'zh' || !/\p{Script=Han}/u.test(text)) return text;
  if (Object.hasOwn(REPORTS, text)) return REPORTS[text]!;
  patterns ??= readPatterns();
  for (const { pattern, english } of patterns) {
    const { groups } = pattern.exec(text) ?? {};
    if (!groups) continue;
    const values = Object.entries(groups).map(([name, value]) => [name, translateReport(value)]);
    return interpolate(english, Object.fromEntries(values) as Record<string, string>);
  }
  return text;
}
