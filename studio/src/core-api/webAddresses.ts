/**
 * A web address in the work is asked for as soon as a view draws it or the simulator plays it, and it may carry out all that a
 * model has read. So a call that brings one in waits for the author, who sees it.
 */
import { groupBy } from '#core';
import { isPlainObject, stageVariableScope } from '#schema';
import { loadingValues } from '#studio/components/markdown/markdown.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';

/** Addresses of the studio's own files begin like those of the web. */
const ADDRESS = /https?:\S|(?<!game-asset:|vantoro-\w+:)[\\/]{2}[^\s\\/]/gi;
/** Styles may write any sign as a number, or behind a backslash. Behind a slash, that is one more slash for other addresses. */
const CODED_SIGN = /(?<![\\/])\\(?:([\da-f]{1,6}) ?|(?![\\/]))/gi;
const MAX_SHOWN_CHARS = 300;
/** What is only ever shown as words: a source in a summary, or a site named in the credits, is not asked for. */
const WORDS = new Set(
  'text subtext headline title label name displayName summary description prompt choicePrompt'.split(' '),
);

/** The addresses in a call's arguments that the work doesn't have yet. */
export async function newWebAddresses(
  { access, category, parameters }: StudioApiDefinition,
  given: unknown,
  { getSnapshot, fs }: Pick<StudioExecutionContext, 'getSnapshot' | 'fs'>,
): Promise<string[]> {
  // Commands and the code of extensions have a question of their own.
  if (access === 'query' || category === 'exec') return [];
  const args = parameters.safeParse(given ?? {}).data;
  const { path, relativePath = path, fileName = relativePath, content } = isPlainObject(args) ? args : {};
  if (typeof fileName !== 'string' || typeof content !== 'string')
    return [...addressesBeside(args, getSnapshot), ...newTypedAddresses(args, getSnapshot)];
  // Of the files that tools write, only a Markdown text loads something when the author looks at it.
  if (!/\.(?:md|markdown)$/i.test(fileName.trim())) return [];
  // A note is written whole each time, with the pictures that it has already.
  const before = typeof relativePath === 'string' && (await fs.readTextFileIfExists(relativePath).catch(() => null));
  return addressesBeside(loadingValues(content), () => [getSnapshot(), loadingValues(before || '')]);
}

/** Those in a value that are not among what is there. */
function addressesBeside(value: unknown, getPresent: () => unknown): string[] {
  const found = new Map<string, string[]>();
  visitTexts(value, (text) => {
    const addresses = addressesIn(text);
    if (addresses.length > 0) found.set(text.trim(), addresses);
  });
  // By the whole text: an address that is there already could get a longer end.
  if (found.size > 0) visitTexts(getPresent(), (text) => found.delete(text));
  return [...new Set([...found.values()].flat())];
}

/** As a browser reads them, to which tabs and line ends in an address are nothing. Each goes on to the next one. */
function addressesIn(text: string): string[] {
  const read = text
    .replace(CODED_SIGN, (_, code?: string) => (code ? String.fromCharCode(parseInt(code, 16)) : ''))
    .replace(/[\t\r\n]/g, '');
  const starts = Array.from(read.matchAll(ADDRESS), ({ index }) => index);
  return starts.map((start, place) => read.slice(start, starts[place + 1]).slice(0, MAX_SHOWN_CHARS));
}

/** A playing stage may also put an address together, of pieces that say nothing by themselves. */
function newTypedAddresses(args: unknown, getSnapshot: StudioExecutionContext['getSnapshot']): string[] {
  const brought = typingRecords(args);
  // Most calls have no part in it, and spare the way through the whole work.
  if (brought.length === 0) return [];
  const present = typingRecords(getSnapshot());
  const known = typedAddresses(present);
  return typedAddresses([...present, ...brought]).filter((address) => !known.includes(address));
}

const nameOf = (name: unknown) => stageVariableScope(String(name)).name.trim();

/** What is appended to each variable from which a picture or film takes its address. */
function typedAddresses(records: readonly Record<string, unknown>[]): string[] {
  const shown = new Set(records.flatMap((record) => sourceOf(record) || []).map(nameOf));
  const typed = groupBy(
    records.filter(({ operator, variableName }) => operator === 'append' && shown.has(nameOf(variableName))),
    ({ variableName }) => nameOf(variableName),
  );
  return Array.from(typed, ([name, pieces]) => `${name}: ${[...new Set(pieces.map((piece) => piece.value))].join('')}`);
}

/** The variable from which a sticker takes its picture or film. */
const sourceOf = ({ backgroundVariableName, video }: Record<string, unknown>): unknown =>
  backgroundVariableName || (isPlainObject(video) && video.variableName);

/** The records in a value that append to a variable, or name one for a picture or film. */
function typingRecords(value: unknown, found: Record<string, unknown>[] = []): Record<string, unknown>[] {
  if (typeof value !== 'object' || value === null) return found;
  const record = value as Record<string, unknown>;
  if (record.operator === 'append' || sourceOf(record)) found.push(record);
  for (const member of Object.values(value)) typingRecords(member, found);
  return found;
}

function visitTexts(value: unknown, visit: (text: string) => void): void {
  if (typeof value === 'string') visit(value);
  else if (Array.isArray(value)) for (const item of value) visitTexts(item, visit);
  else if (typeof value === 'object' && value !== null) {
    for (const [key, member] of Object.entries(value)) if (!WORDS.has(key)) visitTexts(member, visit);
  }
}
