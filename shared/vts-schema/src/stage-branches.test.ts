/*
 * Checks both directions of the link between exits and entities: creating an exit with a button
 * bound to it, and finding from a parsed stage which entities fire each exit. Between them stand
 * the layer rules for new entities.
 */
import { expect, test } from 'vitest';
import { StageEntitySchema, UniversalStageDataSchema } from './ploq/stage.ts';
import {
  createStageBranch,
  createStageBranchOutputId,
  nextStageEntityZIndex,
  normalizeInteractionExits,
} from './stage-branches.ts';

test('a branch is an exit with a button that fires it', () => {
  const { output, button } = createStageBranch({ outputId: 'o1', visual: { text: 'Go' } });
  expect(output).toEqual({ id: 'o1', name: '分支', requiredConditions: [], variableEffects: [] });
  expect(button).toMatchObject({
    id: 'btn-o1',
    name: '分支',
    layoutMode: 'layout',
    styleInherit: true,
    visual: { text: 'Go' },
    transform: { fixedSize: { width: 100, height: 40 } },
    triggerBinding: { mode: 'output', outputId: 'o1' },
  });
  expect(createStageBranchOutputId()).not.toBe(createStageBranchOutputId());
});

// The result is the highest counted layer plus 1, but at least 10: 12 gives 13, while 3 gives 4
// and is raised to 10. An entity without `zIndex` counts as 10, hence 11.
test.each([
  [[], 10],
  [[{ zIndex: 10 }, { zIndex: 12 }], 13],
  [[{ zIndex: 3 }], 10],
  [[{ type: 'canvas' as const, zIndex: 50 }], 10],
  [[{}], 11],
])('above %j is layer %i', (entities, layer) => {
  expect(nextStageEntityZIndex(entities)).toBe(layer);
});

test('every output is an exit and knows the entities that fire it', () => {
  const fires = (targetOutputId: string) => ({ actionType: 'trigger_output' as const, targetOutputId });
  // `twice` fires `a` from one receiver's own action and from another's list, yet is listed once
  // because the ids are gathered in a set.
  const stage = UniversalStageDataSchema.parse({
    outputs: [
      { id: 'a', name: 'A' },
      { id: 'b', name: '' },
    ],
    entities: [
      StageEntitySchema.parse({ id: 'twice', receivers: [fires('a'), { actions: [fires('a')] }] }),
      StageEntitySchema.parse({ id: 'click', triggerBinding: { mode: 'output', outputId: 'a' } }),
      // The list of actions runs instead of the receiver's own.
      StageEntitySchema.parse({ id: 'never', receivers: [{ ...fires('b'), actions: [{ actionType: 'play_audio' }] }] }),
    ],
  });
  expect(normalizeInteractionExits({ stage })).toEqual([
    {
      id: 'a',
      name: 'A',
      sourceKind: 'stage_output',
      requiredConditions: [],
      variableEffects: [],
      handleId: 'option-a',
      rawOutputId: 'a',
      boundEntityIds: ['twice', 'click'],
    },
    expect.objectContaining({ id: 'b', name: '', boundEntityIds: [] }),
  ]);
  // Without outputs the result is empty, although the entities still refer to `a` and `b`.
  expect(normalizeInteractionExits({ stage: { ...stage, outputs: [] } })).toEqual([]);
});
