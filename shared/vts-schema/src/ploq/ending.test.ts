/*
 * Checks which stored ending texts are cleared as old defaults, and how the remaining ones are
 * combined with the dictionary.
 */
import { expect, test } from 'vitest';
import { EndingThemePresentationSchema, normalizeEndingTheme, resolveEndingCopy } from './ending.ts';

test('built-in copy of older versions is emptied, on its own variant and in its own place only', () => {
  const stored = {
    failure: { headline: '剧 终', buttons: ['时光折返', '去别处'] },
    completion: { headline: '剧 终', subtext: '恭喜通过。命运轨迹已被你完整走过。', buttons: ['查看章节'] },
  };
  // The failure headline stays because that text was built in only for the completion screen. The
  // completion list empties entirely, since its one button was a default.
  expect(normalizeEndingTheme(stored)).toEqual({
    failure: { headline: '剧 终', buttons: ['', '去别处'] },
    completion: { headline: '', subtext: '', buttons: [] },
  });
  expect(normalizeEndingTheme('none')).toBe('none');
});

test("the author's texts win over the dictionary, and each variant has its own number of buttons", () => {
  const key = (text: string) => text;
  const authored = EndingThemePresentationSchema.parse({ headline: 'The end', buttons: ['', 'Map', 'Extra'] });
  // The empty first button takes the dictionary's text, and "Extra" is dropped because a failure
  // screen has two buttons.
  expect(resolveEndingCopy('failure', authored, key)).toEqual({
    headline: 'The end',
    subtext: 'ending.failure.subtext',
    buttons: ['ending.failure.retry', 'Map'],
  });
  expect(resolveEndingCopy('completion', undefined, key).buttons).toEqual(['ending.completion.chapters']);
});
