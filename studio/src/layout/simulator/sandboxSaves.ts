/** What players keep of a work, and how the author has it forgotten. */
import type { PloqSnapshot } from '#schema';

export const saveScopeOf = ({ main, chapters }: PloqSnapshot): string =>
  main.meta.bundleId || chapters[0]?.unitId || 'default';

const scopesToClear = new Set<string>();

/** Asks the player to delete the work's saves before it plays the work the next time. */
export const requestSandboxSaveClear = (scope: string): void => void scopesToClear.add(scope);

/** Takes the request, so that it counts once. */
export const consumeSandboxSaveClear = (scope: string): boolean => scopesToClear.delete(scope);

const FORMER_SAVES = /^brimvale_simulator_saves_(v2|cleared)_/;

/** Earlier versions kept the saves in the studio's own storage. */
export function removeFormerSaves(): void {
  try {
    for (const key of Object.keys(localStorage)) if (FORMER_SAVES.test(key)) localStorage.removeItem(key);
  } catch {
    // A blocked storage holds no saves.
  }
}
