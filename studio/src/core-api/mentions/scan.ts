/** Finds the at-mentions in what an author writes: files of the work by their path, and anything else by its name. */

const FILE_PATH_KINDS = ['docs', 'code', 'assets'] as const;

const FILE_EXT_GROUP =
  'docx|doc|markdown|md|tsx|ts|jsx|js|json|css|scss|html|vue|yaml|yml|xml|txt|pdf|' +
  'jpeg|jpg|png|webp|gif|svg|bmp|mp4|mov|webm|mkv|m4v|avi|mp3|wav|aac|ogg|flac|m4a';

const PATH_PREFIX_RE = new RegExp(`@(?:${FILE_PATH_KINDS.join('|')})/`, 'g');

const MARK = String.raw`[\s,，。.!！?？;；:：@]`;

const ENDING = String.raw`\.(?:${FILE_EXT_GROUP})`;

/** The rest of a file name after an extension or an "@" inside it, as in "poster.jpg.png" and "icon@2x.png". */
const REST_OF_NAME = String.raw`[^\s,，。!！?？;；:：@/]*${ENDING}(?=$|${MARK})`;

/** Where the mention of a file ends. */
export const MENTION_END = String.raw`(?=$|${MARK})(?!${REST_OF_NAME})`;

/** Matches the path after a prefix such as "@docs/", blanks too, up to the last file extension of the name. */
const FILE_MENTION_BODY_RE = new RegExp(
  String.raw`^(?:[^\n@]|(?<!\s)@(?=${REST_OF_NAME}))+?${ENDING}${MENTION_END}`,
  'i',
);

/** Matches an extension's dot inside a file name, which could end a mention too early. */
export const INNER_ENDING = new RegExp(String.raw`\.(?=(?:${FILE_EXT_GROUP})${MARK})`, 'gi');

const GENERIC_MENTION_RE = /@[\w\u4e00-\u9fa5/.:()（）[\]【】#+?？!！%-]+/g;

export interface MentionHit {
  /** With its "@". */
  text: string;
  start: number;
  /** Exclusive. */
  end: number;
}

const overlaps = (a: MentionHit, b: MentionHit): boolean => a.start < b.end && a.end > b.start;

/** Finds the mentions in a text, in order and each only once. */
export function extractAtMentionHits(text: string): MentionHit[] {
  if (!text.includes('@')) return [];
  const files = findFileMentions(text);
  const others = [...text.matchAll(GENERIC_MENTION_RE)]
    .map(({ 0: mention, index }) => toHit(mention, index))
    .filter((hit) => !files.some((file) => overlaps(hit, file)));
  const seen = new Set<string>();
  return [...files, ...others]
    .toSorted((a, b) => a.start - b.start)
    .filter(({ text: mention }) => !seen.has(mention) && seen.add(mention));
}

export const extractAtMentions = (text: string): string[] => extractAtMentionHits(text).map((hit) => hit.text);

const toHit = (text: string, start: number): MentionHit => ({ text, start, end: start + text.length });

function findFileMentions(text: string): MentionHit[] {
  return [...text.matchAll(PATH_PREFIX_RE)].flatMap(({ 0: prefix, index }) => {
    const body = FILE_MENTION_BODY_RE.exec(text.slice(index + prefix.length));
    return body ? [toHit(prefix + body[0], index)] : [];
  });
}
