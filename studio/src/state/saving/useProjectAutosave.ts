import { useEffect, useEffectEvent } from 'react';
import type { PloqSnapshot } from '#schema';
import { projectSaveController } from './saveController.ts';
import { bindProjectSaveInput } from './textInput.ts';

/** Saves the open work as it changes. */
export function useProjectAutosave(
  desktopMode: boolean,
  projectRoot: string | null,
  snapshot: PloqSnapshot | null,
): void {
  const snapshotIn = useEffectEvent((root: string) => (root === projectRoot ? snapshot : null));

  useEffect(() => {
    if (!desktopMode || !projectRoot) return;
    return bindProjectSaveInput({
      document,
      controller: projectSaveController,
      projectRoot,
      getSnapshot: () => snapshotIn(projectRoot),
      // The save status tells of it.
      onError: () => undefined,
    });
  }, [desktopMode, projectRoot]);

  useEffect(() => {
    if (desktopMode && projectRoot && snapshot) projectSaveController.schedule(projectRoot, snapshot);
  }, [desktopMode, projectRoot, snapshot]);
}
