import { expect, test } from 'vitest';
import { extractAtMentionHits, extractAtMentions } from './scan.ts';

test.each([
  ['没有提及 a.md', []],
  ['看 @docs/剧本 第一稿.md，再看 @assets/雨.PDF', ['@docs/剧本 第一稿.md', '@assets/雨.PDF']],
  ['@docs/a.md.txt 和 @docs/notes', ['@docs/a.md', '@docs/notes']],
  ['@Docs/a.md', ['@Docs/a.md']],
  ['@第三幕？ 接 @第三幕？ 再接 @第一幕', ['@第三幕？', '@第一幕']],
  ['@docs/草稿\n@code/main.ts@雨夜', ['@docs/草稿', '@code/main.ts', '@雨夜']],
])('%s', (text, mentions) => {
  expect(extractAtMentions(text)).toEqual(mentions);
  for (const hit of extractAtMentionHits(text)) expect(text.slice(hit.start, hit.end)).toBe(hit.text);
});
