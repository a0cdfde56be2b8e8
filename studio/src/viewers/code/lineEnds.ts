/** The editor gives all lines one ending. A file that mixes them keeps those of the lines that an edit left alone. */

/** The lines of a text, each with its ending; the last has none. */
const linesOf = (text: string): string[] => text.split(/(?<=\n|\r(?!\n))/);

const levelled = (line: string): string => line.replace(/\r\n?$/, '\n');

export function keepLineEnds(before: string, edited: string): string {
  const [old, next] = [linesOf(before), linesOf(edited)];
  const shared = Math.min(old.length, next.length);
  let head = 0;
  while (head < shared && levelled(old[head]!) === levelled(next[head]!)) head++;
  let tail = 0;
  while (head + tail < shared && levelled(old.at(-1 - tail)!) === levelled(next.at(-1 - tail)!)) tail++;
  const changed = next.slice(head, next.length - tail).map((line, index) => {
    const ending = old.length === next.length ? /\r?\n$|\r$/.exec(old[head + index]!)?.[0] : undefined;
    return ending ? line.replace(/\r?\n$/, ending) : line;
  });
  return [...old.slice(0, head), ...changed, ...old.slice(old.length - tail)].join('');
}
