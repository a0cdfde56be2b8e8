/*
 * Checks the edits of branches and the facts that the inspector reads about a node, without
 * rendering anything. The three tests of edits share one parsed stage, which works because an edit
 * returns a new stage or null and leaves its input as it was. The last two build just the parts of
 * a work that the functions read.
 */
import { expect, test } from 'vitest';
import { type PloqSnapshot, UniversalStageDataSchema } from '#schema';
import { changeBranch, moveBranch, removeBranch } from '#studio/state/edits/branches.ts';
import { collectMountedResultVariableNames, findConnectedExits } from './nodeFacts.ts';

/**
 * Binds an entity to an exit directly, whereas trigger below does it through an action in a
 * receiver; both ways are covered.
 */
const toBranch = (outputId: string) => ({ triggerBinding: { mode: 'output', outputId } });
const trigger = (targetOutputId: string) => ({ actionType: 'trigger_output', targetOutputId });
/**
 * Five entities lead to "go", each differing in one point that decides whether it is renamed or
 * removed; "other" leads elsewhere and must stay untouched.
 */
const stage = UniversalStageDataSchema.parse({
  outputs: [
    { id: 'stay', name: '留下' },
    { id: 'go', name: '离开' },
  ],
  entities: [
    { id: 'plain', name: '离开', visual: { text: '离开' }, ...toBranch('go') },
    { id: 'reworded', visual: { text: '走吧' }, ...toBranch('go') },
    { id: 'bound', visual: { text: '离开' }, dataBinding: { sourceType: 'global_var' }, ...toBranch('go') },
    {
      id: 'sounding',
      type: 'image',
      ...toBranch('go'),
      receivers: [{ actions: [trigger('go'), { actionType: 'play_audio' }] }],
    },
    {
      id: 'shared',
      name: '舱门',
      visual: { text: '离开' },
      receivers: [{ actions: [trigger('go'), trigger('stay')] }],
    },
    { id: 'other', ...toBranch('stay') },
  ],
});

test('a new name reaches the buttons that carried the old one', () => {
  const renamed = changeBranch(stage, 'go', { name: '上岸' })!;
  // Only "plain" and "shared" showed the old text and take the new one. "reworded" has its own
  // text, and "bound" keeps 离开 because its text has a data binding.
  expect(renamed.entities.map(({ visual }) => visual.text)).toEqual(['上岸', '走吧', '离开', '', '上岸', '']);
  // An entity's own name follows only if it equalled the old one, so 舱门 stays.
  expect([renamed.entities[0]!.name, renamed.entities[4]!.name]).toEqual(['上岸', '舱门']);
  // Renaming to the same name must return the very same entities array, hence toBe and not
  // toEqual.
  expect(changeBranch(stage, 'go', { name: '离开' })!.entities).toBe(stage.entities);
  expect(changeBranch(stage, 'gone', { name: '上岸' })).toBeNull();
});

test('a branch takes its buttons along, but none that does more', () => {
  const left = removeBranch(stage, 'go')!;
  expect(left.outputs.map(({ id }) => id)).toEqual(['stay']);
  // "sounding" still plays audio and "shared" still triggers "stay", so both survive without their
  // binding to "go".
  expect(left.entities.map(({ id, triggerBinding }) => `${id}: ${triggerBinding.mode}`)).toEqual([
    'sounding: none',
    'shared: none',
    'other: output',
  ]);
});

test('branches change places with their neighbours', () => {
  expect(moveBranch(stage, 'go', 'up')!.outputs.map(({ id }) => id)).toEqual(['go', 'stay']);
  expect(moveBranch(stage, 'stay', 'up')).toBeNull();
  expect(moveBranch(stage, 'go', 'down')).toBeNull();
});

test('exits are connected through any chapter, each by its own connection', () => {
  // Exit 1 must not count as connected through option-11, although its id begins that handle; exit
  // 3 has a connection, but from another node.
  const exits = ['1', '11', '2', '3'].map((id) => ({ id, name: id }));
  const from = (sourceHandle: string, source = 'ask') => ({ source, sourceHandle, target: 'next' });
  const work = {
    chapters: [{ connections: [from('option-11'), from('option-3', 'elsewhere')] }],
    main: { globalConnections: [from('option-2')] },
  } as unknown as PloqSnapshot;
  expect([...findConnectedExits(work, 'ask', UniversalStageDataSchema.parse({ outputs: exits }))]).toEqual(['11', '2']);
});

test('a game reports to the node that it is mounted on', () => {
  const bindings = [{ id: 'b', viewId: 'present', nodeId: 'ask', config: {}, enabled: true }];
  const work = {
    officialExtensions: [{ id: 'ext.vantoro.detective-present', version: '1.0.0', enabled: true, bindings }],
  };
  const names = (nodeId: string) => [...collectMountedResultVariableNames(work as unknown as PloqSnapshot, nodeId)];
  expect([names('ask'), names('other')]).toEqual([['presentedPropId'], []]);
});
