/*
 * Checks how stored interaction nodes of older formats are converted, mostly through one helper
 * that also tests two general promises on each node: the input isn't changed, and normalizing a
 * result again changes nothing. The helper then parses the result with the schema, so the tests
 * look at complete nodes with defaults filled in. The cases cover both kinds of legacy options,
 * the order of exits, the reporting of damaged data and renamed or misplaced members.
 */
import { expect, test } from 'vitest';
import { DEFAULT_INTERACTION_LAYOUT } from '../ploq/interaction-layout.ts';
import { type PloqInteraction, PloqInteractionSchema } from '../ploq/interaction.ts';
import { normalizeInteractionNode } from './interactionNormalizer.ts';
import { normalizeLegacyAdvancedInteraction } from './legacyOptions.ts';
import type { SalvageDrop } from './schemaSalvage.ts';

function open(node: object, themeLayout?: object): { node: PloqInteraction; drops: SalvageDrop[] } {
  const drops: SalvageDrop[] = [];
  // The snapshot is taken before the call, because comparing the node with itself afterwards would
  // hide a change made in place.
  const stored = JSON.stringify(node);
  const healed = normalizeInteractionNode(node, themeLayout, (drop) => drops.push(drop));
  expect(JSON.stringify(node)).toBe(stored);
  // The second run gets a node whose options are already gone, so it must neither add exits again
  // nor reorder them.
  expect(normalizeInteractionNode(healed, themeLayout)).toEqual(healed);
  return { node: PloqInteractionSchema.parse({ id: 'i', ...healed }), drops };
}

test('standard options become exits with buttons that follow the theme', () => {
  const options = [
    { id: 'a', text: 'Left', variableEffects: [{ variableKey: 'hp', operator: '+', value: -1.5 }] },
    { id: 'b', text: '', inheritLayout: false, layoutOverride: { optionFontSize: 20 } },
  ];
  const { node } = open({ options }, { ...DEFAULT_INTERACTION_LAYOUT, optionTextColor: '#123456', optionWidth: 540 });
  expect(node).toMatchObject({ options: [], inheritTheme: true, label: '未命名选择支', timeoutSeconds: -1 });
  // The effect's -1.5 becomes -1, because `Math.round` rounds halves upwards, and the old
  // `variableKey` arrives as `variableName`. The empty text of `b` is replaced by the default
  // name.
  expect(node.stage!.outputs).toMatchObject([
    { id: 'a', name: 'Left', variableEffects: [{ variableName: 'hp', value: -1 }] },
    { id: 'b', name: '选项' },
  ]);
  const [bound, own] = node.stage!.entities;
  expect(bound).toMatchObject({
    id: 'btn-a',
    anchorMode: 'device',
    zIndex: 10,
    styleInherit: true,
    visual: { text: 'Left' },
  });
  expect(bound!.transform).toMatchObject({ w: 0.5, fixedSize: { width: 540, height: 40 } });
  // An option with its own layout gets a full visual: the font size comes from its override, the
  // colour from the theme below it.
  expect(own).toMatchObject({ styleInherit: false, visual: { text: '选项', fontSize: 20, fontColor: '#123456' } });
});

test('advanced options become exits with free pieces, anchored to what they stood on', () => {
  const piece = (type: string) => ({ type, entityId: 'p', x: 0.25, w: 0.004 });
  const { node } = open({
    options: [
      {
        id: 'x',
        type: 'advanced',
        text: 'X',
        advanced: { bgNaturalRatio: 2, entities: [piece('image'), piece('button'), piece('button')] },
      },
      { id: 'y', type: 'advanced', advanced: { bgImageAssetId: 'own.png', entities: [piece('image')] } },
    ],
    videoAssetId: 'idle.mp4',
  });
  expect(node.stage).toMatchObject({ bgNaturalRatio: 2, outputs: [{ id: 'x' }, { id: 'y', name: '高级分支' }] });
  // All four pieces are stored as `p`. The first keeps the id, the second gets the prefix with its
  // option's id, and the third finds that taken too and adds `:1`. The pieces of `y` stand on the
  // device, since a picture of its own outranks the node's video.
  expect(node.stage!.entities.map(({ id, anchorMode }) => [id, anchorMode])).toEqual([
    ['p', 'reference'],
    ['legacy-advanced:x:p', 'reference'],
    ['legacy-advanced:x:p:1', 'reference'],
    ['legacy-advanced:y:p', 'device'],
  ]);
  expect(node.stage!.entities[0]).toMatchObject({
    referenceRatio: 2,
    transform: { x: 0.25, w: 0.004, lockAspectRatio: true },
    triggerBinding: { mode: 'output', outputId: 'x' },
  });
});

test('exits keep the order of the options, behind those that were made on the stage', () => {
  const options = [
    { id: 'Y', text: 'Y' },
    { id: 'X', type: 'advanced' },
  ];
  const orderOf = (stage?: object) => open({ options, stage }).node.stage!.outputs.map(({ id }) => id);
  expect(orderOf()).toEqual(['Y', 'X']);
  // Advanced options are moved before standard ones, which puts X ahead of Y. `Z` belongs to no
  // option, so the exits aren't sorted and this order remains.
  expect(orderOf({ outputs: [{ id: 'Z', name: 'Z' }] })).toEqual(['Z', 'X', 'Y']);
  // An option whose output is there already has been moved before.
  expect(orderOf({ outputs: [{ id: 'Y', name: 'Y' }], entities: [{ id: 'btn-X' }] })).toEqual(['Y', 'X']);
});

test('damage in a legacy option costs that piece alone, and is reported', () => {
  const { node, drops } = open({
    options: [
      { id: 'a', type: 'advanced', advanced: { bgNaturalRatio: null, entities: [{ type: 'hologram' }] } },
      { text: 'no id' },
      null,
      { id: 'b', text: 'B', requiredConditions: [{ variableName: 'hp', operator: '~', value: 1 }] },
    ],
  });
  expect(node.stage!.outputs.map(({ id }) => id)).toEqual(['a', 'b']);
  // Paths count positions in the stored list, including options that were dropped. Each loss is
  // listed once, although the options are read again while they are moved.
  expect(drops.map(({ path }) => path)).toEqual([
    'options.0.advanced.entities.0',
    'options.0.advanced.bgNaturalRatio',
    'options.1',
    'options.2',
    'options.3.requiredConditions.0',
  ]);
});

test('older members find their place', () => {
  const { node } = open({
    title: 'Door',
    number: 4,
    position: { x: 10, y: 20 },
    timeoutSeconds: '30',
    pluginStages: { 'ext.a.b': { entities: [{ id: 'e', type: 'sticker' }] }, 'ext.c.d': 'none' },
    stage: {
      outputs: [{ id: 'o', name: 'O', requiredConditions: [{ variableKey: 'key', operator: '==', value: true }] }],
      entities: [{ id: 's', layoutMode: 'layout', anchorMode: 'reference', referenceRatio: 0 }],
    },
  });
  // The title fills the label, which in turn fills the slugline. A timeout stored as text isn't
  // converted but replaced by -1.
  expect(node).toMatchObject({ label: 'Door', slugline: 'Door', number: '4', timeoutSeconds: -1 });
  expect(node.canvasPosition).toEqual({ x: 10, y: 20 });
  expect(node.pluginStages).toMatchObject({ 'ext.a.b': { entities: [{ type: 'button' }] } });
  expect(node.pluginStages).not.toHaveProperty('ext.c.d');
  expect(node.stage!.outputs[0]!.requiredConditions[0]).toMatchObject({ variableName: 'key' });
  const [sticker] = node.stage!.entities;
  // The old anchor moves to `freeAnchor` as a whole, even with a ratio of 0, since only undefined
  // members are left out.
  expect(sticker).toMatchObject({ anchorMode: 'device', freeAnchor: { anchorMode: 'reference', referenceRatio: 0 } });
  expect(sticker).not.toHaveProperty('referenceRatio');
});

test('a node without advanced options is returned as it is', () => {
  const node = { options: [{ id: 'a', text: 'A' }] };
  // `toBe` checks identity: callers can tell from the same object that nothing was moved.
  expect(normalizeLegacyAdvancedInteraction(node)).toBe(node);
  expect(normalizeInteractionNode(null)).toEqual({});
});
