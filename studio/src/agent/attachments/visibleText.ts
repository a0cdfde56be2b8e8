import { MENTION_END } from '#studio/core-api/mentions/scan.ts';
import { parseAttachRefs } from './mentions.ts';

/** Removes a mention from a text wherever it occurs. Longer mentions that begin with the same letters stay. */
export function stripMentionFromInput(text: string, mention: string): string {
  const escaped = mention.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);
  return text
    .replace(new RegExp(String.raw`${escaped}${MENTION_END}`, 'g'), ' ')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/ +\n/g, '\n')
    .trimStart();
}

/** Removes the mentions of files from a text that is shown: the panel draws them as chips. */
export const visibleUserText = (text: string): string =>
  parseAttachRefs(text)
    .toSorted((a, b) => b.mention.length - a.mention.length)
    .reduce((rest, { mention }) => stripMentionFromInput(rest, mention), text)
    .trim();
