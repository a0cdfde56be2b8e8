/*
 * Checks that deleting a variable or a prop also clears the references to it in stage outputs and
 * stage entities. `workWith` builds a work whose first chapter holds the stages under test, while
 * the second stays as it was created. Parts that don't use the deleted name must come back as the
 * very same objects, which `toBe` checks.
 */
import { expect, test } from 'vitest';
import {
  createMinimalPloqSnapshot,
  createStageBranch,
  type PloqInteraction,
  PloqVariablesFileSchema,
  StageEntitySchema,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { withoutProp, withoutVariable } from './variableDeletion.ts';

const uses = (...names: string[]) => names.map((variableName) => ({ variableName, operator: '==', value: 1 }));
const variable = (name: string) => ({ name, displayName: '', initialValue: 0 });

function workWith(stages: Partial<UniversalStageData>[]) {
  const work = createMinimalPloqSnapshot();
  const [chapter] = work.chapters;
  // The name `coinsLeft` begins with `coins`, so a deletion that matched by prefix would be
  // noticed.
  work.variables = PloqVariablesFileSchema.parse({
    importantInfo: [variable('coins'), variable('coinsLeft')],
    props: [{ id: 'key', name: '钥匙', defaultValue: false }],
  });
  const interactions = stages.map((stage, index) => ({ id: `nt-${index}`, stage }) as unknown as PloqInteraction);
  work.chapters = [{ ...chapter!, interactions }, chapter!];
  return work;
}

test('a deleted variable or prop leaves no condition or effect behind', () => {
  const { output } = createStageBranch();
  const bound = {
    ...output,
    requiredConditions: uses('coins', 'coinsLeft'),
    variableEffects: uses('coins', 'key'),
  } as typeof output;
  // This stage has its own variable `coins`, which hides the global one. Its uses of `coins` must
  // therefore survive, while the use of the prop `key` still goes.
  const own = { ...UniversalStageDataSchema.parse({ localVariables: [{ name: 'coins' }] }), outputs: [bound] };
  const work = workWith([{ outputs: [bound, output] }, own]);
  const next = withoutProp(withoutVariable(work, 'coins'), 'key');
  expect([next.variables.importantInfo.map(({ name }) => name), next.variables.props]).toEqual([['coinsLeft'], []]);
  const [changed, ofOwn] = next.chapters[0]!.interactions.map(({ stage }) => stage!.outputs);
  // Of the conditions on `coins` and `coinsLeft` only the second is left. The effects on `coins`
  // and `key` go one by one, which leaves an empty list.
  expect(changed![0]).toMatchObject({ requiredConditions: uses('coinsLeft'), variableEffects: [] });
  expect(changed![1]).toBe(output);
  expect(next.chapters[1]).toBe(work.chapters[1]);
  expect(ofOwn![0]).toMatchObject({ requiredConditions: uses('coins', 'coinsLeft'), variableEffects: uses('coins') });
});

test('stickers no longer show a deleted variable', () => {
  const coins = { sourceType: 'global_var', variableName: 'coins' };
  const entity = (fields: object) => StageEntitySchema.parse({ id: 'e', ...fields });
  const shows = entity({
    dataBinding: { ...coins, prefixText: '金币：' },
    progress: { input: coins, fullValue: { ...coins, variableName: 'global:coins', value: 80 } },
    animated: { variableBinding: { variableName: 'coins' } },
  });
  // Has the same name but refers to a stage's own variable, so the entity must stay untouched.
  const showsOther = entity({ dataBinding: { ...coins, sourceType: 'local_var' } });
  const next = withoutVariable(workWith([{ entities: [shows, showsOther] }]), 'coins');
  const [cleared, same] = next.chapters[0]!.interactions[0]!.stage!.entities;
  // Only the link to the variable goes: the prefix and the value 80 stay. `global:coins` counts as
  // another spelling of `coins`, so `fullValue` becomes fixed too.
  expect(cleared).toMatchObject({
    dataBinding: { sourceType: 'none', variableName: '', prefixText: '金币：' },
    progress: { input: { sourceType: 'fixed' }, fullValue: { sourceType: 'fixed', value: 80 } },
  });
  expect(cleared!.animated).not.toHaveProperty('variableBinding');
  expect(same).toBe(showsOther);
});
