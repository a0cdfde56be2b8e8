/*
 * Checks how chapter headings are built from label and title. The headings are made for index 2,
 * so a chapter with neither becomes 第 3 幕.
 */
import { expect, test } from 'vitest';
import { translate } from '#studio/i18n/language.tsx';
import { chapterHeading } from './chapterTexts.ts';

test('a heading joins label and title, and says nothing twice', () => {
  const headings = [
    ['', '雨夜'],
    ['第 1 集', '第 1 集 雨夜'],
    ['第 1 集', '雨夜'],
    ['第 1 集', ''],
    ['', ''],
    ['prologue', '第一章 序章'],
  ].map(([label = '', title = '']) => chapterHeading({ label, title }, 2, translate));
  expect(headings).toEqual(['雨夜', '第 1 集 雨夜', '第 1 集 · 雨夜', '第 1 集', '第 3 幕', '第一章 序章']);
});
