/** Splits what an author types into entries, at Western and Chinese commas and at line breaks. */
export const parseList = (text: string): string[] =>
  text
    .split(/[,，、\r\n]+/)
    .map((entry) => entry.trim())
    .filter(Boolean);

/** Splits typed sentences like `parseList`. Lines in `present` stay whole, since generated ones may contain commas. */
export const parseSentences = (text: string, present: readonly string[]): string[] =>
  text.split(/\r?\n/).flatMap((line) => (present.includes(line) ? [line] : parseList(line)));
