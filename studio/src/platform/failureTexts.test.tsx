/*
 * Checks that Chinese messages from the code reach a reader of the English page in English. The
 * first two tests switch the page to English, then pass sample failures through `errorText`, and
 * labels and match reasons through `translateReport`. The last test works from the other side: it
 * compares the entries of `REPORTS` with the raw text of the sources, so an entry whose message
 * was reworded or removed makes it fail.
 */
import { expect, onTestFinished, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { listOfficialExtensions, matchIntentLocally } from '#core';
import { getPropCategoryLabel, systemVariablesForContext } from '#schema';
import { loadDictionary, REPORTS } from '#studio/i18n/dictionaries.ts';
import { I18nProvider } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { errorText } from './errorText.ts';

/**
 * Test files are left out, since a message quoted in one would otherwise count as told by the
 * code.
 */
const sources = import.meta.glob<string>(
  ['../**/*.{ts,tsx}', '../../desktop/**/*.ts', '../../../shared/*/src/**/*.ts', '!**/*.test.*'],
  { query: '?raw', import: 'default', eager: true },
);

async function readEnglish(): Promise<void> {
  await loadDictionary('en');
  localStorage.setItem('english', 'en');
  await render(<I18nProvider storageKey="english">{null}</I18nProvider>);
  // The page's language outlives a test.
  onTestFinished(async () => {
    // Nothing in this file stores a language under this key, so the provider finds no choice of
    // English there.
    await render(<I18nProvider storageKey="chinese">{null}</I18nProvider>);
  });
}

test('failures are told in the language of the page', async () => {
  await readEnglish();
  // The last case has no translation and must come through in Chinese, without its "Error: "
  // prefix.
  const cases = [
    ['Error: 该作品已在另一个窗口中打开', 'This work is already open in another window'],
    ['Error: 「a (2).png」已存在', '“a (2).png” already exists'],
    ['视频转码失败（FFmpeg 退出码 1）：未提供错误详情', 'Video conversion failed (FFmpeg, code 1): no details'],
    ['[缓存复用] 增量构建保持最新: 雨.mp4', '[Unchanged] 雨.mp4'],
    ['Error: 尚无译文', '尚无译文'],
  ];
  for (const [failure, text] of cases) expect(errorText(new Error(failure))).toBe(text);
});

test('what the story rules name and explain has an English form', async () => {
  await readEnglish();
  const candidates = ['open it', 'open that', 'take the key', 'no', 'leave'].map((text, id) => ({
    id: String(id),
    text,
  }));
  // The keys are candidate ids. "no" and "leave" get no hints, so that reasons for candidates
  // without hints are collected too.
  const hints = { 0: { utterances: ['opens it'] }, 1: { keywords: ['that'] }, 2: { utterances: ['do not open that'] } };
  const reasons = ['do not open that', 'open it', 'that', 'yes'].flatMap((text) =>
    matchIntentLocally({ text, candidates, hints }).details.map(({ reason }) => reason),
  );
  const texts = [
    ...(['loading', 'stage'] as const).flatMap(systemVariablesForContext).map(({ label }) => label),
    ...listOfficialExtensions().flatMap(({ views }) =>
      views.flatMap(({ resultVariables = [] }) => resultVariables.map(({ label }) => label)),
    ),
    ...(['item', 'physical', 'testimony', 'timeline'] as const).map(getPropCategoryLabel),
    ...reasons,
  ];
  expect(texts.map(translateReport).filter((text) => /\p{Script=Han}/u.test(text))).toEqual([]);
});

test('every report with an English form is still told by the code, which has a value for each placeholder', async () => {
  await loadDictionary('en');
  const code = Object.values(sources).join('\n');
  // Placeholders, spaces and punctuation cut a text into parts, which are looked up one by one,
  // since the code may build the message from pieces. "「{name}」已存在" gives "「" and "」已存在".
  const isTold = (text: string) => text.split(/\{\w+\}|[\s：:，。；]/).every((part) => code.includes(part));
  // The English form may leave out a value of the Chinese text, but can't ask for one that the
  // text doesn't supply.
  const hasValues = ([text, english]: [string, string]) =>
    (english.match(/\{\w+\}/g) ?? []).every((placeholder) => text.includes(placeholder));
  expect(Object.entries(REPORTS).filter((pair) => !isTold(pair[0]) || !hasValues(pair))).toEqual([]);
});
