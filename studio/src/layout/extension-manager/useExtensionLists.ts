import { useCallback, useEffect, useRef, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { useExtensionActivationErrors } from '#studio/extensibility/host/status.ts';
import { type DevExtensionItem, listDevExtensions } from '#studio/extensibility/lifecycle/devExtensions.ts';
import type { InstalledExtension } from '#studio/platform/desktopBridge.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';

/** Installed or under development; the manifest of the latter may lack anything but its id. */
export type ListedExtension = Pick<DevExtensionItem, 'manifest' | 'enabled'>;

export interface ExtensionLists {
  projectRoot: string | null;
  installed: readonly InstalledExtension[];
  devItems: readonly DevExtensionItem[];
  refresh: () => Promise<void>;
}

/** The extensions of this user and of the open project; null until they are read. */
export function useExtensionLists(): ExtensionLists | null {
  const { projectRoot } = useOpenWork();
  const [lists, setLists] = useState<Omit<ExtensionLists, 'refresh'>>();
  const latestRead = useRef(0);
  const refresh = useCallback(async () => {
    const read = ++latestRead.current;
    const [installed, devItems] = await Promise.all([
      orNone(globalThis.vantoroDesktop?.extensions.list()),
      orNone(projectRoot ? listDevExtensions(projectRoot) : undefined),
    ]);
    if (read === latestRead.current) setLists({ projectRoot, installed, devItems });
  }, [projectRoot]);

  const activationErrors = useExtensionActivationErrors();
  // An undo or the agent may switch, add or remove an extension too.
  const inWork = useWork((work) => work.runtimeExtensions?.map(({ id, enabled }) => `${id}:${enabled}`).join());
  useEffect(() => void refresh(), [refresh, activationErrors, inWork]);
  // Another window may have changed the lists too.
  useEffect(() => {
    const follow = () => void refresh();
    addEventListener('focus', follow);
    return () => removeEventListener('focus', follow);
  }, [refresh]);
  return lists?.projectRoot === projectRoot ? { ...lists, refresh } : null;
}

/** One list that can't be read doesn't hide the others. */
async function orNone<Item>(reading: Promise<Item[]> | undefined): Promise<Item[]> {
  try {
    return (await reading) ?? [];
  } catch (error) {
    notify('error', error as Error, { id: 'extension-lists' });
    return [];
  }
}
