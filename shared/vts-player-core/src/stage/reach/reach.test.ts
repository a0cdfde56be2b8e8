/*
 * Checks in pixels how choices and other entities are rearranged when a stage meets a screen of
 * another shape than the one it was designed for. Two builders make entities through the schema,
 * and `drawnOn` sends them through `resolveStageSurface`, `presentOnSurface` and
 * `placeStageEntity` to get rectangles. The tests then compare these rectangles with the screen,
 * with one another or with a second arrangement. They share nothing but constants, so their order
 * is free.
 */
import { expect, test } from 'vitest';
import { DEFAULT_INTERACTION_LAYOUT, type InteractionLayout, type StageEntity, StageEntitySchema } from '#schema';
import { placeStageEntity, presentOnSurface, resolveStageSurface } from '../placing.ts';

const FILM = 16 / 9;
/**
 * The button size is pinned here because several tests expect exactly 180 × 48 px, whatever the
 * defaults are.
 */
const theme = { ...DEFAULT_INTERACTION_LAYOUT, optionWidth: 180, optionHeight: 48 };
const SCREENS = [
  [360, 640],
  [640, 360],
  [844, 390],
  [717, 654],
  [1024, 768],
  [1920, 1080],
] as const;

/**
 * `x` and `y` are fractions of the stage counted from its middle, so -0.45 lies near the left or
 * upper edge. The default size is 180 × 48 px on a 1920 × 1080 design. `visual` and `transform`
 * come after `...parts`, since the raw parts would otherwise replace the merged objects and lose
 * the text or the position.
 */
const sticker = (id: string, x: number, y: number, parts: { transform?: object; visual?: object } = {}) =>
  StageEntitySchema.parse({
    id,
    anchorMode: 'reference',
    triggerBinding: { mode: 'output', outputId: id },
    ...parts,
    visual: { text: id, ...parts.visual },
    transform: { x, y, w: 180 / 1920, h: 48 / 1080, ...parts.transform },
  });
/**
 * All of these have the same position 0, 0, so where they end up is decided by the layout and by
 * their order in the list.
 */
const arranged = (id: string) =>
  StageEntitySchema.parse({ ...sticker(id, 0, 0), layoutMode: 'layout', anchorMode: 'device' });

/** The rectangles of a stage that was designed on a television. */
function drawnOn(
  width: number,
  height: number,
  entities: StageEntity[],
  insets?: Parameters<typeof presentOnSurface>[4],
  layout: Partial<InteractionLayout> = {},
) {
  const surface = resolveStageSurface({ baseWidth: 1920, baseHeight: 1080 }, width, height, FILM);
  // Only entities in layout mode are handed over for the theme's rows; the others start from their
  // own transform.
  const ids = entities.filter(({ layoutMode }) => layoutMode === 'layout').map(({ id }) => id);
  const presented = presentOnSurface(entities, surface, { ...theme, ...layout }, ids, insets);
  return presented.map((entity) => {
    const { pixelX, pixelY, pixelW, pixelH } = placeStageEntity(entity, surface, presented).geometry;
    return { left: pixelX, top: pixelY, right: pixelX + pixelW, bottom: pixelY + pixelH };
  });
}
type Drawn = ReturnType<typeof drawnOn>[number];
/**
 * Overlap has to exceed 1 px in both directions, so neighbours that touch or share a rounded pixel
 * count as apart.
 */
const lieOver = (a: Drawn, b: Drawn) =>
  Math.min(a.right, b.right) - Math.max(a.left, b.left) > 1 &&
  Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > 1;

const fixedPair = [180, 48];
const names = (count: number) => Array.from({ length: count }, (_, index) => `choice ${index}`);
const icon = { transform: { w: 0.05, h: 0.08 }, visual: { text: '' } };
const wide = { transform: { w: 0.2, h: 0.1 } };

// Plain scaling would fail some of these. Choices that are 0.06 of the height apart, for example,
// have 21.6 px each on a screen of 640 × 360, where the test wants at least 40.
test.each<[string, StageEntity[]]>([
  ['at every edge', [sticker('l', -0.45, 0), sticker('r', 0.45, 0), sticker('t', 0, -0.45), sticker('b', 0, 0.45)]],
  ['at the left and right, and wide', [sticker('l', -0.4, 0, wide), sticker('r', 0.4, 0, wide)]],
  [
    'in one row that is wider than a fold-out phone',
    [-0.36, -0.12, 0.12, 0.36].map((x, i) => sticker(`${i}`, x, 0.3, wide)),
  ],
  ['moved by hand, one below the other', names(3).map((id, index) => sticker(id, -0.3, 0.2 + index * 0.06))],
  ['eight in the theme’s rows', names(8).map(arranged)],
  ['in the theme’s rows, and one moved among them', [...names(3).map(arranged), sticker('moved', 0.12, 0.4)]],
  [
    'beside eight in the theme’s rows',
    [...names(8).map(arranged), sticker('l', -0.45, 0), sticker('r', 0.45, 0), sticker('moved', 0.2, 0.3)],
  ],
  [
    'of a fixed size, near a corner',
    [sticker('start', -0.42, 0.46, { transform: { lockAspectRatio: false, fixedSize: { width: 240, height: 48 } } })],
  ],
])('choices %s are whole, apart and large enough on every screen', (_, entities) => {
  for (const [width, height] of SCREENS) {
    const drawn = drawnOn(width, height, entities);
    // A rectangle is flawed if it leaves the screen, is lower than 40 px or lies over a later one.
    // Looking at later ones is enough to judge each pair once.
    const flawed = drawn.filter(
      (one, index) =>
        Math.min(one.left, one.top, width - one.right, height - one.bottom) < 0 ||
        one.bottom - one.top < 40 ||
        drawn.slice(index + 1).some((other) => lieOver(one, other)),
    );
    // The screen's size stands on both sides so that a failure tells on which screen it happened.
    expect({ width, height, flawed }).toEqual({ width, height, flawed: [] });
  }
});

test('a choice that is too long for the theme’s buttons makes them wider, and then higher', () => {
  const long = 'Tell the keeper everything that you saw on the pier last night, and ask him to light the lamp';
  const sizes = ([width, height]: readonly [number, number], text: string) =>
    drawnOn(width, height, [arranged('Leave'), arranged(text)]).map(({ left, top, right, bottom }) => [
      right - left,
      bottom - top,
    ]);
  for (const fitting of ['Stay', 'Stay at\nthe lake'])
    expect(sizes([1920, 1080], fitting)).toEqual([fixedPair, fixedPair]);
  // Two lines would fit, but without any space around them.
  const [[width, height] = []] = sizes([1920, 1080], 'Walk around the whole lake');
  expect([width! > fixedPair[0]!, height]).toEqual([true, fixedPair[1]]);
  for (const screen of [
    [360, 640],
    [844, 390],
    [1920, 1080],
  ] as const) {
    // The short choice gets the size of the long one, so that the buttons stay a uniform set.
    const [first, second] = sizes(screen, long);
    expect(first).toEqual(second);
    // At 14 px, the text is some 700 px long.
    expect(first![0]! * Math.floor(first![1]! / 17)).toBeGreaterThan(800);
    expect(first![0]).toBeLessThan(screen[0]);
  }
  // Two of them beside each other find no room on a phone, so they have the width of the one column that is left.
  const pair = [arranged('Leave'), arranged(long)];
  expect(drawnOn(360, 640, pair, undefined, { optionsPerRow: 2 })).toEqual(drawnOn(360, 640, pair));
});

// The three texts are about equally long, so the first rectangle can stand for the row.
test('long choices that share a row’s width are as high as their lines need on each screen', () => {
  const row = names(3).map((name) => arranged(`${name}: ask the keeper where he was`));
  const heightOn = (width: number, height: number) => {
    const [first] = drawnOn(width, height, row, undefined, { optionsPerRow: 3, optionsSizing: 'percent' });
    return first!.bottom - first!.top;
  };
  // On a phone, each has 90 px for some 300 px of text.
  expect(heightOn(390, 844)).toBeGreaterThan(4 * 17);
  expect(heightOn(1920, 1080)).toBe(48);
});

test('choices stay on a phone’s screen when their padding is as wide as the theme’s buttons', () => {
  const row = names(4).map((name) => ({ ...arranged(name), styleInherit: true }));
  // Padding of 50 px on both sides uses up the whole 100 px of a button, which leaves no width for
  // text to wrap in. Four such buttons are also wider than the 360 px of the screen.
  const layout = { optionsPerRow: 4, optionWidth: 100, optionPadding: 50 };
  for (const { top, bottom } of drawnOn(360, 640, row, undefined, layout)) {
    expect(top).toBeGreaterThanOrEqual(0);
    expect(bottom).toBeLessThanOrEqual(640);
  }
});

const fixedSize = { lockAspectRatio: false, fixedSize: { width: 180, height: 48 } };

// The second case lists the right choice before the left one, so the order has to come from the
// positions and not from the list.
test.each([
  [{ w: 0.16, h: 0.06 }, [-0.12, 0.12]],
  [fixedSize, [0.12, -0.12]],
  [fixedSize, [-0.3, -0.1, 0.1, 0.3]],
])('choices of %o in one row stay in a row or become a column', (transform, places) => {
  const row = places.map((x) => sticker(`${x}`, x, 0.2, { transform }));
  for (const [width, height] of SCREENS) {
    const drawn = drawnOn(width, height, row);
    // A row has one distinct top and a column one distinct left; a broken row would have several
    // of both.
    const [lefts, tops] = [new Set(drawn.map(({ left }) => left)), new Set(drawn.map(({ top }) => top))];
    expect({ width, height, isStraight: lefts.size === 1 || tops.size === 1 }).toMatchObject({ isStraight: true });
    // The leftmost and rightmost choices of the design are looked up by place. Comparing left +
    // top works for both outcomes: in a row the tops cancel out, in a column the lefts do.
    const [first, last] = [drawn[places.indexOf(Math.min(...places))]!, drawn[places.indexOf(Math.max(...places))]!];
    expect(first.left + first.top).toBeLessThan(last.left + last.top);
  }
});

test('choices in two rows are read in the same order on every screen', () => {
  const size = { transform: { w: 0.16, h: 0.06 } };
  // The list is built in reading order, upper row first, so sorting the result by top and then
  // left must give back the same list.
  const rows = [-0.1, 0.1].flatMap((y) => [-0.12, 0.12].map((x) => sticker(`${x} ${y}`, x, y, size)));
  for (const [width, height] of SCREENS) {
    const drawn = drawnOn(width, height, rows);
    expect(drawn.toSorted((a, b) => a.top - b.top || a.left - b.left)).toEqual(drawn);
  }
});

test('what a notch or the player’s buttons hide is no room', () => {
  const insets = { top: 0, right: 59, bottom: 21, left: 59 };
  // Centred at -0.48, the sticker would reach beyond the screen's left edge; it has to stop
  // exactly at the inset of 59 px.
  expect(drawnOn(844, 390, [sticker('left', -0.48, 0)], insets)[0]!.left).toBe(59);
  const controls = { beside: 150, below: 40, leavesMiddle: true };
  // The area of the buttons follows from `controls`: 150 px beside gives 844 - 150 = 694 as its
  // left, and 40 px below gives its bottom.
  const corner = { left: 694, top: 0, right: 844, bottom: 40 };
  const choices = [sticker('right', 0.45, -0.45), sticker('left', -0.45, -0.45), ...names(2).map(arranged)];
  // This anchor starts the theme's rows at the top and aligns them right, straight towards the
  // buttons.
  const optionsAnchor = { originLine: 0, expandDirection: 'downward', offset: 0, align: 'right' } as const;
  const drawn = drawnOn(844, 390, choices, { ...insets, controls }, { optionsAnchor });
  expect(drawn.filter((one) => lieOver(one, corner))).toEqual([]);
  // The lower row comes first in the list. The upper one ends right below the buttons at 40, and
  // the lower one has to keep clear of it at 78.
  const icons = [-0.34, -0.45].flatMap((y) => [0.3, 0.37, 0.44].map((x) => sticker(`${x} ${y}`, x, y, icon)));
  const tops = drawnOn(844, 390, icons, { ...insets, controls }).map(({ top }) => top);
  expect(tops).toEqual([78, 78, 78, 40, 40, 40]);
});

test.each<[string, StageEntity[]]>([
  ['an area of the film', [{ ...sticker('window', 0.45, -0.45), type: 'polygon' }]],
  ['a bar of which they cover the end', [sticker('bar', 0, -0.47, { transform: { w: 1, h: 0.06 } })]],
  [
    'one whose row is elsewhere on this screen',
    [{ ...sticker('left', -0.4, -0.45), anchorMode: 'device' }, sticker('right', 0.4, -0.45)],
  ],
])('the player’s buttons don’t move %s', (_, entities) => {
  const insets = { top: 0, right: 0, bottom: 0, left: 0 };
  const controls = { beside: 56, below: 40, leavesMiddle: true };
  // The same stage is drawn with and without the buttons, and both results must be equal.
  expect(drawnOn(390, 844, entities, { ...insets, controls })).toEqual(drawnOn(390, 844, entities, insets));
});

test('four choices on a low screen leave the question readable, unless it reaches into the lower half', () => {
  const insets = { top: 0, right: 0, bottom: 0, left: 0 };
  const choices = names(4).map(arranged);
  // Centred at half its own height, the question reaches from 0 down to `height`. On a screen of
  // 260 px, 60 stays in the upper half, while 140 passes the middle at 130 and is then ignored.
  const drawnUnder = (height: number) =>
    drawnOn(800, 260, choices, { ...insets, question: { x: 400, y: height / 2, width: 600, height } });
  for (const { top, bottom } of drawnUnder(60)) {
    expect(top).toBeGreaterThan(60);
    expect(bottom).toBeLessThanOrEqual(260);
  }
  expect(drawnUnder(140)).toEqual(drawnOn(800, 260, choices, insets));
});

test('a choice of an upright work grows only as high as a finger needs when a phone lies across', () => {
  // The width stays at its share: 180 / 390 of 844 px is about 390. The same share of the height
  // would give 48 / 844 of 390, about 22 px, and growing in proportion to the width about 104 px;
  // 48 is expected.
  const choice = sticker('home', 0, 0, { transform: { w: 180 / 390, h: 48 / 844 } });
  const surface = resolveStageSurface({ baseWidth: 390, baseHeight: 844 }, 844, 390);
  const [presented] = presentOnSurface([{ ...choice, anchorMode: 'device' }], surface, theme, []);
  expect(placeStageEntity(presented!, surface, []).geometry).toMatchObject({ pixelW: 390, pixelH: 48 });
});

test('stickers that are in sight, large enough or part of a picture stay as they were laid out', () => {
  // These keys are 0.04 wide and 0.04 apart, so they touch and form one picture that moving or
  // enlarging a single key would tear.
  const key = (id: string, x: number) => sticker(id, x, 0, { transform: { w: 0.04, h: 0.06 }, visual: { text: '' } });
  // The first entity reaches beyond the left edge (-0.45 - 0.15 = -0.6) but has no trigger
  // binding, so it isn't pulled back into view.
  const entities = [
    StageEntitySchema.parse({ id: 'picture', anchorMode: 'reference', transform: { x: -0.45, w: 0.3 } }),
    sticker('cover', 0, 0, { transform: { w: 1, h: 1 } }),
    sticker('door', 0.1, 0.3, { transform: { w: 0.3, h: 0.2 } }),
    key('c', 0),
    key('d', 0.04),
    key('e', 0.08),
  ];
  for (const [width, height] of [
    [1024, 768],
    [844, 390],
  ] as const) {
    const surface = resolveStageSurface({ baseWidth: 1920, baseHeight: 1080 }, width, height, FILM);
    expect(presentOnSurface(entities, surface, theme, [])).toEqual(entities);
  }
});
