/*
 * Builds small works, extracts selected nodes from one chapter and pastes the payload into a
 * chapter of the same or another work. The snapshot that comes back is compared with the work that
 * went in. New ids aren't predictable here, so the tests read them from the pasted nodes and
 * expect references to an exit to use the same ones. Further cases cover scene ends, extension
 * layers, the entry scene and input that yields null.
 */
import { expect, test } from 'vitest';
import { isEndHandle, OFFICIAL_VOICE_ID } from '#core';
import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { choice, lines, scene, story } from './testStory.ts';
import { newCommercialPoint } from '../commercial/rules.ts';
import { remapDetachedReferences } from '../export/assetReferences.ts';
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
  // An exit is referred to at two depths, by the receiver itself and by an action inside it, and
  // both have to be renamed.
  from!.interactions[0]!.stage!.entities[0]!.receivers = [
    { actionType: 'trigger_output', targetOutputId: 'no-help', actions: [{ targetOutputId: 'help' }] },
  ] as never;
  const target = { kind: 'selectExit', chapterUnitId: from!.unitId, interactionId: 'c', exitId: 'no-help' } as const;
  const sold = { ...newCommercialPoint(target, '求助'), policy: { mode: 'free' } as const };
  work.main.commercial = { points: [sold] };
  const before = structuredClone(work);

  // Only `a` has a place on the canvas. With the offset of 48 it lands at 1 + 48 = 49 and 2 + 48 =
  // 50.
  const positions = new Map([['a', { x: 1, y: 2 }]]);
  const payload = extractClipboard(work, 0, ['a', 'c'], positions)!;
  const { nextSnapshot, newNodeIds } = pasteClonedPayloadIntoSnapshot(work, 1, payload, { x: 48, y: 48 }, ' 副本')!;
  expect(work).toEqual(before);
  // `toBe` asks for the same object: a chapter that isn't pasted into is reused, not rebuilt.
  expect(nextSnapshot.chapters[0]).toBe(from);

  const { scenes, interactions, connections } = nextSnapshot.chapters[1]!;
  const [copiedScene, copiedChoice] = [scenes[1]!, interactions[0]!];
  const position = { x: 49, y: 50 };
  // The chapter already has scene `d`, so the copy loses the entry role, is numbered after 2.3 and
  // comes second in the list.
  expect(copiedScene).toMatchObject({ number: '2.4', label: 'a 副本', isEntry: false, canvasPosition: position });
  expect(copiedChoice).toMatchObject({ unitId: to!.unitId, number: '1.1' });
  // Made a moment ago, it is not on the canvas yet.
  expect(copiedChoice.canvasPosition).toEqual({ x: 58, y: 68 });
  expect([copiedScene.id, copiedChoice.id]).toEqual(newNodeIds);

  const [help, noHelp] = copiedChoice.stage!.outputs.map(({ id }) => id);
  // Two new and two old ids make four values only if no new id repeats an old one or the other new
  // one.
  expect(new Set([help, noHelp, 'help', 'no-help']).size).toBe(4);
  // The option handle carries the renewed exit id, while the timeout handle contains no exit id
  // and keeps its name.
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
  // Two rules with two keys each give four values, so the copy shares neither its id nor its
  // entitlement with the original.
  expect(new Set([sold, renewed!].flatMap(({ pointId, entitlementKey }) => [pointId, entitlementKey])).size).toBe(4);
});

test('the end of a copied scene can still be told from a decision at the same time', () => {
  // Timestamp and label are equal, so only the form of the id can tell the end handle from the
  // other one.
  const handles = ['h-default-a', 'handle-1'].map((id) => ({ id, timestamp: 10, label: '' }));
  const work = story({ scenes: [scene('a', [], { handles })] });
  const payload = extractClipboard(work, 0, ['a'], new Map())!;
  const { nextSnapshot } = pasteClonedPayloadIntoSnapshot(work, 0, payload, { x: 0, y: 0 })!;
  expect(nextSnapshot.chapters[0]!.scenes[1]!.handles.map(isEndHandle)).toEqual([true, false]);
});

test('a copied interaction keeps its game and how it is answered, also after a rename and in a work that never used them', () => {
  const layer = { id: 'layer', nodeId: 'c', enabled: true };
  const optionIntents = { run: { keywords: ['run', '逃'] } };
  // `run` stands here as plain text, as a key and as an exit id; only the last two may change with
  // the exit.
  const voice = { ...layer, viewId: 'input', config: { placeholder: 'run', optionIntents, fallbackOptionId: 'run' } };
  // The column type decides what is renamed: `run` is an exit id in the `option` column and mere
  // text in the `string` column.
  const columns = ['exit', 'text'].map((key) => ({ key, label: key, type: key === 'exit' ? 'option' : 'string' }));
  const game = {
    id: 'dice',
    bindings: [{ ...layer, viewId: 'roll', config: { wins: [{ exit: 'run', text: 'run' }], table: 'table.png' } }],
    viewConfigSchemas: {
      roll: { wins: { type: 'table', label: 'wins', columns }, table: { type: 'asset', label: 'table' } },
    },
    assets: {},
    source: { files: {} },
  };
  const work = {
    ...story({ interactions: [choice('c', ['run'])] }),
    runtimeExtensions: [game] as unknown as PloqRuntimeExtension[],
    officialExtensions: [{ id: OFFICIAL_VOICE_ID, version: '1.0.0', enabled: true, bindings: [voice] }],
  };
  const copied = extractClipboard(work, 0, ['c'], new Map())!;
  const payload = remapDetachedReferences(copied, (file) => (file === 'table.png' ? 'desk.png' : null));
  const paste = (into: PloqSnapshot) => {
    const { nextSnapshot, newNodeIds } = pasteClonedPayloadIntoSnapshot(into, 0, payload, { x: 0, y: 0 })!;
    const [nodeId] = newNodeIds;
    const exit = nextSnapshot.chapters[0]!.interactions.at(-1)!.stage!.outputs[0]!.id;
    const extensions = [...(nextSnapshot.runtimeExtensions ?? []), ...(nextSnapshot.officialExtensions ?? [])];
    const copies = extensions.flatMap(({ bindings }) => bindings.filter((binding) => binding.nodeId === nodeId));
    return { nextSnapshot, exit, configs: copies.map(({ config }) => config) };
  };

  const { nextSnapshot, exit, configs } = paste(work);
  const answers = { placeholder: 'run', optionIntents: { [exit]: optionIntents.run }, fallbackOptionId: exit };
  expect(configs).toEqual([{ wins: [{ exit, text: 'run' }], table: 'desk.png' }, answers]);
  expect(nextSnapshot.officialExtensions![0]!.bindings[0]).toBe(voice);
  // Array lengths count in `toMatchObject`, so just one layer arrives in a work without these
  // extensions: the official one.
  expect(paste(story({})).configs).toMatchObject([{ placeholder: 'run' }]);
});

test('the first scenes of a chapter bring its entry along, or get one', () => {
  const work = story({ scenes: [scene('a'), scene('start', [10], { isEntry: true })] }, {});
  const entriesAfter = (...copied: string[]) => {
    const payload = extractClipboard(work, 0, copied, new Map())!;
    const { nextSnapshot } = pasteClonedPayloadIntoSnapshot(work, 1, payload, { x: 48, y: 48 })!;
    return nextSnapshot.chapters[1]!.scenes.map(({ isEntry }) => isEntry);
  };
  // With `start` copied too, its entry role is kept; `a` alone becomes the entry, since the empty
  // chapter has no other.
  expect([entriesAfter('a', 'start'), entriesAfter('a')]).toEqual([[false, true], [true]]);
});

test('nothing selected copies nothing', () => {
  const work = story({ scenes: [scene('a')] });
  expect(extractClipboard(work, 0, ['b'], new Map())).toBeNull();
  const payload = extractClipboard(work, 0, ['a'], new Map())!;
  expect(pasteClonedPayloadIntoSnapshot(work, 1, payload, { x: 0, y: 0 })).toBeNull();
});
