/** Splits what an author types into entries: by commas of every kind and by lines. */
export const parseList = (text: string): string[] =>
  text
    .split(/[,，、\r\n]+/)
    .map((entry) => entry.trim())
    .filter(Boolean);

/** The same for sentences, one a line. Lines in `present` aren't split: generated ones may contain commas. */
export const parseSentences = (text: string, present: readonly string[]): string[] =>
  text.split(/\r?\n/).flatMap((line) => (present.includes(line) ? [line] : parseList(line)));
