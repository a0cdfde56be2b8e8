import { useState } from 'react';
import { notify } from '#studio/components/notice.tsx';

/** Runs what a button asks of the backend. While it is busy the buttons rest: a double click must not move credits twice. */
export function useAction() {
  const [busy, setBusy] = useState(false);
  function run(action: () => Promise<void>): void {
    setBusy(true);
    void action()
      .catch((error: Error) => notify('error', error))
      .finally(() => setBusy(false));
  }
  return { busy, run };
}
