/*
 * Checks how stored control settings of any age are read and brought in line with the extensions
 * at hand. Tables of stored values cover the button style, and extensions built by a helper cover
 * the layout and the escape dialog. What matters throughout is which views the bindings mount, so
 * the helper lets a case choose the views and the bindings separately.
 */
import { expect, test } from 'vitest';
import {
  CONTROL_ITEM_EVIDENCE,
  CONTROL_ITEM_STARMAP,
  healControlLayout,
  normalizeHudButtonGap,
  normalizeHudButtonSize,
  normalizeHudButtonSpan,
  normalizeHudMinTop,
  parseExtControlItemId,
  resolveEscapeDialogSurfaceId,
} from './control-layout.ts';
import type { PloqExtensionView } from './extensions.ts';

/**
 * By default each view gets one enabled binding. Passing `bound` leaves views unmounted, mounts
 * one twice, or, with undefined, makes a binding that names no view.
 */
const extension = (id: string, views: PloqExtensionView[], bound: (string | undefined)[] = views.map((v) => v.id)) => ({
  id,
  enabled: true,
  views,
  bindings: bound.map((viewId, index) => ({ id: `b${index}`, viewId, config: {}, enabled: true })),
});

// Numbers are rounded and then clamped: a gap of 12.5 gives 13 and one of 100 gives 64. Blank text
// is where the readings part: the gap takes it as absent and gives 8, while `minTop` turns it into
// 0. A span must be a real number, so '2' falls back to 1.
test('every stored button style has a reading', () => {
  const cases: [(value: unknown) => unknown, [unknown, unknown][]][] = [
    [
      normalizeHudButtonSize,
      [
        ['xl', 'xl'],
        ['sm', 's'],
        ['XL', 'm'],
        [3, 'm'],
        [undefined, 'm'],
      ],
    ],
    [
      normalizeHudButtonGap,
      [
        ['md', 8],
        ['xl', 16],
        [' 12 ', 12],
        [12.5, 13],
        ['abc', 8],
        [100, 64],
        [-3, 0],
        [null, 8],
        [' ', 8],
        [{}, 8],
        [true, 1],
      ],
    ],
    [
      normalizeHudMinTop,
      [
        [null, 0],
        ['', 0],
        [undefined, 8],
        [200, 120],
        ['12px', 8],
        [[5], 8],
      ],
    ],
    [
      normalizeHudButtonSpan,
      [
        [2.6, 3],
        ['2', 1],
        [0, 1],
        [Number.NaN, 1],
      ],
    ],
  ];
  for (const [normalize, readings] of cases) {
    // The stored value stands on both sides so that a failure shows which input broke.
    for (const [stored, expected] of readings) expect([stored, normalize(stored)]).toEqual([stored, expected]);
  }
});

test('control item ids name an extension and one of its views', () => {
  expect(parseExtControlItemId('ext:a:b')).toEqual({ extensionId: 'a', viewId: 'b' });
  for (const id of ['ext:a', 'ext:a:', 'ext:a:b:c', 'a:b']) expect(parseExtControlItemId(id)).toBeUndefined();
});

/**
 * Without an order the key is left out altogether, and the view then ranks last.
 */
const hud = (id: string, order?: number): PloqExtensionView => ({
  id,
  slot: 'hudItem',
  ...(order !== undefined && { order }),
});
const style = { size: 'm', gap: 8, minTop: 8 };

test('a work without a layout gets its mounted views in the order they ask for', () => {
  const views = [
    hud('z'),
    hud('a'),
    hud('two', 2),
    hud('one', 1),
    hud('loose', 0),
    { id: 'top', slot: 'overlay' as const },
  ];
  // "loose" has no binding, so it is missing from the result although its order of 0 would put it
  // first. "top" is bound twice but listed once.
  const game = extension('g', views, ['z', 'a', 'two', 'one', 'top', 'top']);
  // "one" and "two" follow their order. "a" and "z" have none, so they tie and are sorted by id.
  expect(healControlLayout({}, [game])).toEqual({
    healed: true,
    controlLayout: {
      hudItems: ['ext:g:one', 'ext:g:two', 'ext:g:a', 'ext:g:z'],
      overlays: ['ext:g:top'],
      hudStyle: style,
    },
  });
});

test('the author’s order holds, new mounts join at the end, and only official buttons outlive their view', () => {
  const extensions = [extension('g', [hud('new', 0), hud('old', 9)])];
  // The first and fourth entries are the same button once the old id is translated, and the
  // earlier place wins. "gone" has no view and is dropped; the evidence button has none either,
  // but is official and stays.
  const stored = ['builtin:starmap', 'ext:g:gone', 'ext:g:old', CONTROL_ITEM_STARMAP, 'builtin:evidence'];
  const healed = healControlLayout(
    { controlLayout: { hudItems: stored, hudStyle: { ...style, minTop: '8' } } },
    extensions,
  );
  // "new" asks for order 0 and "old" for 9, yet the stored place counts more, so "new" goes to the
  // end.
  const hudItems = [CONTROL_ITEM_STARMAP, 'ext:g:old', CONTROL_ITEM_EVIDENCE, 'ext:g:new'];
  expect(healed).toEqual({ healed: true, controlLayout: { hudItems, overlays: [], hudStyle: style } });
  // Healing its own result changes nothing, so the flag turns false.
  expect(healControlLayout(healed, extensions)).toEqual({ ...healed, healed: false });

  // A null style is replaced by the defaults without failing the layout, so the button order
  // survives.
  const unreadableStyle = { controlLayout: { hudItems, overlays: [], hudStyle: null } };
  expect(healControlLayout(unreadableStyle, extensions)).toEqual(healed);
});

test('an escape dialog must be a mounted modal view of an extension that is on', () => {
  const dialog: PloqExtensionView = { id: 'quit', slot: 'modal' };
  const resolve = (candidate: ReturnType<typeof extension>, viewId = 'quit') =>
    resolveEscapeDialogSurfaceId({ extensionId: 'g', viewId }, [candidate]);
  expect(resolve(extension('g', [dialog]))).toBe('quit');
  // A binding without a view id mounts any view of its extension, and a view's `surface` is
  // preferred to its id.
  expect(resolve(extension('g', [{ ...dialog, surface: 'exit' }], [undefined]))).toBe('exit');
  expect(resolve(extension('g', [dialog], ['other']))).toBeUndefined();
  // The binding is still enabled here; the extension's own switch decides.
  expect(resolve({ ...extension('g', [dialog]), enabled: false })).toBeUndefined();
  expect(resolve(extension('g', [{ ...dialog, slot: 'drawer' }]))).toBeUndefined();
  expect(resolve(extension('g', [dialog]), 'none')).toBeUndefined();
  expect(resolveEscapeDialogSurfaceId(undefined, undefined)).toBeUndefined();
});
