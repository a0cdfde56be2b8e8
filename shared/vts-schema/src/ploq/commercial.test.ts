/*
 * Feeds small literals to the commercial schemas and compares the issues they report, by path and
 * message. The builders make points that are valid by default, so a case shows only the field it
 * changes. The last test sends a damaged work through `salvageParse` instead, where the question
 * is which parts survive rather than which issues appear.
 */
import { expect, test } from 'vitest';
import { salvageParse } from '../normalizers/schemaSalvage.ts';
import {
  PloqCommercialPointSelectorSchema,
  PloqCommercialPolicySchema,
  PloqCommercialSchema,
  type PloqCommercialTarget,
} from './commercial.ts';

const chapter = (chapterUnitId: string): PloqCommercialTarget => ({ kind: 'enterChapter', chapterUnitId });
/**
 * The id doubles as chapter and entitlement key, so points with different ids clash in nothing.
 * `more` is spread last and therefore replaces any default.
 */
const point = (id: string, more: object = {}) => ({
  pointId: id,
  target: chapter(id),
  label: id,
  entitlementKey: id,
  scope: 'permanent',
  policy: { mode: 'free' },
  ...more,
});
/**
 * Gives undefined when the value is valid, because a successful parse has no error.
 */
const issuesOf = (value: unknown) =>
  PloqCommercialSchema.safeParse(value).error?.issues.map(({ path, message }) => [path.join('.'), message]);

test('coins need a price, and no method counts twice', () => {
  const read = (policy: object) => PloqCommercialPolicySchema.safeParse({ mode: 'restricted', ...policy });
  expect(read({ methods: ['coins', 'ad'] }).error?.issues).toMatchObject([{ path: ['coinPrice'] }]);
  // Zero counts as an explicit price; only a missing one is refused.
  expect(read({ methods: ['coins', 'ad'], coinPrice: 0 }).success).toBe(true);
  expect(read({ methods: ['ad'], coinPrice: 5 }).success).toBe(true);
  expect(read({ methods: ['ad', 'ad'] }).error?.issues).toMatchObject([{ message: 'Duplicate access methods' }]);
  expect(read({ methods: [] }).success).toBe(false);
});

test('points name each target once and agree on the scope of a shared entitlement', () => {
  const exit = { kind: 'selectExit', chapterUnitId: 'a', interactionId: 'i', exitId: 'x' };
  const shared = (id: string, scope: string) => point(id, { entitlementKey: 'k', scope });
  expect(issuesOf({ points: [point('a'), point('b', { target: exit })] })).toBeUndefined();
  expect(issuesOf({ points: [point('a'), point('a')] })).toEqual([
    ['points.1.pointId', 'Duplicate commercial point ID'],
    ['points.1.target', 'Multiple policies for one target'],
  ]);
  const scopeIssue = (index: number) => [`points.${index}.scope`, 'Shared entitlement must use the same scope'];
  const first = shared('a', 'permanent');
  const second = shared('b', 'session');
  // Each scope is compared with that of the previous point sharing the key. The third point says
  // "session" like the second, so only index 1 is reported.
  expect(issuesOf({ points: [first, second, shared('c', 'session')] })).toEqual([scopeIssue(1)]);
  // The third point agrees with the first but not with the second, so it is reported too.
  expect(issuesOf({ points: [first, second, shared('c', 'permanent')] })).toEqual([scopeIssue(1), scopeIssue(2)]);
  expect(issuesOf({ points: [], defaults: { freeChapterCount: 1, policy: { mode: 'inherit' } } })).toEqual([
    ['defaults.policy', 'Work defaults cannot inherit'],
  ]);
  expect(PloqCommercialPointSelectorSchema.safeParse({}).success).toBe(false);
});

test('loading drops what it cannot trust and keeps the other points', () => {
  const result = salvageParse(PloqCommercialSchema, {
    points: [
      { ...point('a'), badge: 'new' },
      point('b', { scope: 'weekly' }),
      point('c', { policy: { mode: 'restricted', methods: ['coins'] } }),
      point('d', { policy: { mode: 'restricted', methods: ['ad', 'nft'] } }),
      point(' e'),
    ],
    defaults: { freeChapterCount: -1, policy: { mode: 'free' } },
  });
  // Point a survives its unknown key. Points b, c and e go because of a bad scope, a missing coin
  // price and a leading space, none of which can be cut out of a point that needs them.
  expect(result).toMatchObject({ success: true, data: { points: [{ pointId: 'a' }, { pointId: 'd' }] } });
  // Removing the unknown method leaves a valid list, so the point keeps its restriction.
  expect(result.success && result.data.points[1]?.policy).toEqual({ mode: 'restricted', methods: ['ad'] });
  expect(result.success && result.data.defaults).toBeUndefined();
});
