/*
 * Runs one text per row through the scanner and checks the mentions, in order and without repeats;
 * each hit's `start` and `end` must also cut exactly its own text out of the input.
 */
import { expect, test } from 'vitest';
import { extractAtMentionHits, extractAtMentions } from './scan.ts';

test.each([
  ['没有提及 a.md', []],
  ['看 @docs/剧本 第一稿.md，再看 @assets/雨.PDF', ['@docs/剧本 第一稿.md', '@assets/雨.PDF']],
  ['@docs/a.md.txt 和 @docs/notes', ['@docs/a.md.txt', '@docs/notes']],
  ['见 @assets/图@2x.png.然后 @assets/雨.jpg.v2.PNG', ['@assets/图@2x.png', '@assets/雨.jpg.v2.PNG']],
  ['@docs/草稿 @雨.png', ['@docs/草稿', '@雨.png']],
  ['@Docs/a.md', ['@Docs/a.md']],
  ['@第三幕？ 接 @第三幕？ 再接 @第一幕', ['@第三幕？', '@第一幕']],
  ['@docs/草稿\n@code/main.ts@雨夜', ['@docs/草稿', '@code/main.ts', '@雨夜']],
])('%s', (text, mentions) => {
  expect(extractAtMentions(text)).toEqual(mentions);
  for (const hit of extractAtMentionHits(text)) expect(text.slice(hit.start, hit.end)).toBe(hit.text);
});
