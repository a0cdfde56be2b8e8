/*
 * Pins down, in two tables, how typed text is sorted into phone, e-mail or user name, and how
 * passwords are rated. Many rows sit at a limit of the rules, so a small change to a pattern or
 * threshold shows up here.
 */
import { expect, test } from 'vitest';
import { type AccountKind, evaluatePassword, identifyAccount } from './accountRules.ts';

/**
 * Folds two flags into one word, as a valid text is also confident.
 */
type State = 'unclear' | 'confident' | 'valid';

// '138123' is one digit short of being clear, and '1401234' is long enough but outside the known
// ranges. '86' loses its prefix, leaves no digits and so becomes a user name.
test.each<[string, AccountKind, string, State]>([
  ['  ', 'username', '', 'unclear'],
  ['+86 (138) 1234-5678', 'phone', '13812345678', 'valid'],
  ['8613812345678', 'phone', '13812345678', 'valid'],
  ['14012345678', 'phone', '14012345678', 'valid'],
  ['1381234', 'phone', '1381234', 'confident'],
  ['138123', 'phone', '138123', 'unclear'],
  ['1401234', 'phone', '1401234', 'unclear'],
  ['１３８１２３４５６７８', 'username', '１３８１２３４５６７８', 'confident'],
  ['86', 'username', '86', 'confident'],
  [' Lin.Yu+film@Studio.Example ', 'email', 'lin.yu+film@studio.example', 'valid'],
  ['lin@studio', 'email', 'lin@studio', 'unclear'],
  ['lin@studio.', 'email', 'lin@studio.', 'unclear'],
  ['lin@studio-.example', 'email', 'lin@studio-.example', 'confident'],
  ['@lin', 'username', '@lin', 'confident'],
  ['雨夜_Lin-7', 'username', '雨夜_Lin-7', 'valid'],
  ['林', 'username', '林', 'confident'],
  ['_lin', 'username', '_lin', 'confident'],
  ['lin yu', 'username', 'lin yu', 'confident'],
  ['a'.repeat(64), 'username', 'a'.repeat(64), 'valid'],
  ['a'.repeat(65), 'username', 'a'.repeat(65), 'confident'],
])('"%s" is taken for a %s', (typed, kind, normalized, state) => {
  const valid = state === 'valid';
  expect(identifyAccount(typed)).toEqual({ kind, normalized, valid, confident: valid || state === 'confident' });
});

// 'aA1!aA1!' scores 4 kinds minus 1 for only four distinct characters, so 3 and level 2. The last
// row scores 4 plus 1 for its 12 characters, so 5 and level 3.
test.each([
  ['Abc1!xy', 0],
  ['abcdefgh', 1],
  ['a'.repeat(16), 1],
  ['aA1!aA1!', 2],
  ['aA1!bB2?cC3.', 3],
])('the password "%s" has the strength %i', (password, level) => {
  expect(evaluatePassword(password).level).toBe(level);
});
