import { useEffect } from 'react';
import { type PloqSnapshot, withoutSources } from '#schema';
import { useAuth } from '#studio/auth/session/context.ts';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { clearBrowserPloqSidecars } from '../bundle/sidecars.ts';
import { registerSaveRetryHandler, setSaveStatus } from '../saving/saveStatus.ts';
import { BrowserWorks } from './browserWorks.ts';
import { openDocument, useShownWork } from './openWork.ts';

const PUBLISH_DELAY_MS = 300;

/** The works in a plain browser, which has no project folders. */
export const browserWorks = new BrowserWorks(openDocument, {
  loadPloqBundle: async (file) => (await import('../bundle/unpack.ts')).loadPloqBundle(file),
  clearSidecars: clearBrowserPloqSidecars,
  warnOfMemory: () =>
    notify(
      'warning',
      translate('save.memory_only', '此浏览器无法保存作品，关闭页面后作品会丢失。离开前请用「导出」下载作品包。'),
      { duration: Infinity },
    ),
  setSaveStatus,
});

/** Opens the stored work in a plain browser, and reports edits to the debug bench. Call it once in each window. */
export function usePloqProject(): void {
  const userId = useAuth().user?.userId;
  useEffect(() => {
    if (!userId || isDesktopRuntime()) return undefined;
    registerSaveRetryHandler(browserWorks.flush);
    return browserWorks.signIn(userId);
  }, [userId]);
  usePublishedStory(useShownWork());
}

/** Gives the edited work to the debug bench. Changes are announced, but the work is sent only on request. */
function usePublishedStory(snapshot: PloqSnapshot | null): void {
  useEffect(() => {
    const server = globalThis.vantoroDesktop?.extDebugServer;
    if (!server) return undefined;
    const revision = crypto.randomUUID();
    const timer = setTimeout(() => server.announceStory(snapshot && revision), PUBLISH_DELAY_MS);
    const stopAnswering = server.onStoryWanted(() => {
      const runtimeExtensions = snapshot?.runtimeExtensions?.map(withoutSources);
      server.publishStory({ snapshot: snapshot && { ...snapshot, runtimeExtensions }, revision });
    });
    return () => {
      clearTimeout(timer);
      stopAnswering();
    };
  }, [snapshot]);
}
