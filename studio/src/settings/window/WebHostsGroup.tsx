/*
 * Reads the works and their allowed hosts from the desktop bridge and shows a row for each pair of
 * work and host. A withdrawal goes to the bridge and then raises a counter, which makes the effect
 * read the list again. The rows are thus never edited locally.
 */
import { Globe } from 'lucide-react';
import { useEffect, useState } from 'react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { notify } from '#studio/components/notice.tsx';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { WorkHosts } from '#studio/platform/desktopBridge.ts';

/** Lists the web hosts that the author has allowed. Each permission can be withdrawn. */
export function WebHostsGroup() {
  const { t } = useLanguage();
  const [works, setWorks] = useState<WorkHosts[]>([]);
  const [changes, setChanges] = useState(0);
  useEffect(() => {
    // If reading fails, the error is shown and the list from the last successful read stays in
    // place.
    const show = (error: Error) => notify('error', error);
    void globalThis.vantoroDesktop?.listWebHosts().then(setWorks, show);
  }, [changes]);

  async function takeBack(folder: string, host: string): Promise<void> {
    try {
      await globalThis.vantoroDesktop?.forgetWebHost(folder, host);
    } catch (error) {
      notify('error', error as Error);
    }
    // This runs after a failure too, so that the list is read again whatever happened. The
    // functional update counts both of two withdrawals that overlap.
    setChanges((count) => count + 1);
  }

  // The group is hidden until the list has arrived, and for good where there is no desktop bridge.
  if (works.length === 0) return null;
  return (
    <SettingsGroup title={t('settings.web_hosts.title', '允许作品访问的网站')}>
      {works.flatMap(({ folder, workId, hosts }) =>
        hosts.map((host) => (
          <SettingsRow
            key={`${folder} ${workId} ${host}`}
            title={host}
            desc={folder || t('settings.web_hosts.start_page', '开始页')}
            control={
              <StudioButton onClick={onFirstClick(() => takeBack(folder, host))}>
                <Globe />
                {t('settings.web_hosts.take_back', '撤回')}
              </StudioButton>
            }
          />
        )),
      )}
    </SettingsGroup>
  );
}
