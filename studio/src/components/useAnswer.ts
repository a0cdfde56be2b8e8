import { useEffect, useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';

/** Sends a request and returns its value or error. Memoize `ask`, since a new function sends the request again. */
export function useAnswer<T>(ask: () => Promise<T>): { value?: T; error?: string; askAgain: () => void } {
  const [round, setRound] = useState(0);
  const [answer, setAnswer] = useState<{ ask: unknown; round: number; value?: T; error?: string }>();
  useEffect(() => {
    let isWanted = true;
    const take = (said: { value: T } | { error: string }) => isWanted && setAnswer({ ask, round, ...said });
    ask().then(
      (value) => take({ value }),
      (error: unknown) => take({ error: errorText(error) }),
    );
    return () => void (isWanted = false);
  }, [ask, round]);
  const current = answer?.ask === ask && answer.round === round ? answer : undefined;
  return { ...current, askAgain: () => setRound(round + 1) };
}
