/** The interface of a mention provider, which finds one kind of thing, and functions that the providers share. */
import { nameKey } from '#schema';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

export interface MentionCandidate<Payload = unknown> {
  /** Unique among all kinds. */
  id: string;
  label: string;
  description?: string;
  /** The provider's id. */
  kind: string;
  /** The only part that a message keeps, so a search for this text must find the same thing first. */
  insertText: string;
  payloadRef: Payload;
}

export interface MentionResolvedContext {
  title: string;
  kind: string;
  /** Markdown for the model. */
  content: string;
  estimatedTokens: number;
}

export interface MentionProvider<Payload = unknown> {
  /** Also the word after the "@". */
  id: string;
  title: string;
  search(query: string, context: StudioExecutionContext): Promise<MentionCandidate<Payload>[]>;
  resolve(candidate: MentionCandidate<Payload>, context: StudioExecutionContext): Promise<MentionResolvedContext>;
}

export function describedAs(kind: string, title: string, lines: readonly string[]): MentionResolvedContext {
  const content = lines.join('\n');
  return { title, kind, content, estimatedTokens: Math.ceil(content.length / 2) };
}

/** The context of a mention whose content is one line. */
export const noted = ({ label, kind }: MentionCandidate, content: string): MentionResolvedContext => ({
  title: label,
  kind,
  content,
  estimatedTokens: 10,
});

export const fenced = (language: string, text: string): string => `\`\`\`${language}\n${text}\n\`\`\``;

export const orElse = (lines: string[], placeholder: string): string[] => (lines.length > 0 ? lines : [placeholder]);

export const needleOf = (query: string): string => query.trim().toLowerCase();

/** Moves the things that pass the test to the front, and keeps the order within both groups. */
export const firstThose = <Thing>(things: readonly Thing[], isFirst: (thing: Thing) => boolean): Thing[] => [
  ...things.filter(isFirst),
  ...things.filter((thing) => !isFirst(thing)),
];

export interface Findable {
  /** The part of the mention after its kind, as in "@scene/key". */
  key: string;
  /** Other texts by which a search finds the thing. */
  texts?: readonly string[];
}

/** Finds things by a part of their texts. Exact matches come first: those of the key, then those of another text. */
export function matching<Thing extends Findable>(things: readonly Thing[], query: string): Thing[] {
  const needle = nameKey(needleOf(query));
  const found = things.filter(({ key, texts = [] }) => [key, ...texts].some((text) => nameKey(text).includes(needle)));
  const named = firstThose(found, ({ texts = [] }) => texts.some((text) => nameKey(text) === needle));
  return firstThose(named, ({ key }) => nameKey(key) === needle);
}
