import { useLayoutEffect, useState } from 'react';
import {
  type AssetResolver,
  registerProjectResolver,
  setActiveProjectRoot,
  unregisterProjectResolver,
} from '../files/assetResolvers.ts';
import { resolveBrowserPloqSidecar, subscribeBrowserPloqSidecars } from '../bundle/sidecars.ts';
import { createCloudDraftResolver, isCloudDraft } from '../downloads/cloudDrafts.ts';
import { noticeReturnedFiles } from '../files/missingFiles.ts';
import { abortAndClearProjectThumbnails } from '../media/thumbnails.ts';
import { projectFileRewrites, toProjectFileUrl } from '../saving/projectFileUrl.ts';

/** Takes the place of the project folder, which a plain browser doesn't have. */
const BROWSER_SIDECAR_ROOT = '__browser_sidecar__';

/**
 * Registers the resolver that turns the open work's references into media addresses. Returns a version that changes
 * with the addresses; null until the resolver is ready.
 */
export function useProjectAssetResolvers(
  desktopMode: boolean,
  projectRoot: string | null,
): { assetResolverVersion: number | null } {
  const [resolved, setResolved] = useState({ root: null as string | null, version: 0 });
  const root = desktopMode ? projectRoot : BROWSER_SIDECAR_ROOT;

  // Runs before the screen is painted, which would otherwise be blank for a moment.
  useLayoutEffect(() => {
    if (root === null) {
      setActiveProjectRoot(null);
      return undefined;
    }
    const raiseVersion = () => setResolved(({ version }) => ({ root, version: version + 1 }));
    registerProjectResolver(root, desktopMode ? resolverOf(root) : resolveBrowserPloqSidecar);
    setActiveProjectRoot(root);
    raiseVersion();
    const stopWatching = globalThis.vantoroDesktop?.project.onDirChanged(() => void noticeReturnedFiles());
    const unsubscribe = (desktopMode ? projectFileRewrites.subscribe : subscribeBrowserPloqSidecars)(raiseVersion);
    return () => {
      stopWatching?.();
      unsubscribe();
      unregisterProjectResolver(root);
      setResolved(({ version }) => ({ root: null, version }));
      if (desktopMode) abortAndClearProjectThumbnails(root);
    };
  }, [desktopMode, root]);

  return { assetResolverVersion: resolved.root === root ? resolved.version : null };
}

function resolverOf(root: string): AssetResolver {
  return isCloudDraft(root) ? createCloudDraftResolver(root) : (path) => toProjectFileUrl(root, path);
}
