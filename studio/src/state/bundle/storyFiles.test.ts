/*
 * Checks how a chapter's index and label become its file path.
 */
import { expect, test } from 'vitest';
import { buildChapterPath } from './storyFiles.ts';

// In the last case the cut at 40 characters follows the trimming, so a hyphen stays at the end.
test.for([
  [{ index: 0, label: 'Intro Scene!' }, '01-intro-scene'],
  [{ index: 4, label: '第一章' }, '05-chapter-05'],
  [{}, '01-chapter-01'],
  [{ index: 99, label: `${'a'.repeat(39)} b` }, `100-${'a'.repeat(39)}-`],
])('the file of chapter %j', ([chapter, name]) => {
  expect(buildChapterPath(chapter as { index?: number; label?: string })).toBe(`chapters/${name as string}.json`);
});
