import { expect, test } from 'vitest';
import { PloqButtonConfigSchema } from '#schema';
import { arrangeStarChart, type ChartEdge, type ChartNode } from './chartLayout.ts';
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

test.each([
  ['horizontal', 8],
  ['horizontal', 20],
  ['vertical', 8],
  ['vertical', 20],
] as const)(
  'what is added to a %s chart that was arranged by hand stands beside its neighbours',
  (orientation, perRow) => {
    const chain = (ids: string) =>
      ids
        .slice(1)
        .replace(/./g, (id, at: number) => `${ids[at]}-${id} `)
        .trim();
    const old = 'ABCDEFGHIJKLMNOPQRST';
    const { nodes: row } = draw(old, chain(old), {}, { orientation });
    const nodePositions = Object.fromEntries(
      row.map(({ id }, index) => {
        const { x, y } = row[index % perRow]!;
        const aside = 180 * Math.floor(index / perRow) + 20;
        return [id, orientation === 'horizontal' ? { x, y: y + aside } : { x: x + aside, y }];
      }),
    );
    const now = 'ABCxYDEFGHIJKLMNOPQRST';
    const { at, nodes } = draw(now, chain(now), { customLayoutEnabled: true, nodePositions }, { orientation });
    for (const { x, y } of [at.x!, at.Y!]) expect(Math.hypot(x - at.C!.x, y - at.C!.y)).toBeLessThan(500);
    for (const node of nodes) expect(nodes.filter((other) => touch(node, other))).toEqual([node]);
  },
);
