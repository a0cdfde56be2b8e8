/*
 * Checks the presets on a minimal work, first each one alone and then two in a row. The first test
 * follows the connections from exit to target and compares the stage buttons with the options. The
 * second builds on the result of a search preset and gives one of its clues to an interrogation,
 * which covers position, numbering, conditions and the mounted layer together.
 */
import { expect, test } from 'vitest';
import { getUnifiedInteractionOptions, OFFICIAL_DETECTIVE_ID, optionHandleId, presentStageEntities } from '#core';
import { createMinimalPloqSnapshot, PloqChapterSchema, type PloqSnapshot } from '#schema';
import { listInteractionLayers } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import {
  insertInterrogationPreset,
  insertInvestigationPreset,
  insertMultiCharacterPreset,
  insertVotingDebriefPreset,
} from './presets.ts';

function emptyWork(): PloqSnapshot {
  const work = createMinimalPloqSnapshot();
  return { ...work, chapters: [{ ...work.chapters[0]!, scenes: [], interactions: [], connections: [] }] };
}

// The numbers are the expected scenes, connections and entry scenes. The vote expects 0 entries
// because its first node is an interaction.
test.each([
  ['characters', insertMultiCharacterPreset, 5, 7, 1],
  ['search', insertInvestigationPreset, 5, 7, 1],
  ['interrogation', insertInterrogationPreset, 3, 3, 1],
  ['vote', insertVotingDebriefPreset, 2, 3, 0],
])('the %s preset is a piece of story whose every connection holds', (_, insert, sceneCount, ways, entries) => {
  // The work has a single chapter, so index 1 stands for a missing one.
  expect(insert(emptyWork(), 1)).toBeNull();
  const { nextSnapshot, firstNewNodeId } = insert(emptyWork(), 0)!;
  const { scenes, interactions, connections } = PloqChapterSchema.parse(nextSnapshot.chapters[0]);
  const nodes = [...scenes, ...interactions];
  const options = getUnifiedInteractionOptions(interactions[0]);
  const exits = [
    ...scenes.map(({ id, handles }) => `${id}/${handles[0]?.id}`),
    ...options.map(({ id }) => `${interactions[0]?.id}/${optionHandleId(id)}`),
  ];
  expect([scenes.length, connections.length, scenes.filter(({ isEntry }) => isEntry).length]).toEqual([
    sceneCount,
    ways,
    entries,
  ]);
  for (const { source, sourceHandle, target } of connections) {
    expect(exits).toContain(`${source}/${sourceHandle}`);
    expect(nodes.map(({ id }) => id)).toContain(target);
  }
  expect(nodes.find(({ id }) => id === firstNewNodeId)).toMatchObject({
    number: '1.1',
    canvasPosition: { x: 200, y: 220 },
  });

  const devBox = { left: 0, top: 0, width: 390, height: 844 };
  // Sorted by height, the buttons must read in the order of the options.
  const fromTop = presentStageEntities(interactions[0]!.stage!.entities, { devBox }).toSorted(
    (a, b) => a.transform.y - b.transform.y,
  );
  expect(fromTop.map(({ name }) => name)).toEqual(options.map(({ text }) => text));
});

test('a second preset goes on to the right of the first, and can ask for one of its clues', () => {
  const searched = insertInvestigationPreset(emptyWork(), 0)!.nextSnapshot;
  const clues = searched.variables.props;
  const found = searched.chapters[0]!.interactions[0]!.stage!.outputs.map(({ variableEffects }) => variableEffects);
  expect(found).toMatchObject(clues.map(({ id }) => [{ variableName: id, value: true }]));

  const asked = insertInterrogationPreset(searched, 0, clues[1])!.nextSnapshot;
  const { scenes, interactions } = asked.chapters[0]!;
  // The search preset took 1.1 to 1.6 and reached x 1320, so this one starts at 1.7 and 1320 + 380
  // = 1700. The confrontation holds 1.8 and is missing here because it is no scene.
  expect(scenes.slice(5)).toMatchObject([
    { number: '1.7', isEntry: false, canvasPosition: { x: 1700 } },
    { number: '1.9' },
    { number: '2.0' },
  ]);
  const { id, label, ext, stage } = interactions[1]!;
  expect(label).toBe('对质质询：出示「死者停摆的金怀表」');
  expect(ext[OFFICIAL_DETECTIVE_ID]).toMatchObject({
    correctPropId: clues[1]!.id,
    correctOptionId: stage!.outputs[0]!.id,
  });
  expect(listInteractionLayers(asked, id)).toMatchObject([{ extensionId: OFFICIAL_DETECTIVE_ID, status: 'mounted' }]);
  expect(stage!.outputs.map(({ requiredConditions }) => requiredConditions)).toEqual([
    [{ variableName: stage!.localVariables[0]!.name, operator: '==', value: clues[1]!.id }],
    [],
  ]);
  // Compares identity, not content: adding the tray must leave the earlier interaction the same
  // object.
  expect(interactions[0]).toBe(searched.chapters[0]!.interactions[0]);
});
