import { useEffect, useState } from 'react';
import type { UpdateStatus } from './desktopBridge.ts';

/** Checks once for a newer version of the studio, and gives the status of the check and of the download. */
export function useUpdateStatus(): UpdateStatus | null {
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  useEffect(() => {
    const desktop = globalThis.vantoroDesktop;
    const unsubscribe = desktop?.onUpdateStatus(setStatus);
    // Results and failures also arrive as a status.
    desktop?.checkForUpdate().catch(() => undefined);
    return unsubscribe;
  }, []);
  return status;
}
