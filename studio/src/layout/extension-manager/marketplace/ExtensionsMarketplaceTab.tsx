/*
 * Shows the community marketplace: filters on top, and below them placeholders, a failure, an
 * empty state or the cards. The filters are one state object that the listing hook takes as its
 * query, so each replacement of that object starts a new read, and retrying works the same way.
 * Installing runs from a card through the desktop store to a refresh of the installed list, then a
 * simulator reload and a notice. While that runs, the package's id sits in a local list that makes
 * its card look installed.
 */
import { CloudOff, PackageOpen, RefreshCw, SearchX, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { EXTENSION_SLOT_TAGS } from '#schema';
import { EmptyPanel } from '#studio/components/EmptyPanel.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { reloadInstalledExtension } from '#studio/extensibility/lifecycle/lifecycle.ts';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import { displayManifest } from '../builtinCards.ts';
import { SlotTagBadges, SlotTagChips } from '../SlotTags.tsx';
import {
  downloadMarketplacePackage,
  type MarketplaceCategory,
  type MarketplacePackage,
  type MarketplaceQuery,
} from './marketplaceApi.ts';
import { MarketplaceCard } from './MarketplaceCard.tsx';
import { useMarketplaceCategories, useMarketplaceListing } from './useMarketplace.ts';

interface ExtensionsMarketplaceTabProps {
  /**
   * Passed on to both marketplace hooks, which read again when it changes.
   */
  backendReading: string;
  /** The ids of the built-in, the installed and the project's own extensions. */
  installedIds: readonly string[];
  /**
   * Awaited before an install counts as finished; a rejection is reported like a failed install.
   */
  onRefreshInstalled: () => Promise<void>;
  onSwitchTab: (tab: 'publish' | 'installed') => void;
}

/**
 * With each field required, the controls and the emptiness check below need no handling of
 * undefined.
 */
type Filters = Required<MarketplaceQuery>;
/**
 * The request function falls back to 'any', so 'all' has to be given here. No control changes it,
 * and it is sent only when two or more slots are chosen.
 */
const NO_FILTERS: Filters = { slots: [], slotMode: 'all', category: 'all', keyword: '' };

export function ExtensionsMarketplaceTab(props: ExtensionsMarketplaceTabProps) {
  const { t } = useLanguage();
  const [filters, setFilters] = useState(NO_FILTERS);
  const categories = useMarketplaceCategories(props.backendReading);
  // The hook compares queries by identity. State keeps one object between renders; an object built
  // inline here would be a new query on each render, and the listing would stay null.
  const listing = useMarketplaceListing(filters, props.backendReading);
  const [installingIds, setInstallingIds] = useState<readonly string[]>([]);

  async function handleInstallPackage(pkg: MarketplacePackage) {
    // Installs of several packages can overlap, so both updates work from the latest list. Writing
    // back the array seen at render time could drop another package's id.
    setInstallingIds((ids) => [...ids, pkg.id]);
    // The failure is handled here, so the next line runs after success and failure alike, and a
    // failed package can be tried again.
    await installPackage(pkg, props.onRefreshInstalled).catch((error: Error) => notify('error', error));
    setInstallingIds((ids) => ids.filter((id) => id !== pkg.id));
  }

  function drawListing() {
    // Null also covers the typing pause: as soon as a filter changes, the old answer belongs to
    // another query and the placeholders return.
    if (!listing) return [0, 1, 2].map((key) => <div key={key} className="extension-card is-waiting" aria-busy />);
    // The copy has equal fields but a new identity, which makes the hook ask again. Setting the
    // same object would change nothing.
    if ('error' in listing) return <ReadFailure message={listing.error} onRetry={() => setFilters({ ...filters })} />;
    if (listing.packages.length === 0) {
      // Trimmed because the request trims too: a keyword of two spaces is never sent, so an empty
      // answer then means an empty marketplace, not a failed search.
      const isFiltered = filters.slots.length > 0 || filters.category !== 'all' || filters.keyword.trim() !== '';
      return isFiltered ? <NoMatch onClear={() => setFilters({ ...NO_FILTERS })} /> : <EmptyMarketplace {...props} />;
    }
    // A category id that isn't among the categories read, or a failed read of them, leaves the
    // name undefined, and the card drops that badge. The detail dialog goes by the installed ids
    // alone, so a package still being installed opens as a preview.
    return (
      <>
        <p className="extension-banner">
          <Sparkles />
          {t('extensions.market.banner', '官方能力已内置；这里只展示社区投稿并通过审核的扩展。')}
        </p>
        {listing.packages.map((pkg) => (
          <MarketplaceCard
            key={pkg.id}
            pkg={pkg}
            categoryName={categories.find(({ id }) => id === pkg.category)?.name}
            isInstalled={props.installedIds.includes(pkg.id) || installingIds.includes(pkg.id)}
            onOpenDetail={() => openMarketplaceDetail(pkg, !props.installedIds.includes(pkg.id))}
            onInstall={() => void handleInstallPackage(pkg)}
          />
        ))}
      </>
    );
  }

  // The filter bar is drawn in every state of the listing, so the search field stays in place
  // while results are replaced by placeholders.
  return (
    <>
      <FilterBar filters={filters} categories={categories} onChange={(patch) => setFilters({ ...filters, ...patch })} />
      {drawListing()}
    </>
  );
}

/**
 * Throws at the first step that fails, leaving the later ones undone; the caller turns the error
 * into a notice. Only the activation in the middle may fail without stopping the rest.
 */
async function installPackage({ id, name }: MarketplacePackage, onInstalled: () => Promise<void>) {
  // Absent outside the desktop app. Checked first, so no download address is requested where
  // nothing can be installed.
  const store = globalThis.vantoroDesktop?.extensions;
  if (!store) throw new Error(translate('extensions.market.desktop_only', '当前环境不支持安装扩展（仅桌面端可用）。'));
  const { downloadUrl, sha256 } = await downloadMarketplacePackage(id);
  // Refuses a package with another extension's id.
  const { manifest } = await store.installFromUrl(downloadUrl, sha256, { allowUpgrade: true, expectedId: id });
  // A failed activation shows on the extension's row, so it isn't reported here.
  await Promise.allSettled([reloadInstalledExtension(manifest.id)]);
  // The list is read again before the simulator reloads and the notice appears, so the card can go
  // from installing to installed without offering the install again.
  await onInstalled();
  triggerSimulatorReload();
  notify(
    'success',
    translate('extensions.market.installed', '已安装「{name}」v{version}', { name, version: manifest.version }),
  );
}

function openMarketplaceDetail(pkg: MarketplacePackage, previewOnly: boolean) {
  // Missing texts arrive as empty strings, not undefined, hence the || below: a package without a
  // long description shows its summary as the readme.
  const { id, name, publisher, latestVersion: version, summary, descriptionMd } = pkg;
  dialogRegistry.open('builtin.dialog.extensionDetail', {
    manifest: displayManifest({ id, name, publisher, version, description: summary }),
    readmeContent: descriptionMd || summary,
    previewOnly,
  });
}

interface FilterBarProps {
  filters: Filters;
  categories: readonly MarketplaceCategory[];
  onChange: (patch: Partial<Filters>) => void;
}

/**
 * Holds no state of its own. A control reports just the field it changes and the tab merges that
 * into the rest, so choosing a slot keeps the keyword. The first chip clears the slots alone,
 * whereas the button of the no-match panel resets all filters.
 */
function FilterBar({ filters: { keyword, slots, category }, categories, onChange }: FilterBarProps) {
  const { t } = useLanguage();
  return (
    <>
      <SearchField
        placeholder={t('extensions.market.search', '搜索扩展、能力、关键词...')}
        clearLabel={t('extensions.market.clear_search', '清空搜索')}
        value={keyword}
        onChange={(next) => onChange({ keyword: next })}
      />
      <SlotTagChips chosen={slots} onChange={(chosen) => onChange({ slots: chosen })}>
        <button
          type="button"
          className="preset-chip"
          aria-pressed={slots.length === 0}
          onClick={() => onChange({ slots: [] })}
        >
          {t('extensions.market.all', '全部')}
        </button>
      </SlotTagChips>
      <RowSelect
        ariaLabel={t('extensions.market.category', '题材分类')}
        value={category}
        options={[
          { value: 'all', label: t('extensions.market.all_categories', '全部题材') },
          ...categories.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={(chosen) => onChange({ category: chosen })}
      />
    </>
  );
}

function ReadFailure({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useLanguage();
  return (
    <EmptyPanel
      isError
      icon={<CloudOff />}
      title={t('extensions.market.unreadable', '扩展商城读取失败')}
      actions={
        <StudioButton size="compact" onClick={onRetry}>
          <RefreshCw />
          {t('extensions.market.retry', '重试')}
        </StudioButton>
      }
    >
      {message}
    </EmptyPanel>
  );
}

function NoMatch({ onClear }: { onClear: () => void }) {
  const { t } = useLanguage();
  return (
    <EmptyPanel
      icon={<SearchX />}
      title={t('extensions.market.no_match', '没有找到匹配的扩展')}
      actions={
        <StudioButton size="compact" onClick={onClear}>
          {t('extensions.market.clear_filters', '清除筛选')}
        </StudioButton>
      }
    >
      {t('extensions.market.no_match_hint', '换个关键词，或清除当前的插槽 / 题材筛选。')}
    </EmptyPanel>
  );
}

/**
 * Takes the tab's whole props because the caller spreads them, though it needs just the ids for
 * the count and the callback for switching tabs.
 */
function EmptyMarketplace({ installedIds, onSwitchTab }: ExtensionsMarketplaceTabProps) {
  const { t } = useLanguage();
  return (
    <EmptyPanel
      icon={<PackageOpen />}
      title={t('extensions.market.empty', '扩展商城正在等第一位作者')}
      actions={
        <>
          <StudioButton size="compact" onClick={() => onSwitchTab('publish')}>
            {t('extensions.market.go_publish', '去我的发布')}
          </StudioButton>
          <StudioButton size="compact" variant="ghost" onClick={() => onSwitchTab('installed')}>
            {t('extensions.market.go_installed', '查看已安装（{n}）', { n: installedIds.length })}
          </StudioButton>
        </>
      }
      footer={
        <div className="extension-badges mt-3 justify-center">
          <SlotTagBadges tags={EXTENSION_SLOT_TAGS} />
        </div>
      }
    >
      {t(
        'extensions.market.empty_hint',
        '官方能力（星路图 / 章节 / 语音 / 证物）随播放器内置，不需要安装。这里只展示社区投稿并通过审核的扩展。',
      )}
    </EmptyPanel>
  );
}
