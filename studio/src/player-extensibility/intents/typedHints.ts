/** Splits what an author types into entries: by commas of every kind and by lines. */
export const parseList = (text: string): string[] =>
  text
    .split(/[,，、\r\n]+/)
    .map((entry) => entry.trim())
    .filter(Boolean);

/** Splits typed sentences in the same way. Lines in `present` stay whole: generated ones may contain commas. */
export const parseSentences = (text: string, present: readonly string[]): string[] =>
  text.split(/\r?\n/).flatMap((line) => (present.includes(line) ? [line] : parseList(line)));
