/*
 * Checks search, opening scene, drop target and title sizes as plain functions, without rendering
 * a canvas. Search and opening scene share one small story, while the other two get bare boxes and
 * numbers.
 */
import { expect, test } from 'vitest';
import type { PloqChapter } from '#schema';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { buildGraph } from '../graph/model.ts';
import { findNodes } from './finderMatches.ts';
import { findOpeningScene } from './openingScene.ts';
import { pickConnectionDropTarget } from './snapping.tsx';
import { computeTitleZoomVars } from './titleZoom.tsx';

const at = (x: number, y = 0) => ({ canvasPosition: { x, y } });
/**
 * 'loose' is listed first and lies farthest left but has no connections, so list order or position
 * alone would give the wrong opening scene.
 */
const work = story({
  scenes: [
    scene('loose', [10], { label: 'Rain', ...at(-900) }),
    scene('low', [10], { label: '港口', summary: '雨停了', ...at(0, 300) }),
    scene('first', [10], { label: '雨夜', groupName: 'Night', ...at(0) }),
  ],
  interactions: [choice('choice', ['开门', '离开'], { label: '门口', choicePrompt: '怎么办？', ...at(300) })],
  connections: ['first at-10 choice', 'choice 开门 low'],
});
const { nodes } = buildGraph(work, null);

// Results keep the order of the story's scenes: '雨' finds 'low' by its summary, then 'first' by
// its label. A blank query finds nothing rather than everything.
test.each([
  [' rAIN ', ['loose']],
  ['雨', ['low', 'first']],
  ['night', ['first']],
  ['离开', ['choice']],
  ['怎么', ['choice']],
  ['  ', []],
])('"%s" is found', (query, ids) => expect(findNodes(nodes, query).map(({ id }) => id)).toEqual(ids));

test('a chapter opens where its story begins, not at what lies beside it, placed or not', () => {
  const [chapter] = work.chapters as [PloqChapter];
  expect(findOpeningScene(chapter)).toBe('first');
  expect(findOpeningScene({ ...chapter, connections: [] })).toBe('loose');
  const [unplaced] = story({
    scenes: [scene('loose'), scene('end'), scene('begin', [10], { isEntry: true })],
    interactions: [choice('choice', ['on'])],
    connections: ['begin at-10 choice', 'choice on end'],
  }).chapters as [PloqChapter];
  expect(findOpeningScene(unplaced)).toBe('begin');
});

test('a connection lands on the upper of two nodes, never on hidden, unmeasured or excluded ones', () => {
  const box = (id: string, x: number, more = {}) => ({ id, position: { x, y: 0 }, width: 100, height: 50, ...more });
  const boxes = [
    box('under', 0),
    box('over', 50),
    box('hidden', 50, { hidden: true }),
    { id: 'new', position: { x: 50, y: 0 } },
  ];
  // y = 50 is the lower edge of the boxes and x = 150 the right edge of 'over', so a hit there
  // shows that edges count as inside.
  const pick = (x: number, exclude?: string) => pickConnectionDropTarget(boxes, { x, y: 50 }, exclude)?.id;
  expect([pick(75), pick(75, 'over'), pick(150), pick(151)]).toEqual(['over', 'under', 'over', undefined]);
});

// At zoom 2.5 the size 0.5 + 1.25 is capped at 1.25, and 1.25 / 2.5 gives scale 0.5. The gap is
// capped at 10, and 10 / 2.5 gives 4.
test.each([
  [1, 1, 7, 100],
  [2.5, 0.5, 4, 200],
  [0.5, 1.5, 7, 66.67],
])('titles at zoom %d', (zoom, scale, gapPx, widthPercent) => {
  const vars = computeTitleZoomVars(zoom);
  expect([vars.scale, vars.gapPx, vars.widthPercent].map((value) => Number(value.toFixed(2)))).toEqual([
    scale,
    gapPx,
    widthPercent,
  ]);
});
