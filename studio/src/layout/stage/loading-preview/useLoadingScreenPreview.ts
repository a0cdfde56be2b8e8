/*
 * Couples a simulated loading to the stage's transport while the loading screen is the current
 * stage. Play, pause and reset of the transport become events of a reducer, and an interval adds
 * progress while the simulation runs. The boot plugin's buttons and the author's choices feed the
 * same reducer, and they in turn pause or restart the transport. The outcome is also handed on as
 * host variables.
 */
import { useEffect, useEffectEvent, useMemo, useReducer } from 'react';
import { BOOT_ACTIONS, BOOT_PLUGIN_ID } from '#schema';
import {
  advanceLoadingPreview,
  type LoadingPreviewState,
  previewHostVariables,
} from '#studio/state/export/loadingScreen.ts';
import { useStageSession } from '../session/session.ts';
import { type LoadingEvent, NOT_STARTED, stepLoadingSimulation, TICK_MS } from './simulation.ts';

/**
 * With a duration of 5 s, a stop at 4.96 counts as the end of the clock, and one at 4.9 as a
 * pause.
 */
const CLOCK_END_TOLERANCE_SEC = 0.05;

export type LoadingScreenPreview = ReturnType<typeof useLoadingScreenPreview>;

/** Runs the loading screen's simulation with the transport. Other stages use only `hostVariables`. */
export function useLoadingScreenPreview({
  previewMode,
  onRequestPreview,
}: {
  previewMode: boolean;
  onRequestPreview: () => void;
}) {
  const enabled = useStageSession(({ context }) => context?.targetType === 'loading');
  const transport = useStageSession((session) => session.transportController);
  const [simulation, dispatch] = useReducer(stepLoadingSimulation, NOT_STARTED);
  const { state, progress, running, completed } = simulation;
  // A new callback must not run the effect below again, since its cleanup pauses and resets.
  const requestPreview = useEffectEvent(onRequestPreview);

  useEffect(() => {
    if (!enabled) return undefined;
    let wasPlaying = transport.isPlaying();
    const stopFollowing = transport.subscribeState(({ isPlaying, videoTime, duration }) => {
      if (isPlaying === wasPlaying) return;
      // Noted before the early return below, so that the next play is still seen as a change.
      wasPlaying = isPlaying;
      if (isPlaying) requestPreview();
      // The simulated loading goes on after the stage's clock has ended, since it may need more time.
      else if (videoTime >= duration - CLOCK_END_TOLERANCE_SEC) return;
      dispatch({ type: isPlaying ? 'play' : 'pause' });
    });
    const stopResetting = transport.subscribeReset(() => dispatch({ type: 'reset' }));
    // Unsubscribes first, so that this pause is not heard as the author's; the reset then clears
    // the simulation.
    return () => {
      stopFollowing();
      stopResetting();
      transport.pause();
      dispatch({ type: 'reset' });
    };
  }, [enabled, transport]);

  useEffect(() => {
    if (!enabled || !previewMode) return undefined;
    // Leaving the preview keeps the progress. The event is sent explicitly, since a clock that has
    // already ended reports no change.
    return () => {
      transport.pause();
      dispatch({ type: 'pause' });
    };
  }, [enabled, previewMode, transport]);

  useEffect(() => {
    if (!running) return undefined;
    // The reducer adds to the latest state, so the interval need not be made anew after each tick.
    const timer = setInterval(() => dispatch({ type: 'tick' }), TICK_MS);
    return () => clearInterval(timer);
  }, [running]);

  useEffect(() => {
    if (state === 'ready') transport.pause();
  }, [state, transport]);

  const hold = (event: LoadingEvent) => {
    transport.pause();
    dispatch(event);
  };

  function onPluginAction(pluginId: string, actionId: string): void {
    if (!enabled || pluginId !== BOOT_PLUGIN_ID) return;
    const next = advanceLoadingPreview(state, pluginId, actionId);
    // Both reach the simulation through the transport, whose reset and play are turned into events
    // above.
    if (actionId === BOOT_ACTIONS.retry || actionId === BOOT_ACTIONS.back) {
      transport.reset();
      void transport.play();
    } else if (actionId === BOOT_ACTIONS.advance && state === 'ready') hold({ type: 'complete' });
    else if (next !== state) hold({ type: 'state', state: next });
  }

  const meta = useStageSession(({ snapshot }) => snapshot?.main.meta);
  const resources = useStageSession((session) => session.resources);
  const hostVariables = useMemo(
    () => (meta ? previewHostVariables(enabled, state, progress, { main: { meta }, resources }, completed) : {}),
    [enabled, state, progress, meta, resources, completed],
  );

  return {
    ...simulation,
    enabled,
    hostVariables,
    onPluginAction,
    selectState: (next: LoadingPreviewState) => hold({ type: 'state', state: next }),
    setProgress: (percent: number) => hold({ type: 'progress', progress: percent }),
  };
}
