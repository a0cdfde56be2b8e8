import { expect, test } from 'vitest';
import { choice, lines, scene, story } from './testStory.ts';
import { newCommercialPoint } from '../commercial/rules.ts';
import { extractClipboard, pasteClonedPayloadIntoSnapshot } from './clipboard.ts';

test('copies are connected like the nodes that they come from, and touch nothing of these', () => {
  const options = choice('c', ['help', 'no-help'], { canvasPosition: { x: 10, y: 20 } });
  const work = story(
    {
      scenes: [scene('a', [10], { isEntry: true }), scene('left out')],
      interactions: [{ ...options, pluginStages: { voice: options.stage } }],
      connections: ['a at-10 c', 'c option-no-help a', 'c timeout a'],
    },
    { scenes: [scene('d', [10], { number: '2.3' })] },
  );
  const [from, to] = work.chapters;
  from!.interactions[0]!.stage!.entities[0]!.receivers = [
    { actionType: 'trigger_output', targetOutputId: 'no-help', actions: [{ targetOutputId: 'help' }] },
  ] as never;
  const target = { kind: 'selectExit', chapterUnitId: from!.unitId, interactionId: 'c', exitId: 'no-help' } as const;
  const sold = { ...newCommercialPoint(target, '求助'), policy: { mode: 'free' } as const };
  work.main.commercial = { points: [sold] };
  const before = structuredClone(work);

  const positions = new Map([['a', { x: 1, y: 2 }]]);
  const payload = extractClipboard(from!, ['a', 'c'], positions, work.main.commercial.points)!;
  const { nextSnapshot, newNodeIds } = pasteClonedPayloadIntoSnapshot(work, 1, payload, { x: 48, y: 48 }, ' 副本')!;
  expect(work).toEqual(before);
  expect(nextSnapshot.chapters[0]).toBe(from);

  const { scenes, interactions, connections } = nextSnapshot.chapters[1]!;
  const [copiedScene, copiedChoice] = [scenes[1]!, interactions[0]!];
  const position = { x: 49, y: 50 };
  expect(copiedScene).toMatchObject({ number: '2.4', label: 'a 副本', isEntry: false, canvasPosition: position });
  expect(copiedChoice).toMatchObject({ unitId: to!.unitId, number: '1.1' });
  // Made a moment ago, it is not on the canvas yet.
  expect(copiedChoice.canvasPosition).toEqual({ x: 58, y: 68 });
  expect([copiedScene.id, copiedChoice.id]).toEqual(newNodeIds);

  const [help, noHelp] = copiedChoice.stage!.outputs.map(({ id }) => id);
  expect(new Set([help, noHelp, 'help', 'no-help']).size).toBe(4);
  expect(lines(connections)).toEqual([
    `${copiedScene.id} ${copiedScene.handles[0]?.id} ${copiedChoice.id}`,
    `${copiedChoice.id} option-${noHelp} ${copiedScene.id}`,
    `${copiedChoice.id} timeout ${copiedScene.id}`,
  ]);
  const button = { id: 'button-help', triggerBinding: { outputId: help } };
  expect(copiedChoice.stage?.entities[0]).toMatchObject({
    ...button,
    receivers: [{ targetOutputId: noHelp, actions: [{ targetOutputId: help }] }],
  });
  expect(copiedChoice.pluginStages.voice?.entities[0]).toMatchObject(button);

  const [kept, renewed] = nextSnapshot.main.commercial!.points;
  expect(kept).toBe(sold);
  const newTarget = { chapterUnitId: to!.unitId, interactionId: copiedChoice.id, exitId: noHelp };
  expect(renewed).toMatchObject({ label: '求助', policy: { mode: 'free' }, target: newTarget });
  expect(new Set([sold, renewed!].flatMap(({ pointId, entitlementKey }) => [pointId, entitlementKey])).size).toBe(4);
});

test('nothing selected copies nothing', () => {
  const work = story({ scenes: [scene('a')] });
  expect(extractClipboard(work.chapters[0]!, ['b'], new Map())).toBeNull();
  const payload = extractClipboard(work.chapters[0]!, ['a'], new Map())!;
  expect(pasteClonedPayloadIntoSnapshot(work, 1, payload, { x: 0, y: 0 })).toBeNull();
});
