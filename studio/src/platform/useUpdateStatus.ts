import { useEffect, useState } from 'react';
import type { UpdateStatus } from './desktopBridge.ts';

/** Looks for a newer studio once, and follows how its download goes. */
export function useUpdateStatus(): UpdateStatus | null {
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  useEffect(() => {
    const desktop = globalThis.vantoroDesktop;
    const unsubscribe = desktop?.onUpdateStatus(setStatus);
    // The status carries the result.
    desktop?.checkForUpdate().catch(() => undefined);
    return unsubscribe;
  }, []);
  return status;
}
