import { useEffect } from 'react';

/** Layers that were paid for while no project waited for them come into the one that is opened next. */
export function usePaidTaskAutoRecovery(projectRoot: string | null): void {
  useEffect(() => {
    if (projectRoot) void import('./recovery.ts').then(({ recoverPendingTasks }) => recoverPendingTasks(projectRoot));
  }, [projectRoot]);
}
