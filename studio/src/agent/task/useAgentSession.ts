/*
 * Joins the session store, the run state of one session and the session operations into a single
 * object for the panel. The store names the active session, and its id selects the run state to
 * read. The operations are created once per mount and get a getter for the options, so new options
 * don't need new operations.
 */
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { agentCompactBusy, agentSessionRuntime } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import type { AgentSessionControls, AgentSessionOptions } from './controls.ts';
import { createSessionActions, forgetApprovals } from './sessionActions.ts';

/** Gives the panel the active conversation and the operations on it. Tasks go on when the panel is closed. */
export function useAgentSession(options: AgentSessionOptions = {}): AgentSessionControls {
  const [latestOptions] = useState(() => createSignalStore(options));
  const [actions] = useState(() => createSessionActions(latestOptions.get));
  // With no dependency list this runs after every commit, before paint; otherwise the getter would
  // keep returning the first render's options.
  useLayoutEffect(() => latestOptions.set(options));
  useEffect(() => {
    if (options.approvalsReviewer === 'user') forgetApprovals();
  }, [options.approvalsReviewer]);

  const sessions = useSyncExternalStore(agentSessionStore.subscribe, agentSessionStore.getSessions);
  const activeSession = useSyncExternalStore(agentSessionStore.subscribe, agentSessionStore.getActiveSession);
  // The value comes from agentSessionRuntime but the subscription is to agentSessionStore, so a
  // run state change appears when that store notifies or the component renders again.
  const state = useSyncExternalStore(agentSessionStore.subscribe, () => agentSessionRuntime.get(activeSession.id));
  return {
    ...actions,
    sessions,
    activeSession,
    activeSessionId: activeSession.id,
    messages: activeSession.messages,
    running: state.running,
    runningTaskId: state.running ? state.taskId : null,
    runPhase: state.phase,
    runStartedAt: state.startedAt,
    error: state.error,
    stallWarning: state.stallWarning,
    pendingConfirmations: state.pending,
    compacting: useSignalStore(agentCompactBusy),
  };
}
