import type { RuntimeVueViewProps } from 'vts-runtime-sdk';
import type { Caller } from '../sdk/caller.ts';

type GameClock = RuntimeVueViewProps['gameClock'];
type Tick = Parameters<Parameters<GameClock['onTick']>[0]>[0];

/** The longest time step of a view. After a stall or a while in the background, the view goes on from where it was. */
const LONGEST_FRAME_SEC = 0.25;

/** Starts the clock of one view, which counts from its mounting and stops when the view is unmounted. */
export function startClock(caller: Caller, isRunning: () => boolean, onError: (error: unknown) => void): GameClock {
  const { player } = caller.activation;
  const listeners = new Set<(tick: Tick) => void>();
  const mountedAt = performance.now();
  let last = mountedAt;
  let [activeTime, delta] = [0, 0];

  const clock: GameClock = {
    get active() {
      return isRunning() && !document.hidden;
    },
    get activeTime() {
      return activeTime;
    },
    get totalTime() {
      return (performance.now() - mountedAt) / 1000;
    },
    get videoTime() {
      return player.videoTime;
    },
    get delta() {
      return delta;
    },
    frame: (fps) => Math.floor(activeTime * fps),
    frameProgress: (fps) => (activeTime * fps) % 1,
    onTick(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };

  function tick(now: number): void {
    const { active, totalTime, videoTime } = clock;
    delta = active ? Math.min(LONGEST_FRAME_SEC, Math.max(0, now - last) / 1000) : 0;
    activeTime += delta;
    last = now;
    for (const listener of listeners) {
      try {
        listener({ activeTime, totalTime, videoTime, delta, active });
      } catch (error) {
        listeners.delete(listener);
        onError(error);
      }
    }
  }

  caller.subscribe((tell) => {
    let request = requestAnimationFrame(function frame(now) {
      request = requestAnimationFrame(frame);
      tell(now);
    });
    return () => cancelAnimationFrame(request);
  }, tick);
  return clock;
}
