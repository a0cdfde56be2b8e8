/** Binds an execution context to one open work, for the agent, outside clients, extensions and the studio. */
import { useMemo } from 'react';
import type { PloqSnapshot } from '#schema';
import { type OpenWork, useOpenWork, useWork } from '../document/openWork.ts';
import { shareUnchanged, withPatch } from '../edits/records.ts';
import { getView } from '../view/viewState.ts';
import type { StudioExecutionContext } from './executionContext.ts';
import { createStudioFsBridge } from './projectFiles.ts';
import { StudioApiError } from './studioApi.ts';

function requireSnapshot(getSnapshot: () => PloqSnapshot | null | undefined): PloqSnapshot {
  const snapshot = getSnapshot();
  if (!snapshot) throw new StudioApiError('NO_ACTIVE_SNAPSHOT', '当前没有打开的作品快照，无法执行该操作');
  return snapshot;
}

export interface ExecutionContextOptions
  extends
    Pick<StudioExecutionContext, 'caller'>,
    Partial<Pick<StudioExecutionContext, 'fs' | 'agentModelKey' | 'signal' | 'getActiveChapterIndex'>> {
  onLog?: StudioExecutionContext['log'];
}

/** Binds the context to a work. Once the work is closed, reading or editing it throws. */
export function createStudioExecutionContext(work: OpenWork, options: ExecutionContextOptions): StudioExecutionContext {
  const { onLog, ...given } = options;
  const projectRoot = work.projectRoot ?? '';
  const getSnapshot = () => requireSnapshot(() => work.current);
  const edit: StudioExecutionContext['edit'] = (change, meta) => {
    getSnapshot();
    // An operation that changes nothing leaves no undo step.
    work.edit(
      (latest) => {
        const next = change(latest);
        return next && shareUnchanged(latest, next);
      },
      { undo: given.caller.source === 'agent' ? 'others' : undefined, ...meta },
    );
  };
  return {
    projectRoot,
    getSnapshot,
    edit,
    commitSnapshotPatch: (updater, meta) => edit((latest) => withPatch(latest, updater), meta),
    getActiveChapterIndex: () => getView().selectedChapterIndex,
    ...given,
    fs: given.fs ?? createStudioFsBridge(projectRoot),
    log: (level, message, detail) => onLog?.(level, message, detail),
  };
}

/** The context in which the studio's own views run operations; null while no work is open. */
export function useUiExecutionContext(): StudioExecutionContext | null {
  const work = useOpenWork();
  const isOpen = useWork(() => true);
  return useMemo(
    () => (isOpen ? createStudioExecutionContext(work, { caller: { source: 'ui' } }) : null),
    [work, isOpen],
  );
}
