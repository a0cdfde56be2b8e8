import { MENTION_END } from '#studio/core-api/mentions/scan.ts';
import { parseAttachRefs } from './mentions.ts';

/** Takes out every copy of the mention, wherever the scanner would end it. */
export function stripMentionFromInput(text: string, mention: string): string {
  const escaped = mention.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);
  return text
    .replace(new RegExp(String.raw`${escaped}${MENTION_END}`, 'g'), ' ')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/ +\n/g, '\n')
    .trimStart();
}

/** Without the mentions of files, which are shown as chips. */
export const visibleUserText = (text: string): string =>
  parseAttachRefs(text)
    .toSorted((a, b) => b.mention.length - a.mention.length)
    .reduce((rest, { mention }) => stripMentionFromInput(rest, mention), text)
    .trim();
