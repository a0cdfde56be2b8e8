/** Reads the start page's lists from the main process: the recent works and the trash. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { RecentProject, TrashedProject } from '#studio/platform/desktopBridge.ts';
import { TEMPLATE_DRAFT_CREATED_EVENT } from '#studio/state/downloads/cloudDrafts.ts';
import { preloadCloudDraftManifest } from '#studio/state/saving/projectFolder.ts';

/** While a list is read again, the loading text appears only after this time. */
const SLOW_LOAD_MS = 150;
/** When to check unreachable folders again: a sleeping disk needs some seconds, and a network may return. */
const LOOK_AGAIN_MS = 5000;

interface ProjectList<Entry> {
  entries: readonly Entry[];
  /** "first" until the first answer, "slow" while a later request takes long. */
  loading: 'first' | 'slow' | null;
  refresh: () => Promise<void>;
}

function useProjectList<Entry>(read: () => Promise<Entry[]>): ProjectList<Entry> {
  const [entries, setEntries] = useState<readonly Entry[]>([]);
  const [loading, setLoading] = useState<ProjectList<Entry>['loading']>('first');
  const newestRequest = useRef(0);

  const refresh = useCallback(async () => {
    const request = (newestRequest.current += 1);
    // An older answer may still contain a work that was removed since.
    const isNewest = () => request === newestRequest.current;
    const slowTimer = setTimeout(() => isNewest() && setLoading((now) => now ?? 'slow'), SLOW_LOAD_MS);
    // If reading fails, the list stays as it was.
    const answer = await read().catch(() => null);
    clearTimeout(slowTimer);
    if (!isNewest()) return;
    if (answer) setEntries(answer);
    setLoading(null);
  }, [read]);

  return { entries, loading, refresh };
}

async function readRecent(): Promise<RecentProject[]> {
  const recent = (await globalThis.vantoroDesktop?.project.getRecent()) ?? [];
  const reachable = recent.filter(({ isUnreachable }) => !isUnreachable);
  void preloadCloudDraftManifest(reachable.map(({ path }) => path)).catch(() => undefined);
  return recent;
}

const readTrashed = async (): Promise<TrashedProject[]> =>
  (await globalThis.vantoroDesktop?.project.getTrashed()) ?? [];

export function useRecentProjects(): ProjectList<RecentProject> {
  const list = useProjectList(readRecent);
  const { entries, refresh } = list;
  useEffect(() => {
    if (!entries.some(({ isUnreachable }) => isUnreachable)) return undefined;
    const timer = setTimeout(() => void refresh(), LOOK_AGAIN_MS);
    return () => clearTimeout(timer);
  }, [entries, refresh]);
  return list;
}
export const useTrashedProjects = () => useProjectList(readTrashed);

/** Refreshes the recent works when a draft was made from a template, or a cloud draft was fully downloaded. */
export function useWelcomeRecentRefresh(refreshRecent: () => Promise<void>): void {
  useEffect(() => {
    const refresh = () => void refreshRecent();
    window.addEventListener(TEMPLATE_DRAFT_CREATED_EVENT, refresh);
    return () => window.removeEventListener(TEMPLATE_DRAFT_CREATED_EVENT, refresh);
  }, [refreshRecent]);
}
