/*
 * Checks which parts `salvageParse` removes from damaged data, what remains, and which paths it
 * reports. Most cases read a small schema that combines defaults, required fields, enumerations,
 * nested lists and a closed record, since each of these leads to a different repair. The last two
 * tests cover data that can't be saved and the limit on the number of passes.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { StageSignalReceiverSchema } from '../ploq/stage-behaviour.ts';
import { salvageParse } from './schemaSalvage.ts';

const WorkSchema = z.object({
  title: z.string().default('untitled'),
  size: z.object({ width: z.number(), unit: z.enum(['px', 'em']).default('px') }).optional(),
  nodes: z.array(
    z.object({
      id: z.string(),
      kind: z.enum(['scene', 'choice']),
      volume: z.number().default(100),
      exits: z.array(z.object({ to: z.string(), when: z.literal('always').default('always') })).default([]),
    }),
  ),
  shop: z.strictObject({ price: z.number().default(0) }).optional(),
});

/**
 * A complete node equals its own parsed form, so the same helper builds both damaged input and
 * expected output.
 */
const node = (id: string, parts = {}) => ({ id, kind: 'scene', volume: 100, exits: [], ...parts });

// Each row holds a name, the input, the nodes that remain and the reported paths. A path refers to
// the list as it was at that pass: once `a` is removed, `b` moves to place 0, so `nodes.0` is
// reported twice. In the last row the first pass removes the mistyped `kind`. The second finds it
// missing and removes the node, but still reports the path of the missing value.
test.each([
  ['a bad value gives way to its default', { nodes: [node('a', { volume: null })] }, [node('a')], ['nodes.0.volume']],
  ['a record that lacks a required value goes', { nodes: [{ kind: 'scene' }, node('b')] }, [node('b')], ['nodes.0.id']],
  [
    'an unknown value of an enumeration takes the list element around it along, and later ones move up',
    { nodes: [node('a', { kind: 'portal' }), node('b', { kind: 'dream' }), node('c')] },
    [node('c')],
    ['nodes.0', 'nodes.0'],
  ],
  [
    'the innermost element is enough',
    { nodes: [node('a', { exits: [{ to: 'b', when: 'later' }, { to: 'c' }] })] },
    [node('a', { exits: [{ to: 'c', when: 'always' }] })],
    ['nodes.0.exits.0'],
  ],
  [
    'a value of the wrong type is no newer value',
    { nodes: [node('a', { kind: 7 })] },
    [],
    ['nodes.0.kind', 'nodes.0.kind'],
  ],
])('%s', (_, value, nodes, drops) => {
  const before = JSON.stringify(value);
  const result = salvageParse(WorkSchema, value);
  expect(result).toMatchObject({ success: true, data: { nodes }, drops: drops.map((path) => ({ path })) });
  // Repairs work on copies along the path of the issue, so the caller's value must read the same
  // afterwards.
  expect(JSON.stringify(value)).toBe(before);
});

test('outside of lists only the value itself goes, and closed records lose what they do not know', () => {
  // No list surrounds `unit`, so only the value goes and its default `px` takes over. Both unknown
  // keys of `shop` are removed in one pass, in the order of the issue's keys.
  const work = { size: { width: 1, unit: 'cm' }, nodes: [], shop: { price: 3, coupons: 1, gifts: 2 } };
  expect(salvageParse(WorkSchema, work)).toMatchObject({
    data: { title: 'untitled', size: { width: 1, unit: 'px' }, nodes: [], shop: { price: 3 } },
    drops: [{ path: 'size.unit', reason: '不支持的取值' }, { path: 'shop.coupons' }, { path: 'shop.gifts' }],
  });
});

test('a motion on a channel of a newer version takes its action along', () => {
  // The unknown key `skew` counts as an unknown enumeration value, so the whole action goes, not
  // just the channel.
  const receiver = { actions: [{ id: 'a', motionSpec: { channels: { skew: { to: 1 } } } }, { id: 'b' }] };
  expect(salvageParse(StageSignalReceiverSchema, receiver)).toMatchObject({
    data: { actions: [{ id: 'b' }] },
    drops: [{ path: 'actions.0', code: 'invalid_enum' }],
  });
});

test('what cannot be saved fails with the issues of the first reading', () => {
  // Removing `width` and then `size` helps, as `size` is optional. `nodes` is required, so once it
  // has been removed nothing is left to repair.
  const work = { size: { width: 'wide' }, nodes: 'none' };
  const result = salvageParse(WorkSchema, work);
  expect(result).toMatchObject({ success: false, issues: [{ path: ['size', 'width'] }, { path: ['nodes'] }] });
});

test('the number of repairs is bounded', () => {
  const damaged = (count: number) => ({ nodes: Array.from({ length: count }, () => node('a', { volume: '' })) });
  // Each bad volume costs one pass, and one more pass has to find the data valid: 511 repairs fit
  // into 512 passes, 512 don't.
  expect(salvageParse(WorkSchema, damaged(511)).success).toBe(true);
  expect(salvageParse(WorkSchema, damaged(512)).success).toBe(false);
});
