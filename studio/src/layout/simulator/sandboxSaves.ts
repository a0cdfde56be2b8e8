/** The scope under which players keep a work's saves, and the author's request to delete them. */
import type { PloqSnapshot } from '#schema';

export const saveScopeOf = ({ main, chapters }: PloqSnapshot): string =>
  main.meta.bundleId || chapters[0]?.unitId || 'default';

const scopesToClear = new Set<string>();

/** Notes that the player has to delete the work's saves before it plays the work the next time. */
export const requestSandboxSaveClear = (scope: string): void => void scopesToClear.add(scope);

/** Tells whether there is a request, and removes it so that it counts once. */
export const consumeSandboxSaveClear = (scope: string): boolean => scopesToClear.delete(scope);

const FORMER_SAVES = /^brimvale_simulator_saves_(v2|cleared)_/;

/** Deletes the saves that earlier versions kept in the studio's own storage. */
export function removeFormerSaves(): void {
  try {
    for (const key of Object.keys(localStorage)) if (FORMER_SAVES.test(key)) localStorage.removeItem(key);
  } catch {
    // If the storage is blocked, it holds no saves.
  }
}
