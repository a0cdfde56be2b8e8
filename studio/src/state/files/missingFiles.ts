/** Remembers missing files that views want to show, as on an unplugged drive, and notices their return. */
import { useEffect, useState } from 'react';
import { logicalAssetPath } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { isFullAddress } from '../export/mediaBindings.ts';
import { localPathOf } from '../saving/projectFileUrl.ts';

/** The missing files, by full path. */
const missing = new Set<string>();
/** Counts up whenever missing files are back. */
export const fileReturns = createSignalStore(0);
/** Counts up whenever something has changed in the project's folder. */
const folderChanges = createSignalStore(0);

const isThere = async (path: string): Promise<boolean> =>
  (await globalThis.vantoroDesktop?.project.pathExists(path).catch(() => false)) ?? true;

export async function findMissingFiles(projectRoot: string, paths: readonly string[]): Promise<string[]> {
  const found = await Promise.all(paths.map((path) => isThere(`${projectRoot}/${path}`)));
  return paths.filter((_, index) => !found[index]);
}

/** Counts the referenced project files that don't exist. Web addresses are ignored. */
export async function countMissingFiles(projectRoot: string, references: Iterable<string>): Promise<number> {
  const files = new Set([...references].map(logicalAssetPath).filter((path) => !isFullAddress(path)));
  return (await findMissingFiles(projectRoot, [...files])).length;
}

/** Remembers the file if it is missing. A file that exists but can't be shown isn't waited for. */
async function awaitReturn(address: string): Promise<void> {
  const path = localPathOf(address);
  if (path && !(await isThere(path))) missing.add(path);
}

/** Checks which missing files are back. Call it after a change in the project's folder. */
export async function noticeReturnedFiles(): Promise<void> {
  folderChanges.set((count) => count + 1);
  const found = await Promise.all([...missing].map(async (path) => (await isThere(path)) && missing.delete(path)));
  if (found.includes(true)) fileReturns.set((count) => count + 1);
}

/**
 * Returns whether the media at this address failed to load, and a handler for its error event. When missing files are
 * back, the view tries again.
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

/** Whether the file is missing. For views that may draw a cover instead, and so get no load error. */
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
