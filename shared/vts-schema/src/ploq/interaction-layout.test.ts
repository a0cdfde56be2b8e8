/*
 * Checks the path of an interaction layout from stored data to CSS. `normalizeInteractionLayout`
 * rewrites older fields without filling in every default, and the schema then clamps numbers and
 * supplies what is absent. The later cases merge an option's own fields over a theme and turn
 * anchors into style values.
 */
import { expect, test } from 'vitest';
import {
  computeAnchorStyle,
  DEFAULT_INTERACTION_LAYOUT,
  InteractionLayoutOverrideSchema,
  InteractionLayoutSchema,
  normalizeInteractionLayout,
  readInteractionLayout,
  resolveInteractionLayout,
} from './interaction-layout.ts';

const center = { originLine: 50, expandDirection: 'center-out', offset: 0, align: 'center' };

// A row cap of -3 becomes 1, not the nearer bound 0, because 0 means no limit. Equal widths keep
// `optionWidth` 0, since only "px" needs a positive width.
test.each([
  [
    'older positions become anchors',
    { optionsPosition: 'center', titlePosition: 'center' },
    { optionsAnchor: center, titleAnchor: center },
  ],
  [
    'an anchor wins over the older position',
    { optionsPosition: 'center', optionsAnchor: { originLine: 30 } },
    { optionsAnchor: { originLine: 30 } },
  ],
  ['a negative row cap', { optionsPerRow: -3 }, { optionsPerRow: 1 }],
  ['a row cap beyond the range', { optionsPerRow: 12 }, { optionsPerRow: 8 }],
  ['one shared row', { optionsPerRow: 0 }, { optionsPerRow: 0 }],
  ['equal widths', { optionsSizing: 'equal', optionWidth: 0 }, { optionsSizing: 'percent', optionWidth: 0 }],
  ['fixed widths need one', { optionsSizing: 'fixed', optionWidth: 0 }, { optionsSizing: 'px', optionWidth: 100 }],
])('a stored layout is upgraded: %s', (_case, stored, expected) => {
  const layout = normalizeInteractionLayout(stored);
  expect(layout).toMatchObject(expected);
  expect(layout).not.toHaveProperty('optionsPosition');
  // A second pass must change nothing, so layouts that are already current can be normalized
  // again.
  expect(normalizeInteractionLayout(layout)).toEqual(layout);
});

test('no layout at all reads as the default one, without its older positions', () => {
  // The default layout is parsed with both older positions set, while the normalizer drops them,
  // so they are removed before comparing.
  const { titlePosition: _title, optionsPosition: _options, ...expected } = DEFAULT_INTERACTION_LAYOUT;
  expect(InteractionLayoutSchema.parse(normalizeInteractionLayout('none'))).toEqual(expected);
});

test('damaged fields of a layout take their defaults, and the rest stays', () => {
  // `optionFontSize` is a plain number and refuses the text '20', but the clamped `optionRadius`
  // reads '6' as 6.
  const layout = readInteractionLayout({ optionFontSize: '20', optionBgFit: 'zoom', optionRadius: '6' });
  expect(layout).toMatchObject({ optionFontSize: 14, optionBgFit: 'cover', optionRadius: 6 });
});

test("an option's own layout changes only what its author set", () => {
  // Defaults filled in here would later overwrite the theme's values.
  const layoutOverride = InteractionLayoutOverrideSchema.parse({ optionFontSize: 20, optionWidth: '300' });
  expect(layoutOverride).toEqual({ optionFontSize: 20, optionWidth: 300 });
  // Radius 9 differs from the default 2, which shows that the theme's value survives the merge.
  const theme = { ...DEFAULT_INTERACTION_LAYOUT, optionRadius: 9 };
  expect(resolveInteractionLayout(theme, { inheritLayout: true, layoutOverride })).toEqual(theme);
  expect(resolveInteractionLayout(theme, { inheritLayout: false, layoutOverride })).toEqual({
    ...theme,
    ...layoutOverride,
  });
});

// With "right", left 100% and a shift of -100% make the block's right edge meet the container's.
test.each([
  [undefined, 'calc(100% + 0px)', '50%', 'translate(-50%, -100%)', 'center'],
  [DEFAULT_INTERACTION_LAYOUT.titleAnchor, 'calc(0% + 0px)', '50%', 'translate(-50%, 0%)', 'center'],
  [
    {
      ...DEFAULT_INTERACTION_LAYOUT.titleAnchor,
      originLine: 50,
      expandDirection: 'center-out',
      offset: -20,
      align: 'right',
    } as const,
    'calc(50% + -20px)',
    '100%',
    'translate(-100%, -50%)',
    'flex-end',
  ],
])('the anchor %j is placed by CSS', (anchor, top, left, transform, alignItems) => {
  expect(computeAnchorStyle(anchor)).toMatchObject({ top, left, transform, 'align-items': alignItems });
});
