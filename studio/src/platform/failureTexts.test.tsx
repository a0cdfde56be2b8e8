import { expect, onTestFinished, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { DICT, loadDictionary } from '#studio/i18n/index.ts';
import { I18nProvider } from '#studio/i18n/language.tsx';
import { errorText } from './errorText.ts';

const sources = import.meta.glob<string>(
  ['../**/*.{ts,tsx}', '../../desktop/**/*.ts', '../../../shared/vts-player-core/src/**/*.ts', '!**/*.test.*'],
  { query: '?raw', import: 'default', eager: true },
);

test('failures are told in the language of the page', async () => {
  await loadDictionary('en');
  localStorage.setItem('english', 'en');
  await render(<I18nProvider storageKey="english">{null}</I18nProvider>);
  // The page's language outlives a test.
  onTestFinished(async () => {
    await render(<I18nProvider storageKey="chinese">{null}</I18nProvider>);
  });
  const cases = [
    ['Error: 该作品已在另一个窗口中打开', 'This work is already open in another window'],
    ['Error: 「a (2).png」已存在', '“a (2).png” already exists'],
    ['Error: 尚无译文', '尚无译文'],
  ];
  for (const [failure, text] of cases) expect(errorText(new Error(failure))).toBe(text);
});

test('every failure in the dictionaries is still told by the code', () => {
  const code = Object.values(sources)
    .join('\n')
    .replace(/\$\{[^}]*\}+/g, '{}');
  const texts = Object.values(DICT.zh!.failure as Record<string, string>);
  expect(texts.filter((text) => !code.includes(text.replace(/\{\w+\}/g, '{}')))).toEqual([]);
});
