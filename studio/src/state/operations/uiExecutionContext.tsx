import { createContext, type ReactNode, useContext, useMemo } from 'react';
import { StudioApiError } from './studioApi.ts';
import type { DocumentRef } from '../document/openDocument.ts';
import type { StudioExecutionContext } from './executionContext.ts';

/** What the studio's own screens work with when they run an operation on the open work. */
export type UiExecutionContext = Pick<StudioExecutionContext, 'getSnapshot' | 'commitSnapshotPatch'>;

const Context = createContext<UiExecutionContext | null>(null);

/** Null while no work is open. */
export const useUiExecutionContext = (): UiExecutionContext | null => useContext(Context);

export interface UiExecutionProviderProps {
  hasWork: boolean;
  snapshotRef: DocumentRef;
  onCommit: UiExecutionContext['commitSnapshotPatch'];
  children: ReactNode;
}

export function UiExecutionProvider({ hasWork, snapshotRef, onCommit, children }: UiExecutionProviderProps) {
  const context = useMemo<UiExecutionContext | null>(() => {
    const getSnapshot = () => {
      if (snapshotRef.current) return snapshotRef.current;
      throw new StudioApiError('NO_ACTIVE_SNAPSHOT', '请先打开作品');
    };
    return hasWork ? { getSnapshot, commitSnapshotPatch: onCommit } : null;
  }, [hasWork, snapshotRef, onCommit]);
  return <Context value={context}>{children}</Context>;
}
