/*
 * Checks the range syntax from three sides: which versions a range takes, which texts are no range
 * at all, and what an extension's refusal says.
 */
import { expect, test } from 'vitest';
import { assertEngineRangeCompatible, isValidEngineRange, satisfiesEngineRange } from './engine-range.ts';

// A short version covers everything beneath it, so '>1' starts at 2.0.0 and '<=1' still takes
// 1.9.9. Prerelease and build suffixes don't count: '1.0.0-beta' takes 1.0.0. An empty alternative
// after '||' lets 1.0.0 through although '^2.0.0' would not.
test('ranges decide which versions they take', () => {
  const cases: [range: string, takes: string[], refuses: string[]][] = [
    ['^1.2.0', ['1.2.0', '1.9.9'], ['1.1.9', '2.0.0']],
    ['^0.2.3', ['0.2.3', '0.2.9'], ['0.3.0']],
    ['^0.0.3', ['0.0.3'], ['0.0.4']],
    ['~1.2.3', ['1.2.9'], ['1.3.0', '1.2.2']],
    ['^1.2', ['1.2.9'], ['1.3.0']],
    ['>=1.0.0,<2.0.0', ['1.0.0', '1.99.0'], ['2.0.0', '0.9.9']],
    ['>1', ['2.0.0'], ['1.9.9']],
    ['<=1', ['1.9.9', '0.1.0'], ['2.0.0']],
    ['>1.0.0', ['1.0.1'], ['1.0.0']],
    ['~1.0.0 || =3.1.0', ['1.0.5', '3.1.0'], ['3.1.1', '2.0.0']],
    ['1.0.0-beta', ['1.0.0', '1.0.0+build.5'], ['1.0.1']],
    ['^2.0.0 ||', ['1.0.0'], ['not a version']],
  ];
  for (const [range, takes, refuses] of cases) {
    // Filtering leaves the versions judged wrongly, so a failure names them beside their range.
    expect([range, takes.filter((version) => !satisfiesEngineRange(range, version))]).toEqual([range, []]);
    expect([range, refuses.filter((version) => satisfiesEngineRange(range, version))]).toEqual([range, []]);
  }
  for (const range of ['', '  ', '1.x', '>= 1.0.0', 'v1.0.0', '1.0.0 - 2.0.0', '>=*']) {
    expect([range, isValidEngineRange(range)]).toEqual([range, false]);
  }
});

test('an extension for another engine is refused with its range', () => {
  // No range means no demand, whereas a blank one is an error.
  expect(() => assertEngineRangeCompatible(undefined)).not.toThrow();
  expect(() => assertEngineRangeCompatible('  ')).toThrow(/engineRange 非法：  $/);
  expect(() => assertEngineRangeCompatible(' ^2.0.0 ')).toThrow(
    'ENGINE_RANGE_MISMATCH: 扩展要求引擎 ^2.0.0，当前引擎 1.0.0 不兼容，拒绝装载',
  );
});
