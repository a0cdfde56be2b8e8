import { ChevronDown, ChevronUp, Image, Monitor, Settings, Smartphone } from 'lucide-react';
import { lazy, Suspense, useEffect, useState, useSyncExternalStore } from 'react';
import { type PloqMeta, resolveAssetUrl } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { notify } from '#studio/components/notice.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { commandRegistry } from '#studio/registries/registries.ts';
import { openDocument, useWork } from '#studio/state/document/openWork.ts';
import { subscribeCloudDraftManifests } from '#studio/state/downloads/cloudDrafts.ts';
import { useLoadFailure } from '#studio/state/files/missingFiles.ts';
import { setView, useView } from '#studio/state/view/viewState.ts';

const PANES = {
  manifest: lazy(async () => ({ default: (await import('./ManifestPane.tsx')).ManifestPane })),
  themes: lazy(async () => ({ default: (await import('./ThemesPane.tsx')).ThemesPane })),
  commercial: lazy(async () => ({
    default: (await import('../commercial/CommercialWorkSettings.tsx')).CommercialWorkSettings,
  })),
};
type Tab = keyof typeof PANES;

/** Sums up the work in a line, and opens its settings below. */
export function ProjectMetaHeaderSection() {
  const { t } = useLanguage();
  const meta = useWork(({ main }) => main.meta);
  const [isExpanded, setExpanded] = useState(false);
  const [tab, setTab] = useState<Tab>('manifest');
  const requested = useRequestedTab();
  if (requested && (!isExpanded || tab !== requested)) {
    setTab(requested);
    setExpanded(true);
  }
  if (!meta) return null;

  const Pane = PANES[tab];
  return (
    <section className="work-settings">
      <SummaryCard meta={meta} isExpanded={isExpanded} onToggle={() => setExpanded(!isExpanded)} />
      {isExpanded && (
        <div className="work-settings-body">
          <SegmentedControl<Tab>
            value={tab}
            onChange={setTab}
            options={[
              { value: 'manifest', label: t('left_sidebar.manifest.title', '全案基础') },
              { value: 'themes', label: t('left_sidebar.themes.title', '选项风格') },
              { value: 'commercial', label: t('left_sidebar.manifest.access_tab', '访问解锁') },
            ]}
          />
          {/* Remounts the unlock form for another work, so that unsaved rules are never carried over. */}
          <div key={tab === 'commercial' ? meta.bundleId : tab} className="work-settings-pane">
            <Suspense>
              <Pane />
            </Suspense>
          </div>
        </div>
      )}
    </section>
  );
}

/** The tab that another view has asked for. Requests for the tabs of other panes are left to those panes. */
function useRequestedTab(): Tab | undefined {
  const paneTab = useView((view) => view.forcePaneTab);
  const wantsThemes = useView((view) => view.forceThemesNodeType !== null) || paneTab === 'themes';
  const requested = wantsThemes ? 'themes' : paneTab === 'manifest' ? paneTab : undefined;
  useEffect(() => {
    if (paneTab === 'packaging') {
      setView({ forcePaneTab: null });
      openAndroidPackaging().catch((error: unknown) => notify('error', errorText(error)));
    } else if (requested) {
      setView({ forcePaneTab: null, forceThemesNodeType: null });
    }
  }, [paneTab, requested]);
  return paneTab === 'packaging' ? undefined : requested;
}

async function openAndroidPackaging(): Promise<void> {
  const { projectRoot, current: snapshot } = openDocument.work;
  await commandRegistry.execute('builtin.menu.run.packageAndroid', { projectRoot, snapshot });
}

function SummaryCard({ meta, isExpanded, onToggle }: { meta: PloqMeta; isExpanded: boolean; onToggle: () => void }) {
  const { t } = useLanguage();
  const isLandscape = meta.screenOrientation === 'landscape';
  const tip = isExpanded
    ? t('left_sidebar.project_meta.collapse_tip', '点击收起作品设置')
    : t('left_sidebar.project_meta.expand_tip', '点击展开作品设置、主题与打包配置');
  return (
    <button type="button" className="work-summary" title={tip} aria-expanded={isExpanded} onClick={onToggle}>
      <Cover reference={meta.gameCoverAssetId} />
      <strong>{meta.title.trim() || t('topbar.untitled_project', '未命名作品')}</strong>
      <span className="work-summary-line">
        <span className="work-summary-badge">
          {isLandscape ? <Monitor /> : <Smartphone />}
          {isLandscape
            ? t('left_sidebar.project_meta.landscape', '横屏 16:9')
            : t('left_sidebar.project_meta.portrait', '竖屏 9:16')}
        </span>
        <span>{meta.logline.trim() || t('left_sidebar.manifest.empty_logline', '点击展开设置标题、封面与方向')}</span>
      </span>
      <span className="work-summary-toggle">
        {!isExpanded && <Settings />}
        {isExpanded ? t('common.collapse', '收起') : t('left_sidebar.project_meta.settings_btn', '设置')}
        {isExpanded ? <ChevronUp /> : <ChevronDown />}
      </span>
    </button>
  );
}

/** The work's cover. A cloud draft's cover gets another URL once it is downloaded. */
function Cover({ reference }: { reference: string }) {
  const resources = useWork((work) => work.resources);
  const url = useSyncExternalStore(subscribeCloudDraftManifests, () => resolveAssetUrl(resources, 'images', reference));
  const [hasFailed, onError] = useLoadFailure(url);
  return (
    <span className="work-summary-cover">
      {url && !hasFailed ? <img src={url} alt="" onError={onError} /> : <Image />}
    </span>
  );
}
