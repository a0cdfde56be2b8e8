/** A simulated loading of the work, to check the loading screen with. The work stays unchanged. */
import { clamp } from '#core';
import type { LoadingPreviewState } from '#studio/state/export/loadingScreen.ts';

export interface LoadingSimulation {
  state: LoadingPreviewState;
  /** The loaded part, in percent. */
  progress: number;
  /**
   * Ticks count only while this is set. Reaching 100 percent clears it.
   */
  running: boolean;
  /** Whether the simulation has run since it was last reset. */
  started: boolean;
  /** Whether the start button was pressed. */
  completed: boolean;
}

export type LoadingEvent =
  | { type: 'reset' | 'play' | 'pause' | 'tick' | 'complete' }
  | { type: 'state'; state: LoadingPreviewState }
  | { type: 'progress'; progress: number };

export const NOT_STARTED: LoadingSimulation = {
  state: 'loading',
  progress: 0,
  running: false,
  started: false,
  completed: false,
};

export const TICK_MS = 100;
/**
 * With a tick every 100 ms, a full run takes 50 ticks, or 5 seconds.
 */
const PERCENT_PER_TICK = 2;
/**
 * A state or progress picked by hand stops the run and withdraws the completion.
 */
const HELD = { running: false, completed: false };

/**
 * Ties the state to the percentage. From 99 a tick leads to 101, which is clamped to 100, so the
 * exact comparison still finds the end.
 */
function loadedTo(percent: number): Pick<LoadingSimulation, 'state' | 'progress'> {
  const progress = clamp(percent, 0, 100);
  return { progress, state: progress === 100 ? 'ready' : 'loading' };
}

/**
 * Events that do not apply return the same object, which lets React skip the update.
 */
export function stepLoadingSimulation(now: LoadingSimulation, event: LoadingEvent): LoadingSimulation {
  switch (event.type) {
    case 'reset':
      return NOT_STARTED;
    case 'play': {
      // An unfinished loading goes on from where it was, say 40; anything else, such as 'error' or
      // 'ready', starts again from 0.
      const canGoOn = now.state === 'loading' && now.progress < 100;
      return { ...(canGoOn ? now : NOT_STARTED), started: true, running: true, completed: false };
    }
    case 'pause':
      return now.running ? { ...now, running: false } : now;
    case 'tick': {
      if (!now.running || now.state !== 'loading') return now;
      const loaded = loadedTo(now.progress + PERCENT_PER_TICK);
      return { ...now, ...loaded, running: loaded.state === 'loading' };
    }
    case 'state':
      return {
        ...now,
        ...HELD,
        state: event.state,
        progress: event.state === 'loading' || event.state === 'error' ? 0 : 100,
      };
    case 'progress':
      // NaN would otherwise end up in the progress.
      return Number.isFinite(event.progress) ? { ...now, ...HELD, ...loadedTo(event.progress) } : now;
    case 'complete':
      return now.state === 'ready' ? { ...now, running: false, completed: true } : now;
  }
}
