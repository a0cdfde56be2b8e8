/** Whether the account may review or submit templates. The backend is asked again when the window gets the focus. */
import { useEffect } from 'react';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { useAuth } from '../session/context.ts';
import type { EligibilityAnswer } from './request.ts';

interface Eligibility {
  status: 'unavailable' | 'pending' | 'available';
  eligible: boolean;
  /** Whether the last finished check passed. Keeps its value while the next check runs. */
  canNavigate: boolean;
}

const UNAVAILABLE: Eligibility = { status: 'unavailable', eligible: false, canNavigate: false };
const AVAILABLE: Eligibility = { status: 'available', eligible: true, canNavigate: true };

/** The signed-in user's id. Undefined while nobody is signed in, and during the first session check. */
export function useSignedInUserId(): string | undefined {
  const { user, loading } = useAuth();
  return loading ? undefined : user?.userId;
}

/** Creates a hook. All views that use it share one answer and one request. */
function eligibilityHook(ask: (signal: AbortSignal) => Promise<EligibilityAnswer>): () => Eligibility {
  const store = createSignalStore<{ owner?: string; state: Eligibility }>({ state: UNAVAILABLE });
  let entry: { owner: string; consumers: number; request?: AbortController } | undefined;

  function refresh(): void {
    if (!entry) return;
    entry.request?.abort();
    const { owner } = entry;
    const { signal } = (entry.request = new AbortController());
    const settle = (state: Eligibility) => {
      if (!signal.aborted) store.set({ owner, state });
    };
    settle({ status: 'pending', eligible: false, canNavigate: store.get().state.canNavigate });
    ask(signal).then(
      ({ eligible, status, accountAvailable }) =>
        settle(eligible && status === 'enabled' && accountAvailable ? AVAILABLE : UNAVAILABLE),
      () => settle(UNAVAILABLE),
    );
  }

  function drop(): void {
    entry?.request?.abort();
    entry = undefined;
    removeEventListener('focus', refresh);
    store.set({ state: UNAVAILABLE });
  }

  function join(owner: string): () => void {
    if (entry?.owner !== owner) {
      drop();
      entry = { owner, consumers: 0 };
      addEventListener('focus', refresh);
      refresh();
    }
    const joined = entry;
    joined.consumers++;
    return () => {
      if (--joined.consumers === 0 && joined === entry) drop();
    };
  }

  return function useEligibility() {
    const userId = useSignedInUserId();
    const { owner, state } = useSignalStore(store);
    useEffect(() => (userId ? join(userId) : undefined), [userId]);
    return owner === userId ? state : UNAVAILABLE;
  };
}

// The API clients are loaded on first use, so that the start page doesn't wait for them.
export const useTemplateReviewEligibilityState = eligibilityHook(async (signal) =>
  (await import('./review.ts')).templateReviewApi.eligibility(signal),
);

export const useTemplateEligibility = eligibilityHook(async (signal) =>
  (await import('./submission.ts')).templateSubmissionApi.eligibility(signal),
);
