/*
 * Checks the way of a chord through the code: from a key press or a typed text to the standard
 * form, from there to the label in a menu, and on to the bindings that combine the user's, the
 * site's and the built-in chords.
 */
import { expect, test } from 'vitest';
import { applyRebind, buildChordIndex, findConflicts, resolveBindings } from './bindings.ts';
import { chordFromEvent, formatChord, normalizeChord } from './chords.ts';
import { SHORTCUT_DEFINITIONS } from './definitions.ts';

const press = (code: string, key: string, modifiers = {}) => ({
  code,
  key,
  ctrlKey: false,
  metaKey: false,
  altKey: false,
  shiftKey: false,
  ...modifiers,
});

// The position of the key decides, so KeyZ is Z even where it types "я". IntlBackslash has no name
// of its own, so the typed character is used, in upper case.
test.each([
  [press('KeyZ', 'я', { ctrlKey: true }), 'Primary+Z', 'Ctrl+Z'],
  [press('KeyZ', 'z', { metaKey: true }), 'Z', 'Primary+Z'],
  [press('Equal', '+', { ctrlKey: true, shiftKey: true }), 'Primary+Shift+=', 'Ctrl+Shift+='],
  [press('Numpad5', '5'), 'Num5', 'Num5'],
  [press('NumpadEnter', 'Enter'), 'Enter', 'Enter'],
  [press('F13', 'F13'), 'F13', 'F13'],
  [press('IntlBackslash', 'ö'), 'Ö', 'Ö'],
  [press('ShiftLeft', 'Shift', { shiftKey: true }), null, null],
])('the key press %o is %s, on a Mac %s', (event, chord, macChord) => {
  expect([chordFromEvent(event, false), chordFromEvent(event, true)]).toEqual([chord, macChord]);
});

// "Primary++" leaves two empty parts and thus no key. "Cmd" isn't a known modifier and counts as a
// key, which makes two with Z.
test.each([
  [' shift + primary + z', 'Primary+Shift+Z'],
  ['primary+PRIMARY+a', 'Primary+A'],
  ['', null],
  ['Primary++', null],
  ['A+B', null],
  ['Cmd+Z', null],
])('the text "%s" is the chord %s', (text, chord) => {
  expect(normalizeChord(text)).toBe(chord);
});

test.each([
  ['Primary+Shift+Z', '⇧⌘Z', 'Ctrl + Shift + Z'],
  ['Primary+Ctrl+K', '⌃⌘K', 'Ctrl + Ctrl + K'],
  ['Delete', '⌦', 'Del'],
  ['', '', ''],
])('%s is shown as %s or %s', (chord, mac, other) => {
  expect([formatChord(chord, true), formatChord(chord, false)]).toEqual([mac, other]);
});

test('own chords come before those of the site, and broken records fall back', () => {
  // A text in place of a list falls back to the built-in chords. Within a list only the bad
  // entries are dropped, so 'x' remains as X.
  const broken = { 'canvas.redo': 'Primary+Y', 'canvas.copy': ['x', 5, 'A+B'] } as never;
  const bindings = resolveBindings({ 'canvas.fitView': [], ...(broken as object) }, { 'canvas.fitView': ['F'] });
  expect([bindings['canvas.fitView'], bindings['canvas.redo'], bindings['canvas.copy']]).toEqual([
    [],
    ['Primary+Shift+Z', 'Primary+Y'],
    ['X'],
  ]);
});

test('a new chord is taken from its own scope alone', () => {
  const bindings = resolveBindings({});
  // Both spellings become one chord. It was the only one of zoomReset, which is left with an empty
  // list.
  expect(applyRebind({}, bindings, 'canvas.fitView', ['primary+1', 'Primary+1'])).toEqual({
    'canvas.fitView': ['Primary+1'],
    'canvas.zoomReset': [],
  });
  // Primary+F is also used in the agent and canvas scopes. Neither loses it, as toggleFocus is
  // global; the index lists all three by precedence.
  const overrides = applyRebind({}, bindings, 'view.toggleFocus', ['Primary+F']);
  expect(overrides).toEqual({ 'view.toggleFocus': ['Primary+F'] });
  const index = buildChordIndex(resolveBindings(overrides));
  expect(index.get('Primary+F')?.map(({ id }) => id)).toEqual([
    'view.toggleFocus',
    'agent.findInChat',
    'canvas.findNode',
  ]);
  expect(findConflicts(index, 'primary+f', 'canvas.copy').map(({ id }) => id)).toEqual(['canvas.findNode']);
});

test('no two actions of a scope share a built-in chord', () => {
  const chords = SHORTCUT_DEFINITIONS.flatMap(({ scope, defaultChords }) => defaultChords.map((c) => `${scope} ${c}`));
  expect(new Set(chords).size).toBe(chords.length);
});
