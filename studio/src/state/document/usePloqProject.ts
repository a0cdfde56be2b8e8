import { useEffect, useState, useSyncExternalStore } from 'react';
import { computeStoryRevision } from '#core';
import type { PloqSnapshot } from '#schema';
import { agentTaskActiveStore } from '#studio/agent/taskActivity.ts';
import { clearBrowserPloqSidecars, isDesktopRuntime } from '#studio/auth/bundleFiles.ts';
import { useAuth } from '#studio/auth/session/index.ts';
import { useSignalStore } from '#studio/extensibility/signals/signalStore.ts';
import { registerSaveRetryHandler, setSaveStatus } from '#studio/state/saving/saveStatus.ts';
import { BrowserWorks, type BrowserWorksState } from './browserWorks.ts';
import { type DocumentRef, type DocumentView, OpenDocument, type UpdateSnapshot } from './openDocument.ts';

const PUBLISH_DELAY_MS = 300;

export interface PloqProject
  extends
    DocumentView,
    BrowserWorksState,
    Pick<BrowserWorks, 'loadBundleFromBrowser' | 'loadFromRecent' | 'clearProject' | 'refreshRecent'> {
  updateSnapshot: UpdateSnapshot;
  /** For everything that edits, saves or closes the work: `snapshot` is what is shown, and lags behind. */
  snapshotRef: DocumentRef;
}

function createProject() {
  const document = new OpenDocument();
  const works = new BrowserWorks(document, {
    loadPloqBundle: async (file) => (await import('../bundle/unpack.ts')).loadPloqBundle(file),
    clearSidecars: clearBrowserPloqSidecars,
    setSaveStatus,
  });
  return { document, works };
}

/** The open work of this window. */
export function usePloqProject(): PloqProject {
  const [{ document, works }] = useState(createProject);
  const view = useSyncExternalStore(document.subscribe, document.getView);
  const worksState = useSignalStore(works.state);
  const userId = useAuth().user?.userId;

  useEffect(() => {
    if (!userId || isDesktopRuntime()) return undefined;
    registerSaveRetryHandler(works.flush);
    return works.signIn(userId);
  }, [userId, works]);

  useEffect(() => {
    const follow = () => document.setAgentActive(agentTaskActiveStore.get() > 0);
    follow();
    return agentTaskActiveStore.subscribe(follow);
  }, [document]);

  useEffect(() => () => document.dispose(), [document]);
  usePublishedStory(view.snapshot);

  const { loadBundleFromBrowser, loadFromRecent, clearProject, refreshRecent } = works;
  return {
    ...view,
    ...worksState,
    loadBundleFromBrowser,
    loadFromRecent,
    clearProject,
    refreshRecent,
    updateSnapshot: document.updateSnapshot,
    snapshotRef: document,
  };
}

/** Extension developers see the work as it is being edited. It is sent whole, so only while their server runs. */
function usePublishedStory(snapshot: PloqSnapshot | null): void {
  useEffect(() => {
    const server = globalThis.vantoroDesktop?.extDebugServer;
    if (!snapshot || !server?.publishStory) return undefined;
    const publish = async () => {
      const info = await server.getInfo().catch(() => null);
      if (info) server.publishStory({ snapshot, revision: computeStoryRevision(snapshot) });
    };
    const timer = setTimeout(() => void publish(), PUBLISH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [snapshot]);
}
