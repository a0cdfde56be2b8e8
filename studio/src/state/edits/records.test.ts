/*
 * Checks how `replay` merges an author's change into a list that others have edited since. Each
 * row holds a title, the list before the change, the list after it, the latest list and the
 * expected merge.
 */
import { expect, test } from 'vitest';
import { replay } from './records.ts';

const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, text: '' })) as [Chapter, Chapter, Chapter];
type Chapter = { id: string; text: string };
const edited = { ...a, text: '!' };
const hp = { name: 'hp', initialValue: 1 };
/**
 * Both leave the same exit, so a merged list may hold only one of them.
 */
const [toB, toC] = ['b', 'c'].map((target) => ({ source: 'a', sourceHandle: 'out', target }));

// In the last row the equal zeros share one key, which leaves fewer keys than elements, so the
// author's list is returned whole.
test.each([
  ['what others add stays last when the one before it goes', [a, b], [a], [a, b, c], [a, c]],
  ['an edit leaves the order that others have made', [a, b], [edited, b], [b, a], [b, edited]],
  ['a move takes along what others have added', [a, b], [b, a], [a, b, c], [b, a, c]],
  [
    'a variable that both have changed is still one',
    [hp],
    [{ ...hp, initialValue: 2 }],
    [{ ...hp, max: 9 }],
    [{ ...hp, initialValue: 2, max: 9 }],
  ],
  ['an exit leads to one node, as the author had it', [], [toB], [toC], [toB]],
  ['an exit leads where the author had led it, also when others have cut it off', [toB], [toC], [], [toC]],
  ['an exit that others have led elsewhere stays connected when its former node goes', [toB], [], [toC], [toC]],
  ['numbers that can’t be told apart are all as the author had them', [0, 0], [0, 0, 1], [0, 0, 2], [0, 0, 1]],
])('redone after others’ edits: %s', (_, before, after, latest, expected) => {
  expect(replay<unknown>(before, after, latest)).toEqual(expected);
});
