/*
 * Builds graphs from short stories and checks the resulting nodes and edges, then the edits that
 * delete or replace connections. Both sides have to agree on which exit a stored connection means,
 * although the stored name may be outdated or written in another form, so the stories mix such
 * names on purpose.
 */
import { expect, test, vi } from 'vitest';
import { createConnectivityEdgeId } from '#core';
import { CONNECTIVITY_UNREACHABLE_COLOR } from '#studio/connectivity/analyze.ts';
import { removeVisibleCanvasConnection, replaceVisibleCanvasConnection } from '#studio/state/edits/connections.ts';
import { buildGraph, type DeleteConnection } from './model.ts';
import { choice, connect, lines, scene, story } from '#studio/state/edits/testStory.ts';

test('each connection is drawn from the exit that it means, and deleted as it is stored', () => {
  // Unknown or absent exits of scene a fall back to its first one, at-4, whereas the choice's
  // unknown option isn't drawn, nor are lines to a node outside the chapter. 'stage-help' means
  // the same exit as 'option-help', so its edge gets the suffix #2 to keep the ids unique.
  const connections = [
    'a at-10 b',
    'a at-10 b',
    'a gone b',
    'a - b',
    'c no-help a',
    'c option-help b',
    'c stage-help b',
    'c timeout b',
    'c option-gone b',
    'a at-10 elsewhere',
  ];
  const interactions = [choice('c', ['help', 'no-help'])];
  const work = story({ scenes: [scene('a', [4, 10]), scene('b')], interactions, connections });
  work.main.globalConnections = connect(['b at-10 c', 'b at-10 elsewhere']);
  const onDelete = vi.fn<DeleteConnection>();
  // The last argument returns as the 3 in the edge ids, and 'b' becomes the selected node.
  const { nodes, edges } = buildGraph(work, 'b', onDelete, undefined, 3);
  expect(edges.map(({ id }) => id)).toEqual([
    'e:3:a:at-10>b',
    'e:3:a:at-10>b#2',
    'e:3:a:at-4>b',
    'e:3:a:at-4>b#2',
    'e:3:c:option-no-help>a',
    'e:3:c:option-help>b',
    'e:3:c:option-help>b#2',
    'e:3:c:timeout>b',
    'e:3:b:at-10>c',
  ]);
  expect(nodes.map(({ id, selected, data }) => [id, selected, data.kind])).toEqual([
    ['a', false, 'scene'],
    ['b', true, 'scene'],
    ['c', false, 'interaction'],
  ]);
  expect(nodes[2]?.data).toMatchObject({ hasTimeoutConnection: true, optionCount: 2 });

  // This edge is drawn from at-4 but stored as 'gone'. Deletion must pass on the stored name, or
  // it would not find the connection.
  edges[2]?.data?.onDelete?.();
  expect(onDelete).toHaveBeenCalledWith('a', 'b', 'gone');
  const removed = removeVisibleCanvasConnection(work.chapters[0]!, work.main.globalConnections, 'a', 'b', 'at-10');
  expect(lines(removed.connections)).toEqual(connections.slice(2));
});

// 'c help a' is replaced because a bare 'help' means option-help, while option-no-help stays
// although it also ends in 'help'.
test('an exit leads to one node, whatever the ids of the others end in', () => {
  const work = story({
    scenes: [scene('a', [4, 10])],
    interactions: [choice('c', ['help', 'no-help'])],
    connections: ['c option-no-help a', 'c help a', 'a at-4 c', 'a at-10 c'],
  });
  const reconnect = (line: string) => lines(replaceVisibleCanvasConnection(work.chapters[0]!, connect([line])[0]!));
  expect(reconnect('c option-help b')).toEqual(['c option-no-help a', 'a at-4 c', 'a at-10 c', 'c option-help b']);
  expect(reconnect('a at-4 b')).toEqual(['c option-no-help a', 'c help a', 'a at-10 c', 'a at-4 b']);
});

test('nodes stay where the author put them, and only the others are laid out', () => {
  const canvasPosition = { x: -500, y: 7 };
  const scenes = [scene('a', [10], { canvasPosition }), scene('b'), scene('c')];
  const work = story({ scenes, connections: ['a at-10 b', 'b at-10 c'] });
  const [a, b, c] = buildGraph(work, null).nodes.map(({ position }) => position);
  expect(a).toEqual(canvasPosition);
  // Compares only the two nodes without a position, since the layout need not take account of
  // where a was put.
  expect(c!.x).toBeGreaterThan(b!.x);
});

test('lines back are dotted, even where no player comes, and other lines that none comes along are dashed', () => {
  const work = story({
    scenes: [scene('a', [10], { isEntry: true }), scene('b'), scene('c')],
    connections: ['a at-10 b', 'b at-10 a', 'b at-10 c'],
  });
  // Both lines out of b count as unreachable, yet the one back to a is dotted: direction takes
  // precedence over reachability. The 0 in the key matches the ids that `buildGraph` makes when
  // its last argument is left out.
  const colors = new Map(
    ['a', 'c'].map((target) => [createConnectivityEdgeId(0, 'b', target, 'at-10'), CONNECTIVITY_UNREACHABLE_COLOR]),
  );
  const { edges } = buildGraph(work, null, undefined, colors);
  expect(edges.map(({ style }) => style?.strokeDasharray)).toEqual([undefined, '2 6', '5 4']);
});
