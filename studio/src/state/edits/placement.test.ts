/*
 * Checks where new and unplaced nodes land, using small stories with fixed positions. The expected
 * coordinates follow from the real card sizes, column gap and margin, so a change to one of those
 * constants moves them too.
 */
import { expect, test } from 'vitest';
import { choice, scene, story } from './testStory.ts';
import {
  estimateNodeSize,
  interactionNodeSize,
  placeCreatedNode,
  placeUnplacedNodes,
  rectsOverlap,
} from './placement.ts';

const at = (x: number, y: number) => ({ canvasPosition: { x, y } });

test('a node continues its exit, next to those on the neighbouring exits', () => {
  const exits = choice('c', ['first', 'second', 'third'], { ...at(0, 0), videoAssetId: 'clip' });
  const chapter = (...connections: string[]) =>
    story({
      scenes: [scene('up', [10], at(400, 0)), scene('down', [10], at(400, 900))],
      interactions: [exits],
      connections,
    }).chapters[0]!;
  const place = (handleId: string, ...connections: string[]) =>
    placeCreatedNode(chapter(...connections), 'c', undefined, { handleId });
  // The card above starts at 0 and is 165 high; with the margin of 40 the next one starts at 205.
  expect(place('option-second', 'c option-first up', 'c option-third down')).toEqual({ x: 400, y: 205 });
  // With no card above, the place is counted up from the one below: 900 - 165 - 40 = 695.
  expect(place('option-first', 'c option-third down')).toEqual({ x: 400, y: 695 });
  expect(place('timeout')).toEqual({ x: 360, y: 272 });
});

test('a wanted point counts, but snaps to the row of its mount and never covers a node', () => {
  const [chapter] = story({ scenes: [scene('a', [10], at(0, 0))] }).chapters;
  expect(placeCreatedNode(chapter!, 'a', { x: 100, y: 120 })).toEqual({ x: 360, y: 0 });
  // At 121 the point is just outside the snapping distance of 120. It overlaps the card, so the
  // search goes one row down: 121 + 165 + 40 = 326.
  expect(placeCreatedNode(chapter!, 'a', { x: 100, y: 121 })).toEqual({ x: 100, y: 326 });
  expect(placeCreatedNode(chapter!, undefined, { x: 900.5, y: -4.5 })).toEqual({ x: 901, y: -4 });
  expect(placeCreatedNode(chapter!)).toEqual({ x: 360, y: 0 });
  expect(placeCreatedNode({ ...chapter!, scenes: [] })).toEqual({ x: 560, y: 220 });
});

test('cards that nobody has placed cover no other at the first sight', () => {
  const facts = { requiredConditions: [{ variableName: 'hp', operator: '>', value: 1 }] };
  const exits = ['1', '2', '3', '4', '5', '6'].map((id) => ({ id, name: id, ...facts }));
  const loose = { stage: { outputs: exits } };
  const nodes = { scenes: [scene('a')], interactions: [choice('c', [], loose), choice('d', [], loose)] };
  const covered = (parts: Parameters<typeof story>[0]) => {
    const chapter = story(parts).chapters[0]!;
    const places = placeUnplacedNodes(chapter);
    const rects = [...chapter.scenes, ...chapter.interactions].map((node) => ({
      ...(node.canvasPosition ?? places.get(node.id)!),
      ...estimateNodeSize(node),
    }));
    return rects.some((rect, index) => rects.slice(index + 1).some((other) => rectsOverlap(rect, other)));
  };
  expect(covered(nodes)).toBe(false);
  // One stored position switches `placeUnplacedNodes` from the plain layout to the search for free
  // places.
  expect(covered({ ...nodes, scenes: [scene('a', [10], at(40, 400))] })).toBe(false);
});

test('an interaction without a video is as tall as its card', () => {
  // The band of 122 counts only without a video, and the row of 36 only with exits, so the last
  // case has the band alone.
  expect([interactionNodeSize(2, false), interactionNodeSize(2), interactionNodeSize(0, false)]).toMatchObject([
    { height: 311 },
    { height: 324 },
    { height: 187 },
  ]);
});
