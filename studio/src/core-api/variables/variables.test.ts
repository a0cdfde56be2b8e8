/*
 * Runs the variable, stage and health operations on small stories and checks their results, their
 * refusals and the work they leave behind. Each test opens a studio of its own, so nothing carries
 * over between tests. Within a test the calls build on each other: a variable must exist before
 * its uses can be found, and the deletion must come before the checks of what it cleaned. The
 * helpers below build choices whose single exit depends on a given variable name.
 */
import { expect, test } from 'vitest';
import type { PloqChapter } from '#schema';
import { choice, connect, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';

/**
 * The key has spaces around it while later calls say trust, so the tests also hold createVariable
 * to trimming it.
 */
const TRUST = { key: ' trust ', displayName: '信任', type: 'number' };
const needs = (variableName: string) => [{ variableName, operator: '>', value: 0 }];
/**
 * Makes a choice with one exit that has one condition. Each further argument becomes a local
 * variable of that stage, which can hide a global one of the same name.
 */
const asking = (id: string, variableName: string, ...locals: string[]) =>
  choice(id, [], {
    label: id,
    timeoutSeconds: 0,
    stage: {
      localVariables: locals.map((name) => ({ id: name, name, type: 'number', defaultValue: 0 })),
      outputs: [{ id: 'go', name: '走', requiredConditions: needs(variableName) }],
    },
  });

test('a variable is made once, merges its updates and stays within its bounds', async () => {
  const { call, refusal, work } = openTestStudio(story({}));
  // The omitted defaultValue counts as 0, which is below 10. The refusal stores nothing, so the
  // next call can use the same key.
  expect(await refusal('variables.createVariable', { ...TRUST, min: 10 })).toMatch('初始值 0 超出取值约束 [10, +∞]');
  await call('variables.createVariable', { ...TRUST, min: 0, max: 9, changeToast: { side: 'left' } });
  expect(await refusal('variables.createVariable', TRUST)).toMatch('VARIABLE_ALREADY_EXISTS');
  // The stored initial value is still 0, so min 5 is refused although the call doesn't mention the
  // value.
  expect(await refusal('variables.updateVariable', { key: 'trust', min: 5 })).toMatch('INVALID_ARGUMENT');

  const update = { key: 'trust', changeToast: { enabled: true }, min: null };
  // The fields come in the order in which updateVariable collects them, not in that of the call,
  // so min is first.
  expect(await call('variables.updateVariable', update)).toMatchObject({ changedFields: ['min', 'changeToast'] });
  const [stored] = work().variables.importantInfo;
  expect(stored).toMatchObject({ name: 'trust', max: 9, changeToast: { enabled: true, side: 'left' } });
  // Demands that the property is gone; one that is present but undefined would fail.
  expect(stored).not.toHaveProperty('min');
  // hasItem is a keyword and trust exists, so only 燃料 remains, which is no variable's key.
  expect(await call('variables.validateExpression', { expression: 'trust > 1 && hasItem(燃料)' })).toMatchObject({
    valid: false,
    unknownVariables: ['燃料'],
  });
});

test('uses are found and cleaned by what a name means on its stage', async () => {
  // The three exits all mention trust but mean different things: bare has no local variable,
  // hidden means its own local one, and said reaches past its local one with the global: prefix.
  const interactions = [
    asking('bare', 'trust'),
    asking('hidden', 'trust', 'trust'),
    asking('said', 'global:trust', 'trust'),
  ];
  const { call, work } = openTestStudio(story({ interactions }));
  await call('variables.createVariable', TRUST);
  expect(await call('variables.findUsages', { key: 'trust' })).toMatchObject([
    { interactionId: 'bare' },
    { interactionId: 'said' },
  ]);
  expect(await call('variables.deleteVariable', { key: 'trust' })).toMatchObject({ cleanedConditionsCount: 2 });
  // hidden keeps its condition, since that is about its own local variable. The other two lose
  // theirs, which makes the count of 2.
  expect(work().chapters[0]!.interactions.map(({ stage }) => stage!.outputs[0]!.requiredConditions.length)).toEqual([
    0, 1, 0,
  ]);
});

test('a sticker that uses a variable is found, also on an ending, and told of when the variable goes', async () => {
  const { call, work } = openTestStudio(story({ scenes: [scene('end')], interactions: [choice('q', [])] }));
  await call('variables.createVariable', TRUST);
  const places = [{ nodeId: 'q' }, { nodeId: 'end', endingSlot: 'victory' }];
  const dataBinding = { sourceType: 'global_var', variableName: 'trust' };
  const emitters = [{ mutation: { variableName: 'trust' } }];
  for (const place of places)
    await call('stage.addEntity', { ...place, entity: { id: 'score', dataBinding, emitters } });
  // Each sticker names trust twice, in its binding and in its emitter, yet counts as one use.
  const uses = await call('variables.findUsages', { key: 'trust' });
  expect(uses).toMatchObject([
    { interactionId: 'q' },
    { interactionId: 'end', endingSlot: 'victory', entityId: 'score' },
  ]);

  // A choice has no ending slot, so entityId follows nodeId directly in the first warning; the
  // second must name the slot.
  const told = [/nodeId q，entityId score/, /endingSlot victory/].map((text) => expect.stringMatching(text));
  expect(await call('variables.deleteVariable', { key: 'trust' })).toMatchObject({ warnings: told });
  const [{ scenes, interactions }] = work().chapters as [PloqChapter];
  for (const stage of [interactions[0]!.stage, scenes[0]!.endingStage!.victory])
    expect(stage!.entities.at(-1)!.dataBinding.sourceType).toBe('none');

  await call('stage.addLocalVariable', { ...places[1], name: 'count', type: 'number' });
  await call('stage.addEntity', {
    ...places[1],
    entity: { emitters: [{ mutation: { variableName: 'local:count' } }] },
  });
  const { issues } = await call<{ issues: { message: string }[] }>('project.validateProjectHealth');
  // Turns each matching message into "node variable" and drops the rest. The emitters still name
  // trust after the deletion and are listed, while local:count exists on its stage and isn't.
  const dead = issues.flatMap(({ message }) => /\[(\w+)\].*失效变量「(.+?)」/.exec(message)?.slice(1).join(' ') ?? []);
  expect(dead).toEqual(['q trust', 'end trust']);

  const { item } = await call<{ item: { id: string } }>('variables.createItem', { name: '钥匙' });
  const visibilityCondition = { variableName: item.id, compareValue: true };
  // Both stickers store the same condition, but open is always shown, so its condition has no
  // effect and only door is warned of.
  for (const [id, defaultVisibility] of Object.entries({ door: 'variable_match', open: 'visible' }))
    await call('stage.addEntity', { nodeId: 'q', entity: { id, defaultVisibility, visibilityCondition } });
  expect(await call('variables.deleteItem', { id: item.id })).toMatchObject({
    warnings: [expect.stringContaining('entityId door')],
  });
});

test('the health report knows connections between chapters, and names what is dead or hardly used', async () => {
  const filmed = (id: string, isEntry: boolean) => scene(id, [10], { isEntry, label: id, videoAssetId: 'a.mp4' });
  const snapshot = story(
    {
      scenes: [filmed('a', true)],
      interactions: [asking('q', 'trust'), asking('r', 'dead')],
      connections: ['q go lost'],
    },
    { scenes: [filmed('b', true), filmed('reached', false), filmed('orphan', false)] },
  );
  // This connection from the first chapter is the only one to reached, which is why the report
  // names orphan but not reached.
  snapshot.main.globalConnections = connect(['a at-10 reached']);
  const { call } = openTestStudio(snapshot);
  await call('variables.createVariable', TRUST);
  // The issues must match in number and order, so any additional finding would fail the test too.
  expect(await call('project.validateProjectHealth')).toMatchObject({
    passed: false,
    issues: [
      { severity: 'error', message: '连线目标节点不存在: lost', chapterIndex: 0 },
      { nodeId: 'orphan', chapterIndex: 1 },
      { nodeId: 'r', message: expect.stringContaining('失效变量「dead」') },
      { nodeId: 'trust', message: expect.stringContaining('[信任] 仅被单个节点引用') },
    ],
  });
});
