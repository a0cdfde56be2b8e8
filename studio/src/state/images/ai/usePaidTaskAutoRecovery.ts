import { useEffect } from 'react';

/** Stores paid layers in the opened project if no project has received them yet. */
export function usePaidTaskAutoRecovery(projectRoot: string | null): void {
  useEffect(() => {
    if (projectRoot) void import('./recovery.ts').then(({ recoverPendingTasks }) => recoverPendingTasks(projectRoot));
  }, [projectRoot]);
}
