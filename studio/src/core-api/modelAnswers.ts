/** Shortens the results of operations to what a model can take in, with a note on what is cut. */
import { isPlainObject } from '#schema';
import { linesOf } from './projectTree.ts';

/** Whether a result has images. These are sent apart from the data, and aren't cut. */
export const isImageResult = (value: unknown): value is { data: unknown; images: { url: string }[] } =>
  isPlainObject(value) && value.kind === 'image-result' && Array.isArray(value.images);

/** Room for the notice that tells what was left out. */
const NOTICE_CHARS = 500;
const MAX_CUTS = 12;
const OMISSION_CHARS = 30;
/** `withinRoom` doesn't cut shorter texts. */
const MIN_CUT_CHARS = 200;

export const lengthOf = (value: unknown): number => JSON.stringify(value ?? null).length;

/** Leaves out fields with an empty text or list. */
export const withoutEmpty = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== '' && !(Array.isArray(value) && value.length === 0)),
  ) as Partial<Fields>;

interface Cut {
  /** The path of the list or text, such as "dto.elements". */
  path: string;
  unit: '项' | '行' | '字';
  shown: number;
  total: number;
  /** The ids or names of the items that are left out. */
  leftOut: string[];
}

const MAX_LEFT_OUT = 100;

/** Cuts an answer's longest lists and texts to make it fit. A notice at the front tells what was left out. */
export function withinRoom(answer: unknown, room: number): unknown {
  if (lengthOf(answer) <= room) return answer;
  const cuts = new Map<string, Cut>();
  let shown = answer;
  for (let count = 0; count < MAX_CUTS; count++) {
    const excess = lengthOf(withNotice(shown, cuts)) - room;
    if (excess <= 0) break;
    shown = shortened(shown, excess + (count === 0 ? NOTICE_CHARS : 0), [], (cut) => {
      const { total = cut.total, leftOut = [] } = cuts.get(cut.path) ?? {};
      cuts.set(cut.path, { ...cut, total, leftOut: [...cut.leftOut, ...leftOut] });
    });
  }
  return cuts.size > 0 ? withNotice(shown, cuts) : answer;
}

function withNotice(shown: unknown, cuts: ReadonlyMap<string, Cut>) {
  const parts = Array.from(cuts.values(), describeCut).join('；');
  const truncated = `返回过长，只给出 ${parts}。其余请用起始位置（如 startItem）、编号或筛选参数分次读取`;
  return isPlainObject(shown) ? { truncated, ...shown } : { truncated, shown };
}

function describeCut({ path, unit, shown, total, leftOut }: Cut): string {
  const rest = leftOut.length > 0 && leftOut.length <= MAX_LEFT_OUT ? `，未列出 ${leftOut.join('、')}` : '';
  return `${path || '列表'} 的前 ${shown} ${unit}（共 ${total} ${unit}${rest}）`;
}

type Report = (cut: Cut) => void;

function shortened(value: unknown, excess: number, path: string[], report: Report): unknown {
  if (typeof value === 'string') return shortenedText(value, excess, path.join('.'), report);
  if (typeof value !== 'object' || value === null) return value;
  const isArray = Array.isArray(value);
  const members = Object.entries(value).map(([name, member]) => {
    return { name, member, length: lengthOf(member) + (isArray ? 0 : name.length + 3) };
  });
  const [heaviest, next] = members.toSorted((a, b) => b.length - a.length);
  if (!heaviest) return value;
  const { name, length } = heaviest;
  // A record with many members of similar size, such as the values of all variables, is cut like a list.
  const isList = isArray ? value.length > 1 && length <= excess * 2 : length * MAX_CUTS < lengthOf(value);
  if (isList) {
    let count = members.length;
    for (let freed = 0; count > 1 && freed < excess; count--) freed += members[count - 1]!.length + 1;
    const leftOut = members.slice(count).flatMap(({ name: key, member }) => {
      if (!isArray) return [key];
      return isPlainObject(member) && typeof member.id === 'string' ? [member.id] : [];
    });
    report({ path: path.join('.'), unit: '项', shown: count, total: members.length, leftOut });
    return isArray ? value.slice(0, count) : Object.fromEntries(Object.entries(value).slice(0, count));
  }
  if (isArray) return value.with(Number(name), shortened(heaviest.member, excess, [...path, name], report));
  // If there are two long lists, both are cut, so that neither loses nearly all its items.
  const share = excess < NOTICE_CHARS ? excess : Math.min(excess, Math.max(excess / 2, length - (next?.length ?? 0)));
  return { ...value, [name]: shortened(heaviest.member, share, [...path, name], report) };
}

function shortenedText(text: string, excess: number, path: string, report: Report): string {
  if (text.length < MIN_CUT_CHARS) return text;
  const shown = beginningOf(text, excess);
  const isWhole = text[shown.length] === '\n';
  const sizeOf = (part: string) => (isWhole ? linesOf(part).length : part.length);
  report({ path, unit: isWhole ? '行' : '字', shown: sizeOf(shown), total: sizeOf(text), leftOut: [] });
  return shown;
}

/** Gives the beginning of a text, about `excess` characters shorter, and up to the end of a line if possible. */
function beginningOf(text: string, excess: number): string {
  const length = lengthOf(text);
  const kept = text.slice(0, Math.floor((text.length * Math.max(0, length - excess)) / length));
  const end = kept.lastIndexOf('\n');
  return end > 0 ? kept.slice(0, end) : kept.replace(/[\ud800-\udbff]$/, '');
}

/** Gives the end of a text, after a note on how much was left out. */
export function endingOf(text: string, room: number): string {
  const length = lengthOf(text);
  if (length <= room) return text;
  const fits = room - OMISSION_CHARS;
  let shown = text.slice(text.length - Math.floor((text.length * fits) / length));
  while (shown && lengthOf(shown) > fits) shown = shown.slice(Math.ceil(shown.length / 8));
  return `…（省略前 ${text.length - shown.length} 字）\n${shown.replace(/^[\udc00-\udfff]/, '')}`;
}

/** Cuts a text after as many whole lines as fit. `more` gets the next line's number, to tell how to read on. */
export function textWithinRoom<Answer extends { content: string }>(
  answer: Answer,
  room: number,
  firstLine: number,
  more: (nextLine: number) => object,
): object {
  const excess = lengthOf(answer) + NOTICE_CHARS - room;
  if (excess <= NOTICE_CHARS) return answer;
  const { content: text, ...rest } = answer;
  const content = beginningOf(text, excess);
  if (text[content.length] !== '\n') return answer;
  return { ...rest, ...more(firstLine + linesOf(content).length), content };
}
