/*
 * Turns the signal store of browser works into menu rows that carry their own run callback instead
 * of a command id. The row of the open work is the one that gets the check mark.
 */
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { browserWorks } from '#studio/state/document/usePloqProject.ts';
import type { MenuEntry } from './menuEntries.ts';

/** Menu entries for the works stored in a plain browser, the latest first. No start page lists them there. */
export function useStoredWorks(open: (bundleId: string) => void): MenuEntry[] {
  const { t, lang } = useLanguage();
  const { recentProjects } = useSignalStore(browserWorks.state);
  const openId = useWork(({ main }) => main.meta.bundleId);
  // Keeps the store's order. A title of spaces only trims to an empty text and gets the untitled
  // label.
  return recentProjects.map(({ bundleId, snapshot, importedAt }) => ({
    id: `stored-work.${bundleId}`,
    label: snapshot.main.meta.title.trim() || t('topbar.untitled_project', '未命名作品'),
    hint: new Date(importedAt).toLocaleString(lang, { dateStyle: 'medium', timeStyle: 'short' }),
    checked: bundleId === openId,
    // Picking the work that is already open does nothing.
    run: () => {
      if (bundleId !== openId) open(bundleId);
    },
  }));
}
