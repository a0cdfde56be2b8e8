/*
 * Drives a fresh manager with steps that append a letter to `text`, which then shows what undo and
 * redo did. Each step stores the whole text before and after it, so undoing past dropped or merged
 * steps still gives an exact text. A fake clock that starts at 1000 makes the merge windows and
 * the cutoff by time exact.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { EditHistoryManager } from './EditHistoryManager.ts';

let text = '';
let history = new EditHistoryManager();

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 });
  history = new EditHistoryManager();
  text = '';
});

/** Types a letter, as one step that may join the last one. */
function type(letter: string, options: { mergeKey?: string; mergeWindowMs?: number } = {}): void {
  const before = text;
  const after = text + letter;
  text = after;
  const undo = () => void (text = before);
  const redo = () => void (text = after);
  history.push({ label: `写${letter}`, ...options, undo, redo });
}

test('a series of edits is one step for as long as each follows in time', () => {
  type('a', { mergeKey: 'line' });
  for (const letter of ['b', 'c']) {
    vi.advanceTimersByTime(800);
    type(letter, { mergeKey: 'line' });
  }
  // The gap of 1200 exceeds the 800 that joined b and c, but this step brings its own window. The
  // next gap, 801 with no window given, starts a new step.
  vi.advanceTimersByTime(1200);
  type('d', { mergeKey: 'line', mergeWindowMs: 1200 });
  vi.advanceTimersByTime(801);
  type('e', { mergeKey: 'line' });
  // Puts the clock back: f must not join e although the time between them is negative.
  vi.setSystemTime(0);
  type('f', { mergeKey: 'line' });
  type('g');

  // Undo must return a step for `text` to be read, so a missing step shows up as a mismatch.
  const texts = ['abcdef', 'abcde', 'abcd', ''].map((expected) => [history.undo() && text, expected]);
  expect(texts).toEqual(texts.map(([, expected]) => [expected, expected]));
  expect(history.getState()).toEqual({ canUndo: false, canRedo: true, undoLabel: undefined, redoLabel: '写a' });
  history.redo();
  expect(text).toBe('abcd');
  type('!');
  expect(history.redo()).toBeUndefined();
});

test('keeps the last hundred steps and forgets those that became void', () => {
  for (let count = 0; count < 101; count++) {
    vi.advanceTimersByTime(1);
    type('x');
  }
  while (history.undo());
  expect(text).toBe('x');
  while (history.redo());
  // The steps were pushed at 1001 to 1101, so this drops the last one and the next line the 100th.
  // Undoing the 99th then leaves 98 letters.
  history.invalidateSince(1101);
  history.invalidate(({ id }) => id === 'edit-100');
  history.undo();
  expect(text).toBe('x'.repeat(98));
});

test('a step that fails is offered again', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const undo = vi.fn<() => void>().mockImplementationOnce(() => {
    throw new Error('busy');
  });
  history.push({ label: '删除节点', undo, redo: () => undefined });
  const state = history.getState();
  expect(history.undo()).toBeUndefined();
  expect(history.getState()).toEqual(state);
  expect(history.isApplying()).toBe(false);
  expect(history.undo()?.label).toBe('删除节点');
});

test('listeners hear changes only, and the state stays the same object between them', () => {
  const heard = vi.fn<() => void>();
  const stop = history.subscribe(heard);
  // On an empty history these three calls change nothing, so they must stay silent.
  history.clear();
  history.undo();
  history.invalidate(() => true);
  expect(heard).not.toHaveBeenCalled();
  type('a');
  expect(history.getState()).toBe(history.getState());
  stop();
  history.clear();
  expect([heard.mock.calls.length, history.getState().canUndo]).toEqual([1, false]);
});
