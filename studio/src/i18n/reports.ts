/**
 * The main process, the workers and the compilers tell what they do and why they fail in Chinese alone. So does the account,
 * which is there before the page has its language.
 */
import { REPORTS } from './dictionaries.ts';
import { currentLang, interpolate } from './language.tsx';

interface KnownReport {
  /** The Chinese text with a group for each placeholder. */
  pattern: RegExp;
  english: string;
}

let patterns: KnownReport[] | undefined;

/** The longest first: "[缓存复用] {file}" would else take in what says more after that sign. */
const readPatterns = (): KnownReport[] =>
  Object.entries(REPORTS)
    .filter(([text]) => /\{\w+\}/.test(text))
    .toSorted(([a], [b]) => b.length - a.length)
    .map(([text, english]) => {
      const literal = text.replace(/[$()*+.?[\\\]^|]/g, String.raw`\$&`);
      return { english, pattern: new RegExp(`^${literal.replace(/\{(\w+)\}/g, '(?<$1>.*)')}$`, 's') };
    });

/** A report in the language of the page; one without an English form stays as it is. What it quotes may be one, too. */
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
