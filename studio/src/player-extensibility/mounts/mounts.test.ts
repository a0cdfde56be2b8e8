/*
 * Runs the mounting services against a small work in memory and checks who holds which node
 * afterwards. Every test starts from a new work with the nodes "a" and "b", and the services read
 * and replace it through one shared `context`. Most results are read back as the short strings of
 * `layers` or straight from the stored bindings. Since a commit swaps the whole work for a changed
 * copy, comparing the work by identity shows whether anything was committed.
 */
import { beforeEach, expect, test } from 'vitest';
import { OFFICIAL_CHAPTERS_ID, OFFICIAL_DETECTIVE_ID, OFFICIAL_STARCHART_ID, OFFICIAL_VOICE_ID } from '#core';
import {
  type ConfigSchema,
  createMinimalPloqSnapshot,
  normalizeInteractionNode,
  type PloqExtensionBinding,
  PloqInteractionSchema,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { listInteractionLayers } from './interactionLayers.ts';
import { normalizeConfigFields } from './configFields.ts';
import { createMountTarget, planControlItemMove, planControlItemSwap } from './planning.ts';
import { replaceWithOfficialLayer, replaceWithView } from './replacing.ts';
import {
  configure,
  remove,
  removeBinding,
  setArtifactEnabled,
  setEnabled,
  setOfficialViewEnabled,
  status,
  unmountInteractionLayer,
  updateBindingConfig,
} from './runtimeExtensionService.ts';
import { createTestExtension } from './testExtension.ts';
import { readExtensionConfigSchema } from './viewConfig.ts';

let work: PloqSnapshot;
/**
 * Stands in for the studio's edit context. The update runs on a clone, and `work` is replaced only
 * after it returns, so an update that throws leaves the old object in place. The tests that use
 * `toBe(before)` rely on this.
 */
const context = {
  getSnapshot: () => work,
  commitSnapshotPatch: (update: (draft: PloqSnapshot) => void) => {
    const draft = structuredClone(work);
    update(draft);
    work = draft;
  },
};

/**
 * A binding that is on, without a node or settings; `parts` comes last and overrides these.
 */
const binding = (id: string, viewId: string, parts: Partial<PloqExtensionBinding> = {}): PloqExtensionBinding => ({
  id,
  viewId,
  config: {},
  enabled: true,
  ...parts,
});

/**
 * Node "a" comes first in the chapter and "b" second, each with a single exit, "exit-a" or
 * "exit-b". Tests reach the nodes by these positions.
 */
function openWork(...extensions: PloqRuntimeExtension[]): void {
  work = createMinimalPloqSnapshot();
  work.chapters[0]!.interactions = ['a', 'b'].map((id) =>
    PloqInteractionSchema.parse(normalizeInteractionNode({ id, stage: { outputs: [{ id: `exit-${id}`, name: id }] } })),
  );
  work.runtimeExtensions = extensions;
}

/**
 * Looks the extension up in the current work. Call it again after a commit, because an earlier
 * result belongs to the replaced copy.
 */
const extension = (id: string) => work.runtimeExtensions!.find((other) => other.id === id)!;
/**
 * Mounts a view as an interaction layer and returns the bindings that had to give way. A
 * `bindingId` picks one particular binding; without it the planned target stands as it is.
 */
const mount = (id: string, viewId: string, nodeId: string, bindingId?: string) => {
  const view = extension(id).views.find((other) => other.id === viewId)!;
  const target = { ...createMountTarget(extension(id), view, nodeId), ...(bindingId && { bindingId }) };
  return replaceWithView(id, target, 'interaction', context);
};
const layers = (nodeId: string) =>
  listInteractionLayers(work, nodeId).map(({ extensionId, viewId, status }) => `${extensionId}/${viewId} ${status}`);

/**
 * The limit of 9 is what the tests exceed with a speed of 10.
 */
const speed = { configSchema: { speed: { type: 'number', label: '速度', default: 1, max: 9 } } } as const;

beforeEach(() => openWork(createTestExtension('dice', ['roll'], speed), createTestExtension('cards', ['deal', 'bet'])));

test('a node has one game layer: the next takes its place, whoever it comes from', () => {
  expect(mount('dice', 'roll', 'a')).toEqual([]);
  expect(mount('cards', 'deal', 'a')).toMatchObject([{ extensionId: 'dice' }]);
  expect(replaceWithOfficialLayer(OFFICIAL_VOICE_ID, 'a', context)).toMatchObject([{ extensionId: 'cards' }]);
  expect(replaceWithOfficialLayer(OFFICIAL_DETECTIVE_ID, 'a', context)).toMatchObject([
    { extensionId: OFFICIAL_VOICE_ID },
  ]);
  expect(layers('a')).toEqual([`${OFFICIAL_DETECTIVE_ID}/present mounted`]);
  // Mounting this layer also gives the node a local variable, which must go again when the layer
  // is unmounted.
  expect(work.chapters[0]!.interactions[0]!.stage!.localVariables).toMatchObject([{ name: 'presentedPropId' }]);

  unmountInteractionLayer(OFFICIAL_DETECTIVE_ID, 'a', context);
  expect(layers('a')).toEqual([]);
  expect(work.chapters[0]!.interactions[0]!.stage!.localVariables).toEqual([]);
});

// Both cases bring the extension's record back without touching node "a", where its old layer was
// removed.
test.each([
  ['a layer on another node', () => replaceWithOfficialLayer(OFFICIAL_DETECTIVE_ID, 'b', context)],
  ['another of its views', () => setOfficialViewEnabled(OFFICIAL_DETECTIVE_ID, 'handbook', true, context)],
])('a removed official layer makes room, and stays off when its extension comes back with %s', (_, comeBack) => {
  replaceWithOfficialLayer(OFFICIAL_DETECTIVE_ID, 'a', context);
  remove(OFFICIAL_DETECTIVE_ID, context);
  mount('cards', 'deal', 'a');
  comeBack();
  // The second entry is the proof that the old layer is off: "cards/deal" could not read "mounted"
  // if the official layer still claimed the node. The first reads "conflict" because a rival's
  // claim is reported before a binding's own switch.
  expect(layers('a')).toEqual([`${OFFICIAL_DETECTIVE_ID}/present conflict`, 'cards/deal mounted']);
});

test('what is refused changes nothing, also not what it would have replaced', () => {
  mount('cards', 'deal', 'a');
  // Taken after the mount, so the identity check below covers just the two refused calls: one with
  // a speed above 9, one with a node that does not exist.
  const before = work;
  const view = { id: 'roll', slot: 'interaction' } as const;
  const tooFast = { view, nodeId: 'a', config: { speed: 10 } };
  expect(() => replaceWithView('dice', tooFast, 'interaction', context)).toThrow('大于上限 9');
  expect(() => replaceWithView('dice', { view, nodeId: 'gone' }, 'interaction', context)).toThrow('gone');
  expect(work).toBe(before);
});

test('views that wait for a node keep their settings when they get one', () => {
  openWork(
    createTestExtension('dice', ['roll'], {
      ...speed,
      bindings: [
        binding('first', 'roll', { config: { speed: 5 } }),
        binding('second', 'roll', { config: { speed: 7 } }),
      ],
    }),
    createTestExtension('cards', ['deal']),
  );
  mount('cards', 'deal', 'a');
  // Names the second waiting binding, although the first would also fit. The next call names none
  // and gets "first", the one still without a node. Each keeps its own speed, 5 or 7.
  mount('dice', 'roll', 'b', 'second');
  mount('dice', 'roll', 'a');
  expect(extension('dice').bindings).toMatchObject([
    { id: 'first', nodeId: 'a', config: { speed: 5 } },
    { id: 'second', nodeId: 'b', config: { speed: 7 } },
  ]);
});

test('mounts on deleted nodes and rows for deleted branches do not stand in the way', () => {
  const configSchema: ConfigSchema = {
    rows: { type: 'table', label: '赔率', columns: [{ key: 'exit', label: '出口', type: 'option' }] },
  };
  openWork(createTestExtension('dice', ['roll'], { configSchema }));
  mount('dice', 'roll', 'a');
  const { id } = extension('dice').bindings[0]!;
  const setRows = (...exits: string[]) =>
    updateBindingConfig('dice', id, () => ({ rows: exits.map((exit) => ({ exit })) }), context);
  setRows('exit-a', 'exit-a');
  // Renames the exit directly in the work, as if its branch had been replaced. The stored rows
  // still say "exit-a", which is no longer an exit of the node.
  work.chapters[0]!.interactions[0]!.stage!.outputs[0]!.id = 'new';
  // "new" is a real exit now, and "exit-a" passes because the stored rows contain it. "nowhere" is
  // neither, so the next call is refused.
  setRows('new', 'exit-a');
  expect(() => setRows('new', 'nowhere')).toThrow('nowhere');

  // Deletes node "a" while the view is still mounted on it. The old binding must neither block a
  // mount on "b" nor resist its own removal.
  work.chapters[0]!.interactions.shift();
  mount('dice', 'roll', 'b');
  removeBinding('dice', id, context);
  expect(extension('dice').bindings).toMatchObject([{ nodeId: 'b' }]);
});

test('a layer says why players do not see it', () => {
  const here = (viewId: string) => binding(viewId, viewId, { nodeId: 'a' });
  // The view "roll" has two bindings on the node but must appear once in the list.
  openWork(
    createTestExtension('dice', ['roll'], { bindings: [here('roll'), binding('again', 'roll', { nodeId: 'a' })] }),
    createTestExtension('cards', ['deal'], { bindings: [here('deal')] }),
    createTestExtension('wheel', ['spin'], { bindings: [here('spin')], enabled: false }),
  );
  // An official id that the catalogue does not know gives no layer at all.
  work.officialExtensions = [{ id: 'ext.vantoro.unknown', version: '1.0.0', enabled: true, bindings: [here('x')] }];
  expect(layers('a')).toEqual(['dice/roll conflict', 'cards/deal conflict', 'wheel/spin unmounted']);
  // This switches off the bindings of "dice", not the extension. So "dice" still reads "conflict"
  // while "cards" holds the node, and "unmounted" once "cards" is off too.
  setEnabled('dice', false, undefined, context);
  expect(layers('a')).toEqual(['dice/roll conflict', 'cards/deal mounted', 'wheel/spin unmounted']);
  setEnabled('cards', false, undefined, context);
  expect(layers('a')).toEqual(['dice/roll unmounted', 'cards/deal unmounted', 'wheel/spin unmounted']);
});

test('settings are read leniently, and from the manifest where the record has none', () => {
  const select = (...values: string[]) => ({ type: 'select', options: values.map((value) => ({ value })) });
  const fields = normalizeConfigFields([
    { key: 'speed', type: 'number', min: 0, default: '3' },
    { type: 'string', label: ' 名字 ', default: ' 甲 ' },
    { key: 'none', ...select(' ') },
    { key: 'one', ...select(' a ', '') },
    { key: 'point', type: 'vec2', default: { x: 1 } },
    { key: 'odd', type: 'Number' },
    { key: 'rows', type: 'table', columns: [{ key: 'n', type: 'number' }, { key: 'm' }], default: [1, { n: 2 }] },
  ]);
  // What cannot be used is dropped piece by piece. The text '3' is no default for a number and a
  // point needs both coordinates, so those fields lose only their default. A select without a
  // usable option, or an unknown type such as 'Number', loses the whole field. The second field
  // has no key and gets "field2" from its position.
  expect(fields).toEqual([
    { key: 'speed', label: 'speed', type: 'number', min: 0 },
    { key: 'field2', label: '名字', type: 'string', default: '甲' },
    { key: 'one', label: 'one', type: 'select', options: [{ value: 'a', label: 'a' }] },
    { key: 'point', label: 'point', type: 'vec2' },
    {
      key: 'rows',
      label: 'rows',
      type: 'table',
      columns: [{ key: 'n', label: 'n', type: 'number' }],
      default: [{ n: 2 }],
    },
  ]);

  const old = createTestExtension('old', ['view']);
  const runtime = { configSchema: { speed: { type: 'number' } } };
  old.source.files['manifest.json']!.content = JSON.stringify({ runtime });
  expect(readExtensionConfigSchema(old, 'view')).toMatchObject([{ key: 'speed' }]);
  // With a second view, the settings in the manifest no longer count for "view".
  old.views.push({ id: 'other', slot: 'overlay' });
  expect(readExtensionConfigSchema(old, 'view')).toEqual([]);
});

test('buttons move within their row', () => {
  const row = ['a', 'b', 'c'];
  expect(planControlItemSwap(row, 'b', 'up')).toEqual(['b', 'a', 'c']);
  expect(planControlItemSwap(row, 'a', 'up')).toEqual(row);
  // A fractional index beyond the end puts the button last, and an unknown id changes nothing.
  expect(planControlItemMove(row, 'a', 7.9)).toEqual(['b', 'c', 'a']);
  expect(planControlItemMove(row, 'x', 0)).toEqual(row);
});

test('a list of bindings is stored whole or not at all', () => {
  const onA = binding('one', 'roll', { nodeId: 'a' });
  const before = work;
  // The first binding is valid every time, so each refusal comes from the second. Each case breaks
  // one rule: a repeated id, an unknown view, no node while switched on, a node that is already
  // taken, or a speed above 9.
  for (const [second, errorCode] of [
    [binding('one', 'roll', { nodeId: 'b' }), 'RUNTIME_DUPLICATE_BINDING'],
    [binding('two', 'gone'), 'RUNTIME_VIEW_NOT_FOUND'],
    [binding('two', 'roll'), 'RUNTIME_INTERACTION_NOT_FOUND'],
    [binding('two', 'roll', { nodeId: 'a' }), 'RUNTIME_SLOT_CONFLICT'],
    [binding('two', 'roll', { nodeId: 'b', config: { speed: 10 } }), 'RUNTIME_CONFIG_INVALID'],
  ] as const) {
    expect(() => configure('dice', [onA, second], context)).toThrow(expect.objectContaining({ errorCode }));
  }
  expect(() => setEnabled('dice', true, undefined, context)).toThrow('没有绑定');
  expect(work).toBe(before);

  // The same binding without a node is accepted when it is off; switching it on is what fails.
  const waiting = binding('two', 'roll', { enabled: false });
  expect(configure('dice', [onA, waiting], context)).toMatchObject({ success: true, kind: 'ordinary' });
  expect(() => setEnabled('dice', true, 'two', context)).toThrow('真实交互节点');
  setEnabled('dice', false, undefined, context);
  expect(extension('dice').bindings).toEqual([{ ...onA, enabled: false }, waiting]);
});

test('an extension that is switched on again takes its places back', () => {
  mount('dice', 'roll', 'a');
  setArtifactEnabled('dice', false, context);
  mount('cards', 'deal', 'a');
  mount('cards', 'bet', 'b');
  expect(setArtifactEnabled('dice', true, context).replacedBindings).toMatchObject([
    { extensionId: 'cards', viewId: 'deal', slot: 'interaction:a' },
  ]);
  // Only the view on the contested node "a" gives way; "bet" on "b" stays on. Enabling "dice" once
  // more finds nothing left to replace.
  expect(extension('cards').bindings.map(({ enabled }) => enabled)).toEqual([false, true]);
  expect(setArtifactEnabled('dice', true, context).replacedBindings).toEqual([]);
});

test('official extensions without a record are switched and removed from their defaults', () => {
  setEnabled(OFFICIAL_STARCHART_ID, false, undefined, context);
  remove(OFFICIAL_CHAPTERS_ID, context);
  remove('cards', context);
  setEnabled(OFFICIAL_DETECTIVE_ID, true, undefined, context);
  const { extensions } = status(undefined, 'cocos', context);
  // Removal differs by kind. "cards" is gone from the list, while the official chapters extension
  // stays, switched off as a whole with its binding still on. Switching off the star chart does
  // the reverse: the extension stays on and its bindings go off.
  expect(
    extensions.map(({ extensionId, enabled, bindings }) => [extensionId, enabled, bindings.some((one) => one.enabled)]),
  ).toEqual([
    ['dice', true, false],
    [OFFICIAL_STARCHART_ID, true, false],
    [OFFICIAL_CHAPTERS_ID, false, true],
    [OFFICIAL_VOICE_ID, true, false],
    [OFFICIAL_DETECTIVE_ID, true, true],
  ]);
  expect(extensions[0]!.warnings.map(({ code }) => code)).toEqual([
    'RUNTIME_TARGET_UNSUPPORTED',
    'RUNTIME_SUBMIT_NOT_DECLARED',
  ]);
});
