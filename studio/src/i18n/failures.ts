/** The main process and the workers tell their failures in Chinese alone; the dictionaries hold those that authors meet, in the section "failure". */
import { DICT } from './index.ts';
import { currentLang, translate } from './language.tsx';

interface KnownFailure {
  key: string;
  /** The text with a group for each placeholder. */
  pattern: RegExp;
}

let known: KnownFailure[] | undefined;

function readFailures(): KnownFailure[] {
  const texts = Object.entries(DICT.zh!.failure as Record<string, string>);
  return texts.map(([key, text]) => {
    const literal = text.replace(/[$()*+.?[\\\]^|]/g, String.raw`\$&`);
    return { key: `failure.${key}`, pattern: new RegExp(`^${literal.replace(/\{(\w+)\}/g, '(?<$1>.+)')}$`, 's') };
  });
}

/** A failure's text in the language of the page; one that the dictionaries lack stays as it is. */
export function translateFailure(text: string): string {
  if (currentLang() === 'zh') return text;
  known ??= readFailures();
  for (const { key, pattern } of known) {
    const match = pattern.exec(text);
    if (match) return translate(key, text, match.groups);
  }
  return text;
}
