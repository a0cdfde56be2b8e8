/**
 * Keeps the line endings of a file that mixes them. The editor gives all lines the same ending, so the lines that an
 * edit left alone are taken from the old text.
 */

/** The lines of a text, each with its ending; the last has none. */
const linesOf = (text: string): string[] => text.split(/(?<=\n|\r(?!\n))/);

const withLineFeed = (line: string): string => line.replace(/\r\n?$/, '\n');

export function keepLineEnds(before: string, edited: string): string {
  const [old, next] = [linesOf(before), linesOf(edited)];
  const shared = Math.min(old.length, next.length);
  let head = 0;
  while (head < shared && withLineFeed(old[head]!) === withLineFeed(next[head]!)) head++;
  let tail = 0;
  while (head + tail < shared && withLineFeed(old.at(-1 - tail)!) === withLineFeed(next.at(-1 - tail)!)) tail++;
  const changed = next.slice(head, next.length - tail).map((line, index) => {
    const ending = old.length === next.length ? /\r?\n$|\r$/.exec(old[head + index]!)?.[0] : undefined;
    return ending ? line.replace(/\r?\n$/, ending) : line;
  });
  return [...old.slice(0, head), ...changed, ...old.slice(old.length - tail)].join('');
}
