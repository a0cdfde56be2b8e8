import { useState } from 'react';
import { notify } from '#studio/components/notice.tsx';

/** Runs a button's backend request. Disable the buttons while `busy`, or a double click could move credits twice. */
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
