/*
 * Holds the end of the wait as a clock time and works out the seconds left from it on each tick. A
 * deadline of 0 means that no countdown runs.
 */
import { useCallback, useEffect, useState } from 'react';

const TICK_MS = 500;

/** Counts down whole seconds by the clock, so time also passes while the computer sleeps. */
export function useCountdown() {
  const [deadline, setDeadline] = useState(0);
  const [remaining, setRemaining] = useState(0);

  useEffect(() => {
    if (deadline === 0) return undefined;
    const timer = setInterval(() => {
      const left = secondsUntil(deadline);
      setRemaining(left);
      if (left === 0) setDeadline(0);
    }, TICK_MS);
    return () => clearInterval(timer);
  }, [deadline]);

  const start = useCallback((seconds: number) => {
    const wait = Math.max(seconds, 0);
    // A wait of 0 makes the deadline 0, which ends the timer through the effect's cleanup.
    setDeadline(wait && Date.now() + wait * 1000);
    setRemaining(Math.ceil(wait));
  }, []);
  const reset = useCallback(() => start(0), [start]);
  return { remaining, start, reset };
}

const secondsUntil = (deadline: number) => Math.max(0, Math.ceil((deadline - Date.now()) / 1000));
