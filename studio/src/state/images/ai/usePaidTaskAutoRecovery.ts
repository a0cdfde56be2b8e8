import { useEffect } from 'react';

/** Stores paid layers that no project has received yet in the project that is opened next. */
export function usePaidTaskAutoRecovery(projectRoot: string | null): void {
  useEffect(() => {
    if (projectRoot) void import('./recovery.ts').then(({ recoverPendingTasks }) => recoverPendingTasks(projectRoot));
  }, [projectRoot]);
}
