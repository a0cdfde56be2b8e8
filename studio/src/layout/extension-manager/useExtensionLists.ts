import { useCallback, useEffect, useRef, useState } from 'react';
import { runtimeExtensionDisplayName } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { useExtensionActivationErrors } from '#studio/extensibility/host/status.ts';
import { type DevExtensionItem, listDevExtensions } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { listInstalledExtensions } from '#studio/extensibility/lifecycle/lifecycle.ts';
import { getProjectBridge, type InstalledExtension, README_FILE } from '#studio/platform/desktopBridge.ts';
import { openDocument, useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';
import { sourceText } from '#studio/state/files/extensionSources.ts';

/** An extension of any list. The manifest may lack anything but its id. */
export type ListedExtension = Pick<DevExtensionItem, 'manifest' | 'enabled'>;

/**
 * A runtime extension whose code only the work still holds: that code is neither installed nor in the project's folder
 * of extensions.
 */
export interface CarriedExtension extends ListedExtension {
  readme: string;
}

export interface ExtensionLists {
  projectRoot: string | null;
  installed: readonly InstalledExtension[];
  devItems: readonly DevExtensionItem[];
  carried: readonly CarriedExtension[];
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
      orNone(listInstalledExtensions()),
      orNone(projectRoot ? listDevExtensions(projectRoot) : undefined),
    ]);
    const carried = listCarried(installed, devItems);
    if (read === latestRead.current) setLists({ projectRoot, installed, devItems, carried });
  }, [projectRoot]);

  const activationErrors = useExtensionActivationErrors();
  // An undo or the agent may switch, add or remove an extension too, so the lists follow the work.
  const inWork = useWork((work) =>
    work.runtimeExtensions?.map(({ id, enabled, source }) => `${id}:${enabled}:${source.channel}`).join(),
  );
  useEffect(() => void refresh(), [refresh, activationErrors, inWork]);
  // Another window or program may have changed the lists too. So they are read again when the project's folder of
  // extensions changes, and when the window gets the focus.
  useEffect(() => {
    const follow = () => void refresh();
    const stopWatching = projectRoot ? getProjectBridge().onDevExtensionsDirChanged(follow) : undefined;
    addEventListener('focus', follow);
    return () => {
      stopWatching?.();
      removeEventListener('focus', follow);
    };
  }, [refresh, projectRoot]);
  return lists?.projectRoot === projectRoot ? { ...lists, refresh } : null;
}

function listCarried(installed: readonly ListedExtension[], devItems: readonly ListedExtension[]): CarriedExtension[] {
  const has = (rows: readonly ListedExtension[], id: string) =>
    rows.some(({ manifest }) => manifest.id === id && hasRuntimeManifest(manifest));
  return (openDocument.current?.runtimeExtensions ?? [])
    .filter(({ id, source }) => !has(devItems, id) && !(source.channel === 'installed' && has(installed, id)))
    .map((record) => {
      const { id, version, enabled, source } = record;
      const manifest = { id, name: runtimeExtensionDisplayName(record), version };
      return { manifest, enabled, readme: sourceText(source.files, README_FILE) ?? '' };
    });
}

/** Gives an empty list for one that can't be read, so that the other lists still show. */
async function orNone<Item>(reading: Promise<Item[]> | undefined): Promise<Item[]> {
  try {
    return (await reading) ?? [];
  } catch (error) {
    notify('error', error as Error, { id: 'extension-lists' });
    return [];
  }
}
