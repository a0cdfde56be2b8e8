import { useEffect } from 'react';
import { computeStoryRevision } from '#core';
import type { PloqSnapshot } from '#schema';
import { useAuth } from '#studio/auth/session/index.ts';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { clearBrowserPloqSidecars } from '../bundle/sidecars.ts';
import { registerSaveRetryHandler, setSaveStatus } from '../saving/saveStatus.ts';
import { BrowserWorks } from './browserWorks.ts';
import { openDocument, useShownWork } from './openWork.ts';

const PUBLISH_DELAY_MS = 300;

/** Where works are kept in a plain browser, which has no project folders. */
export const browserWorks = new BrowserWorks(openDocument, {
  loadPloqBundle: async (file) => (await import('../bundle/unpack.ts')).loadPloqBundle(file),
  clearSidecars: clearBrowserPloqSidecars,
  setSaveStatus,
});

/** Mounted once in each window: opens the user's work in a plain browser, and publishes the open one. */
export function usePloqProject(): void {
  const userId = useAuth().user?.userId;
  useEffect(() => {
    if (!userId || isDesktopRuntime()) return undefined;
    registerSaveRetryHandler(browserWorks.flush);
    return browserWorks.signIn(userId);
  }, [userId]);
  usePublishedStory(useShownWork());
}

/** Extension developers see the work as it is being edited. It is sent whole, so only while their server runs. */
function usePublishedStory(snapshot: PloqSnapshot | null): void {
  useEffect(() => {
    const server = globalThis.vantoroDesktop?.extDebugServer;
    if (!snapshot || !server) return undefined;
    const publish = async () => {
      const info = await server.getInfo().catch(() => null);
      if (info) server.publishStory({ snapshot, revision: computeStoryRevision(snapshot) });
    };
    const timer = setTimeout(() => void publish(), PUBLISH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [snapshot]);
}
