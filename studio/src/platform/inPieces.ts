/**
 * Runs long calculations in short pieces, so that the page can handle input in between. A calculation is a generator
 * that yields after every step.
 */
import { startTransition, useEffect, useState } from 'react';
import { nextTask } from './nextTask.ts';

export type Steps<T> = Generator<void, T, void>;

const PIECE_MS = 8;

export function atOnce<T>(steps: Steps<T>): T {
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

/** Runs a calculation in pieces. Stops with undefined once `isWanted` returns false. */
export async function inPieces<T>(steps: Steps<T>, isWanted: () => boolean = () => true): Promise<T | undefined> {
  while (isWanted()) {
    const end = performance.now() + PIECE_MS;
    do {
      const step = steps.next();
      if (step.done) return step.value;
    } while (performance.now() < end);
    await nextTask();
  }
  return undefined;
}

/**
 * Gives the result of `calculate`, and until that is ready the previous result. Memoize `calculate` by the values that
 * it reads: each new function starts a new calculation.
 */
export function useInPieces<T>(calculate: () => Steps<T>, initial: T): T {
  const [result, setResult] = useState({ value: initial });
  useEffect(() => {
    let isWanted = true;
    const run = async () => {
      const value = await inPieces(calculate(), () => isWanted);
      // Undefined may also be a calculation's result, so only `isWanted` tells whether it was dropped.
      const show = () => setResult((last) => (Object.is(last.value, value) ? last : { value: value as T }));
      if (isWanted) startTransition(show);
    };
    void run();
    return () => void (isWanted = false);
  }, [calculate]);
  return result.value;
}
