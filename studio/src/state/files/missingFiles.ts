/** Files that views wanted to show while they were away, as on an unplugged drive. */
import { useEffect, useState } from 'react';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { localPathOf } from '../saving/projectFileUrl.ts';

/** By their full paths. */
const missing = new Set<string>();
/** Rises when some of them are back. */
export const fileReturns = createSignalStore(0);

const isThere = async (path: string): Promise<boolean> =>
  (await globalThis.vantoroDesktop?.project.pathExists(path).catch(() => false)) ?? true;

/** What is there but can't be shown is not waited for. */
async function awaitReturn(address: string): Promise<void> {
  const path = localPathOf(address);
  if (path && !(await isThere(path))) missing.add(path);
}

/** To be asked when something has changed in the project's folder. */
export async function noticeReturnedFiles(): Promise<void> {
  const found = await Promise.all([...missing].map(async (path) => (await isThere(path)) && missing.delete(path)));
  if (found.includes(true)) fileReturns.set((count) => count + 1);
}

/** For a picture or film with this address: whether it failed to load, and what is to hear of that. It is tried again later. */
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
