/** Files that views wanted to show while they were away, as on an unplugged drive. */
import { useEffect, useState } from 'react';
import { logicalAssetPath } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { isFullAddress } from '../export/mediaBindings.ts';
import { localPathOf } from '../saving/projectFileUrl.ts';

/** By their full paths. */
const missing = new Set<string>();
/** Rises whenever missing files are back. */
export const fileReturns = createSignalStore(0);
/** Rises whenever something has changed in the project's folder. */
const folderChanges = createSignalStore(0);

const isThere = async (path: string): Promise<boolean> =>
  (await globalThis.vantoroDesktop?.project.pathExists(path).catch(() => false)) ?? true;

export async function findMissingFiles(projectRoot: string, paths: readonly string[]): Promise<string[]> {
  const found = await Promise.all(paths.map((path) => isThere(`${projectRoot}/${path}`)));
  return paths.filter((_, index) => !found[index]);
}

/** How many files of the project these references name that aren't there. Whole addresses lead elsewhere. */
export async function countMissingFiles(projectRoot: string, references: Iterable<string>): Promise<number> {
  const files = new Set([...references].map(logicalAssetPath).filter((path) => !isFullAddress(path)));
  return (await findMissingFiles(projectRoot, [...files])).length;
}

/** Notes a file that is missing. One that is there but can't be shown is not waited for. */
async function awaitReturn(address: string): Promise<void> {
  const path = localPathOf(address);
  if (path && !(await isThere(path))) missing.add(path);
}

/** Called when something has changed in the project's folder: looks which missing files are back. */
export async function noticeReturnedFiles(): Promise<void> {
  folderChanges.set((count) => count + 1);
  const found = await Promise.all([...missing].map(async (path) => (await isThere(path)) && missing.delete(path)));
  if (found.includes(true)) fileReturns.set((count) => count + 1);
}

/**
 * Whether the picture or film at this address has failed to load, and the handler for its error event. It is tried
 * again when its file is back.
 */
export function useLoadFailure(address: string): readonly [hasFailed: boolean, onError: () => void] {
  const [failed, setFailed] = useState<string | null>(null);
  if (failed !== null && failed !== address) setFailed(null);
  useEffect(() => fileReturns.subscribe(() => setFailed(null)), []);
  const onError = () => {
    setFailed(address);
    void awaitReturn(address);
  };
  return [failed === address, onError];
}

/** Whether the project has lost the file at this address, for a view that shows something else of it. */
export function useIsMissing(address: string): boolean {
  const [missing, setMissing] = useState<string | null>(null);
  useEffect(() => {
    const path = localPathOf(address);
    if (!path) return undefined;
    let isShown = true;
    const look = () => void isThere(path).then((there) => isShown && setMissing(there ? null : address));
    look();
    const stop = folderChanges.subscribe(look);
    return () => {
      isShown = false;
      stop();
    };
  }, [address]);
  return missing === address;
}
