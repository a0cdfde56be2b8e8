/** Long calculations run in pieces, between which the page answers the author. Each is a generator that yields after every step. */
import { startTransition, useEffect, useState } from 'react';
import { nextTask } from './nextTask.ts';

export type Steps<T> = Generator<void, T, void>;

const PIECE_MS = 8;

export function atOnce<T>(steps: Steps<T>): T {
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

/** Ends without a result once nobody wants it any more. */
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

/** Until the calculation is through, the result of the one before is shown. `calculate` changes with what it reads. */
export function useInPieces<T>(calculate: () => Steps<T>, initial: T): T {
  const [result, setResult] = useState({ value: initial });
  useEffect(() => {
    let isWanted = true;
    const run = async () => {
      const value = await inPieces(calculate(), () => isWanted);
      // A calculation may also end with undefined, so `isWanted` tells whether it was dropped.
      const show = () => setResult((last) => (Object.is(last.value, value) ? last : { value: value as T }));
      if (isWanted) startTransition(show);
    };
    void run();
    return () => void (isWanted = false);
  }, [calculate]);
  return result.value;
}
