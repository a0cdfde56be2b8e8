/*
 * Draws a side pane with three tabs that work on one shared set of extension lists. Until
 * `useExtensionLists` yields a value, the pane shows a loading panel and no refresh button. A
 * refresh takes two paths: the lists are asked to read again, and a counter changes the
 * `backendReading` string. That string goes to the market and publishing tabs, while the installed
 * tab works from the lists and the built-in items.
 */
import { CloudUpload, Layers, RefreshCw, Store } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useSignedInUserId } from '#studio/auth/template-service/eligibility.ts';
import { LoadingPanel } from '#studio/components/EmptyPanel.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getBuiltinExtensions } from './builtinCards.ts';
import { ExtensionsInstalledTab } from './installed/ExtensionsInstalledTab.tsx';
import { ExtensionsMarketplaceTab } from './marketplace/ExtensionsMarketplaceTab.tsx';
import { ExtensionsPublishTab } from './publishing/ExtensionsPublishTab.tsx';
import { type ExtensionLists, useExtensionLists } from './useExtensionLists.ts';

/** Where the author finds, installs, creates and publishes extensions. */
export function ExtensionsPane() {
  const { t } = useLanguage();
  const lists = useExtensionLists();
  const [refreshes, setRefreshes] = useState(0);
  // Serves purely as a value to compare: it changes with the user or the count, for instance from
  // `u1:0` to `u1:1`. A missing user id becomes text like any other value.
  const backendReading = `${useSignedInUserId()}:${refreshes}`;
  const refresh = () => {
    setRefreshes(refreshes + 1);
    // The button exists only while there are lists, so the optional chaining is there for the
    // type.
    void lists?.refresh();
  };
  return (
    <div className="side-pane">
      <header className="side-pane-head pr-2">
        <h2 className="flex-1">{t('left_sidebar.extensions.section_title', '扩展')}</h2>
        {lists && (
          <IconButton label={t('common.refresh', '刷新')} onClick={refresh}>
            <RefreshCw />
          </IconButton>
        )}
      </header>
      {lists ? (
        <ExtensionTabs lists={lists} backendReading={backendReading} />
      ) : (
        <LoadingPanel>{t('left_sidebar.resources.loading', '读取中…')}</LoadingPanel>
      )}
    </div>
  );
}

/**
 * Shows the three tabs. Data from the backend is read again when `backendReading` changes: with the user, and at the
 * refresh button.
 */
function ExtensionTabs({ lists, backendReading }: { lists: ExtensionLists; backendReading: string }) {
  const { t } = useLanguage();
  // Held in this component, so the choice falls back to the market if the lists become unavailable
  // and the tabs unmount.
  const [tab, setTab] = useState<'market' | 'publish' | 'installed'>('market');
  // Keeps the same array between renders until `t` changes.
  const builtinItems = useMemo(() => getBuiltinExtensions(t), [t]);
  // The market tab gets these ids as the installed ones, so built-in extensions and those in
  // development count as installed there. Carried ones are left out here but are added in the
  // badge: 2 built-in, 3 installed, 1 in development and 1 carried give 6 ids and a badge of 7.
  const ids = [...builtinItems, ...lists.installed, ...lists.devItems].map(({ manifest }) => manifest.id);
  const installedLabel = (
    <>
      {t('extensions.tab_installed', '已安装')}
      <span className="studio-badge">{ids.length + lists.carried.length}</span>
    </>
  );
  // The body is keyed by the tab, so each switch mounts a new element: the scroll position starts
  // afresh, and state held inside the tab that was left is lost.
  return (
    <>
      <SegmentedControl
        className="extension-tabs"
        options={[
          { value: 'market', label: t('extensions.tab_market', '扩展商城'), icon: <Store /> },
          { value: 'publish', label: t('extensions.tab_publish', '我的发布'), icon: <CloudUpload /> },
          { value: 'installed', label: installedLabel, icon: <Layers /> },
        ]}
        value={tab}
        onChange={setTab}
      />
      <div key={tab} className="side-pane-body extension-tab">
        {tab === 'market' && (
          <ExtensionsMarketplaceTab
            backendReading={backendReading}
            installedIds={ids}
            onRefreshInstalled={lists.refresh}
            onSwitchTab={setTab}
          />
        )}
        {tab === 'publish' && <ExtensionsPublishTab lists={lists} backendReading={backendReading} />}
        {tab === 'installed' && <ExtensionsInstalledTab lists={lists} builtinItems={builtinItems} />}
      </div>
    </>
  );
}
