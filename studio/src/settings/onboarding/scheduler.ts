/** Records what the author has done, and chooses the one bubble to show. */
import { useEffect, useMemo, useRef, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import type { HintContext, HintDefinition, HintTest } from './hints/definition.ts';
import { findAnchor, watchPage } from './page.ts';
import { hintRegistry } from './registry.ts';
import {
  compareSemver,
  isHintOver,
  loadOnboardingState,
  markHintDismissed,
  markHintDone,
  markHintSeen,
  type OnboardingState,
  subscribeOnboardingState,
} from './state.ts';

export interface HintSchedulerOptions {
  userId?: string | undefined;
  disabled?: boolean;
  /** How long no other bubble appears after one was closed. */
  cooldownMs?: number;
}

/** Marks hints as done and chooses the bubble to show. `context` must stay the same object until something changes. */
export function useHintScheduler(
  context: HintContext,
  { userId, disabled = false, cooldownMs = 10_000 }: HintSchedulerOptions = {},
) {
  const state = useOnboardingState(userId);
  useEffect(() => {
    for (const { id } of newlyDoneHints(state, context)) markHintDone(id, userId);
  }, [state, context, userId]);

  const offered = useMemo(() => (disabled ? [] : offeredBubbles(state, context)), [disabled, state, context]);
  const [chosen, setChosen] = useState<HintDefinition>();
  const endedAt = useRef(0);
  useEffect(() => {
    const choose = () => {
      if (Date.now() - endedAt.current < cooldownMs) return;
      setChosen(offered.find(({ anchor }) => !anchor || findAnchor(anchor)));
    };
    choose();
    // Views load on first use, so an anchor may appear later than the tab or selection it belongs to.
    return offered.length > 0 ? watchPage(choose) : undefined;
  }, [offered, cooldownMs]);

  const activeBubbleHint = offered.find((hint) => hint === chosen);
  const end = (mark: typeof markHintDone) => {
    if (!activeBubbleHint) return;
    endedAt.current = Date.now();
    setChosen(undefined);
    mark(activeBubbleHint.id, userId);
  };
  return {
    activeBubbleHint,
    dismissActiveBubble: (forever = true) => end(forever ? markHintDismissed : markHintSeen),
    completeActiveBubble: () => end(markHintDone),
  };
}

/** For views that show a hint themselves: marks the hint as done once the flag is set. */
export function useHintCompletion(flag: string, isSet: boolean): void {
  const context = useMemo(() => ({ customData: { [flag]: isSet } }), [flag, isSet]);
  useHintScheduler(context, { userId: useAuth().user?.userId, disabled: true });
}

function useOnboardingState(userId: string | undefined): OnboardingState {
  const [held, hold] = useState(() => ({ userId, state: loadOnboardingState(userId) }));
  if (held.userId !== userId) hold({ userId, state: loadOnboardingState(userId) });
  useEffect(() => subscribeOnboardingState(() => hold({ userId, state: loadOnboardingState(userId) })), [userId]);
  return held.state;
}

/** Finds the hints whose task the author has now done, even those never shown, so that they aren't shown later. */
export const newlyDoneHints = (state: OnboardingState, context: HintContext): HintDefinition[] =>
  hintRegistry.getAll().filter(({ id, isDone }) => !isHintOver(state, id) && holds(isDone, context));

/** The bubbles that apply now, the most important first. */
export function offeredBubbles(state: OnboardingState, context: HintContext): HintDefinition[] {
  if (context.isModalOpen || context.isInteracting || context.isSimulatorOpen) return [];
  return hintRegistry
    .getAll()
    .filter((hint) => hint.kind === 'bubble' && isOpenTo(state, hint) && holds(hint.when, context));
}

function isOpenTo(state: OnboardingState, { id, audience, introducedIn, follows, maxShows = 1 }: HintDefinition) {
  const record = state.records[id];
  if (record) return !isHintOver(state, id) && record.seenCount < maxShows;
  if (follows && state.records[follows]?.status === 'done') return true;
  return audience === 'firstRun' || compareSemver(introducedIn, state.baselineAppVersion) === 1;
}

/** Runs a hint's test. One that throws counts as false, so that a faulty hint can't break the workbench. */
function holds(test: HintTest, context: HintContext): boolean {
  try {
    return test(context);
  } catch {
    return false;
  }
}
