/** Splits what an author types into entries: by commas of every kind and by lines. */
export const parseList = (text: string): string[] =>
  text
    .split(/[,，、\r\n]+/)
    .map((entry) => entry.trim())
    .filter(Boolean);

/** The same for one sentence a line. Lines that were there stay whole: a generated sentence may hold a comma. */
export const parseSentences = (text: string, present: readonly string[]): string[] =>
  text.split(/\r?\n/).flatMap((line) => (present.includes(line) ? [line] : parseList(line)));
