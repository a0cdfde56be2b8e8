/*
 * Tests the stored onboarding state through its public functions and a real storage: marking,
 * resetting, taking over signed-out records, reading old or damaged data, and comparing versions.
 * Some tests write raw storage keys, so they also pin the key format for a signed-out user.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  CANVAS_CHECKLIST_HINT_ID as CHECKLIST,
  compareSemver,
  LEGACY_CANVAS_DISMISSED_KEY,
  loadOnboardingState,
  markHintDismissed,
  markHintDone,
  markHintSeen,
  resetOnboardingState,
  subscribeOnboardingState,
} from './state.ts';

// The records outlive a single test in the storage, so each one has to start empty.
beforeEach(() => localStorage.clear());

test('hints are remembered for each user, and a reset brings all of them back', () => {
  const listener = vi.fn<() => void>();
  const unsubscribe = subscribeOnboardingState(listener);
  expect(loadOnboardingState('ann')).toEqual({ version: 1, baselineAppVersion: '1.1.128', records: {} });
  // Loading alone must not write; the first mark stores the baseline.
  expect(localStorage).toHaveLength(0);
  markHintDone('tip', 'ann');
  markHintSeen('tip', 'ann');
  markHintDismissed(CHECKLIST, 'ann');
  expect(loadOnboardingState('ann').records).toMatchObject({
    tip: { status: 'done', seenCount: 1 },
    [CHECKLIST]: { status: 'dismissed', seenCount: 0 },
  });
  expect(loadOnboardingState().records).toEqual({});
  // One announcement for each of the three marks.
  expect(listener).toHaveBeenCalledTimes(3);
  resetOnboardingState('ann');
  expect(loadOnboardingState('ann')).toEqual({ version: 1, baselineAppVersion: '1.0.0', records: {} });
  // Dismissing the checklist had stored a second key, the legacy note. The reset removes it and
  // leaves just the state.
  expect(localStorage).toHaveLength(1);
  unsubscribe();
});

// The reset stores an empty state for the account, and a stored state, even an empty one, stops
// the fallback to the signed-out records.
test('what was done while signed out stays done after the first sign-in, until a reset', () => {
  markHintDone('tip');
  expect(markHintSeen('other', 'ann').records).toMatchObject({ tip: { status: 'done' } });
  resetOnboardingState('ann');
  expect(loadOnboardingState('ann').records).toEqual({});
});

test('a checklist dismissed in an older studio stays so; damaged records are begun anew', () => {
  localStorage.setItem(`brimvale_u_local_${LEGACY_CANVAS_DISMISSED_KEY}`, '1');
  // The text is cut off, so it yields no state and the legacy note decides instead.
  localStorage.setItem('brimvale_u_local_vts-onboarding-state-v1', '{"records":');
  expect(markHintSeen('tip')).toMatchObject({
    baselineAppVersion: '1.0.0',
    records: { [CHECKLIST]: { status: 'dismissed', seenCount: 1 }, tip: { status: 'seen' } },
  });
});

// The version field is missing from the expected result because reading doesn't add one.
test('a document without a baseline counts as an old one, and odd records as pending', () => {
  localStorage.setItem('brimvale_u_local_vts-onboarding-state-v1', '{"records":{"a":null,"b":"done"}}');
  expect(loadOnboardingState()).toEqual({ baselineAppVersion: '1.0.0', records: {} });
});

// Parts compare as numbers, so 128 beats 79; missing or unreadable parts count as 0.
test.each([
  ['1.1.128', '1.1.79', 1],
  ['1.2', '1.2.0', 0],
  ['1.1.0-beta', '1.1.0', 0],
  ['2.x.1', '2.0.1', 0],
  ['1.0.0', '1.1.0', -1],
])('%s against %s', (a, b, expected) => expect(compareSemver(a, b)).toBe(expected));
