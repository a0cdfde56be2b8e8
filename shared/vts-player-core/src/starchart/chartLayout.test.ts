import { expect, test } from 'vitest';
import { PloqButtonConfigSchema } from '#schema';
import { arrangeStarChart, type ChartEdge, type ChartNode } from './chartLayout.ts';
import type { StarChartPoint } from './layoutCalculator.ts';
import { touch } from './takenPlaces.ts';

type Way = 'horizontal' | 'vertical';

/** Scenes in capitals, choices in small letters; links written as "A-b b-C". */
function draw(
  nodes: string,
  links: string,
  presentation: Record<string, unknown> = {},
  { orientation, labels = {}, heldId }: { orientation?: Way; labels?: Record<string, string>; heldId?: string } = {},
) {
  const starMap = PloqButtonConfigSchema.parse({ presentation });
  const story = nodes.split('').map((id): ChartNode => ({ id, label: id, type: id < 'a' ? 'scene' : 'interaction' }));
  const edges = links.split(' ').map((id): ChartEdge => ({ id, source: id[0]!, target: id[2]!, label: labels[id] }));
  const options = { ...starMap, orientation: orientation ?? 'horizontal' } as const;
  const layout = arrangeStarChart(story, edges, nodes[0], options)({ ...starMap.presentation, heldId });
  const at = Object.fromEntries(layout.nodes.map((node) => [node.id, node]));
  const line = (id: string) => layout.edges.find(({ edge }) => edge.id === id)!;
  return { ...layout, at, line };
}

test.each([
  ['scroll', 'A-b b-C b-D b-E C-F D-F F-G'],
  ['scroll', 'A-b b-C b-D C-A D-b E-F F-G'],
  ['classic', 'A-b b-C b-D b-E C-F D-F F-G'],
])('in a %s no two nodes touch, all lie on the grid, and the story runs onwards: %s', (chartStyle, links) => {
  const { nodes, edges } = draw('AbCDEFG', links, { chartStyle });
  for (const node of nodes) {
    expect([node.x % 20, node.y % 20]).toEqual([0, 0]);
    const touching = nodes.filter(
      (other) =>
        Math.abs(other.x - node.x) < (other.width + node.width) / 2 &&
        Math.abs(other.y - node.y) < (other.height + node.height) / 2,
    );
    expect(touching).toEqual([node]);
  }
  const backwards = edges.filter(({ points, isReturn }) => !isReturn && points.at(-1)!.x <= points[0]!.x);
  expect(backwards).toEqual([]);
});

test('the main line runs straight on, and a line that skips a node goes round it', () => {
  const { at, line } = draw('AbCDE', 'A-b b-C C-D b-D b-E');
  expect([at.b!.y, at.C!.y, at.D!.y]).toEqual([at.A!.y, at.A!.y, at.A!.y]);
  expect(at.E!.y).toBeGreaterThan(at.A!.y);
  expect(line('C-D').points).toHaveLength(2);
  expect(Math.min(...line('b-D').points.map(({ y }) => y))).toBeLessThan(at.C!.y - at.C!.height / 2);
});

test('what a line says between two rows is not hidden by a scene', () => {
  const labels = { 'b-C': 'Take the forest path', 'f-H': 'Run into the storm' };
  const { at, line } = draw('AbCdEfGH', 'A-b b-C C-d d-H b-E E-f f-G f-H', {}, { labels });
  expect(line('f-H').labelAt!.y).toBeLessThan(at.C!.y - at.C!.height / 2);
});

test.each(['horizontal', 'vertical'] as const)(
  '%s, choices that lead to one scene are all to be read',
  (orientation) => {
    const labels = { 'b-C': '收下旧钥匙', 'b-C2': '婉言谢绝', 'b-C3': '沉默' };
    const { at, edges } = draw('AbC', 'A-b b-C b-C2 b-C3', {}, { orientation, labels });
    const places = edges.flatMap(({ labelAt }) => labelAt ?? []);
    expect(places.map(({ y }) => y - places[0]!.y)).toEqual([0, 20, 40]);
    const isVertical = orientation === 'vertical';
    const [from, to] = isVertical ? [at.b!.y + 9, at.C!.y - 55] : [at.A!.y - 55, at.A!.y + 55];
    expect(places.every(({ y }) => y - 10 > from && y + 10 < to)).toBe(true);
  },
);

test('a card that was moved by hand covers no other: the story goes on behind it, once it has been put down', () => {
  const story = ['AbCdE', 'A-b b-C C-d d-E'] as const;
  const { C, E } = draw(...story, {}, { orientation: 'vertical' }).at;
  const custom = { customLayoutEnabled: true, nodePositions: { A: { x: C!.x, y: C!.y + 20 } } };
  const { at } = draw(...story, custom, { orientation: 'vertical' });
  expect(at.A).toMatchObject(custom.nodePositions.A);
  expect(at.C!.y - at.A!.y).toBeGreaterThan(110);
  expect(at.E!.y - at.C!.y).toBe(E!.y - C!.y);
  expect(draw(...story, custom, { orientation: 'vertical', heldId: 'A' }).at.C).toEqual(C);
});

test('upright, the story runs downwards; what was placed by hand stays there', () => {
  const custom = { customLayoutEnabled: true, nodePositions: { C: { x: -300, y: 900 } } };
  const { at, bounds } = draw('AbC', 'A-b b-C', custom, { orientation: 'vertical' });
  expect(at.b!.x).toBe(at.A!.x);
  expect(at.b!.y).toBeGreaterThan(at.A!.y);
  expect(at.C).toMatchObject({ x: -300, y: 900 });
  expect(bounds.x).toBeLessThan(-300);
});

test.each(['horizontal', 'vertical'] as const)(
  'a scene and its choice that are added to a %s chart arranged by hand stand beside their neighbours',
  (orientation) => {
    const chain = (ids: string) => [...ids.slice(1)].map((id, index) => `${ids[index]}-${id}`).join(' ');
    const moved = (ids: string, perRow: number) => {
      const { at } = draw(ids, chain(ids), {}, { orientation });
      const places = [...ids].map((id, index) => {
        const { x, y } = at[[...ids][index % perRow]!]!;
        const down = 180 * Math.floor(index / perRow) + 20;
        return [id, orientation === 'horizontal' ? { x, y: y + down } : { x: x + down, y }];
      });
      return { customLayoutEnabled: true, nodePositions: Object.fromEntries(places) as Record<string, StarChartPoint> };
    };
    for (const perRow of [8, 20]) {
      const custom = moved('ABCDEFGHIJKLMNOPQRST', perRow);
      const { at, nodes } = draw('ABCxYDEFGHIJKLMNOPQRST', chain('ABCxYDEFGHIJKLMNOPQRST'), custom, { orientation });
      for (const id of 'xY') expect(Math.hypot(at[id]!.x - at.C!.x, at[id]!.y - at.C!.y)).toBeLessThan(700);
      for (const node of nodes) expect(nodes.filter((other) => touch(node, other))).toEqual([node]);
    }
  },
);
