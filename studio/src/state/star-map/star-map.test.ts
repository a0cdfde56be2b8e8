/*
 * Checks how a stored star chart config is matched to a preset, and how edits to the chart's
 * layout change its positions. Each edit takes an object holding `variables` and returns the new
 * variables, which the tests wrap again for the next call. The tests start from one shared minimal
 * work, so they rely on edits leaving their input untouched. Several checks use `toBe`, because an
 * edit that changes nothing must return the same object.
 */
import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { scene, story } from '../edits/testStory.ts';
import {
  addStarChartRegion,
  changeStarChartOrientation,
  moveStarChartNode,
  placedNodes,
  patchStarChartPresentation,
  resetStarChartLayout,
  resizeStarChartRegion,
  snapStarChartToGrid,
} from './edits.ts';
import { buildStarMapConfigModel, matchPreset, STARMAP_PRESETS } from './model.ts';

const work = createMinimalPloqSnapshot();

test('a look matches a preset by the fields of the preset alone, letter for letter', () => {
  const match = (stored?: Parameters<typeof buildStarMapConfigModel>[0]) =>
    matchPreset(buildStarMapConfigModel(stored));
  expect([match(), match({ nodeWidth: 240, bgType: 'image' })]).toEqual(['classic', 'classic']);
  expect([match(work.variables.starMap), match({ nodeShadowColor: 'rgba(0, 0, 0, 0.4)' })]).toEqual([
    undefined,
    undefined,
  ]);
  for (const { id, patch } of STARMAP_PRESETS) expect(match({ ...work.variables.starMap, ...patch })).toBe(id);
  // Zero and the empty string are real settings: defaults may fill in only what is absent. A
  // stored `visible: false`, by contrast, comes out as true.
  const kept = { nodeWidth: 0, chapterBtnIconName: '' };
  expect(buildStarMapConfigModel({ ...kept, visible: false })).toMatchObject({ ...kept, visible: true });
});

test('what was placed by hand turns with the chart, and comes back with it', () => {
  const placed = patchStarChartPresentation(
    { variables: addStarChartRegion(work) },
    {
      nodePositions: { a: { x: 100, y: 60, pinned: true } },
      edgeAnnotations: { e: { customLabel: '走', waypoints: [{ x: 40, y: 80 }] } },
      lanes: [{ id: 'l', title: '', color: '', borderColor: '', start: 100, size: 50 }],
    },
  );
  // Turning swaps the axes with an offset of 20: x becomes y - 20 and y becomes x + 20. So the
  // node at (100, 60) lands on (40, 120) and the waypoint at (40, 80) on (60, 60). A lane's start
  // moves from 100 to 80 and its size stays.
  const turned = changeStarChartOrientation({ variables: placed }, 'vertical');
  expect(turned.starMap).toMatchObject({
    orientation: 'vertical',
    presentation: {
      nodePositions: { a: { x: 40, y: 120, pinned: true } },
      edgeAnnotations: { e: { customLabel: '走', waypoints: [{ x: 60, y: 60 }] } },
      regions: [{ title: '第 1 幕', rect: { x: 20, y: 50, width: 360, height: 520 } }],
      lanes: [{ start: 80, size: 50 }],
    },
  });
  expect(changeStarChartOrientation({ variables: turned }, 'vertical')).toBe(turned);
  // Turning back must restore every number exactly, or repeated turns would make the layout drift.
  expect(changeStarChartOrientation({ variables: turned }, 'horizontal')).toEqual(placed);
});

test('positions snap with halves upwards, and what is not a number is never stored', () => {
  const variables = moveStarChartNode({ variables: addStarChartRegion(work) }, 'a', { x: -10, y: -30, pinned: false });
  const chapters = story({ scenes: [scene('a')] }, { scenes: [scene('b')] }).chapters;
  // Node b belongs to the second chapter, so snapping or resetting chapter 0 must leave it at (5,
  // 5).
  const placed = { ...work, chapters, variables: moveStarChartNode({ variables }, 'b', { x: 5, y: 5, pinned: false }) };
  // On a grid of 20, -10 lies halfway between -20 and 0 and goes up to 0, and -30 goes up to -20.
  // Snapping also pins the node.
  expect(snapStarChartToGrid(placed, 0).starMap.presentation).toMatchObject({
    customLayoutEnabled: true,
    nodePositions: { a: { x: 0, y: -20, pinned: true }, b: { x: 5, y: 5 } },
  });
  expect(Object.keys(resetStarChartLayout(placed, 0).starMap.presentation.nodePositions)).toEqual(['b']);
  // What is left of a deleted node goes too: the button is there while there is anything to reset.
  expect(placedNodes({ ...placed, chapters: chapters.slice(1) }, 0)).toHaveProperty('a');
  const { id, rect } = variables.starMap.presentation.regions[0]!;
  expect(moveStarChartNode({ variables }, 'a', { x: Number.NaN, y: 0, pinned: true })).toBe(variables);
  expect(resizeStarChartRegion({ variables }, id, { ...rect, width: Infinity })).toBe(variables);
});
