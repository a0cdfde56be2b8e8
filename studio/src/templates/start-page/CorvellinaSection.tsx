/*
 * Presents a companion application with its latest version, download links for each platform and
 * two feature cards. The selected platform drives the page: it picks the link, the button label
 * and the description, and a change of it starts a new query for the release. Built-in values fill
 * the page from the first render, so it works before the site has answered and when the site can't
 * be reached. The download button and the copy button take the same link, so both switch together
 * when a newer one arrives.
 */
import { Tabs } from '@base-ui/react/tabs';
import { Check, Copy, Download, ExternalLink, Film, Layers, type LucideIcon, Palette } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { CORVELLINA_OFFICIAL_URL } from '../../../desktop/bridge/corvellina.ts';
import {
  BUILT_IN_VERSION,
  DEFAULT_LINKS,
  fetchDownloadLinks,
  fetchLatestVersion,
  getDownloadLabel,
  getSegmentLabel,
  getTargetDesc,
  PLATFORM_OPTIONS,
  type PlatformKey,
} from './corvellina.ts';
import { isMac } from '#studio/components/windowControls.ts';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';

/** Presents the sibling product, with which authors make characters and pictures for their works. */
export function WelcomeCorvellinaSection() {
  const { t } = useLanguage();
  const title = t('welcome.corvellina_tab.title', 'Corvellina AI 画布');
  // The initialiser runs once, on mount. A Mac starts on `mac_apple` and any other system on
  // `win`; after that the tabs decide.
  const [selected, setSelected] = useState<PlatformKey>(() => (isMac() ? 'mac_apple' : 'win'));
  const { links, version } = useLatestRelease(selected);
  // `links` is keyed by the option's `link` field, not by the platform key. The assertion holds as
  // long as each PlatformKey has an entry in PLATFORM_OPTIONS, from which the tabs are built too.
  const link = links[PLATFORM_OPTIONS.find(({ key }) => key === selected)!.link];

  return (
    <section aria-label={title} className="flex max-w-240 flex-col gap-8">
      <header className="flex items-start gap-4">
        <span className="flex size-12 flex-none items-center justify-center rounded-lg bg-accent-soft text-accent">
          <Palette size={24} aria-hidden />
        </span>
        <div className="min-w-0 flex-1">
          <div className="flex flex-wrap items-center gap-3">
            <h2 className="text-xl font-semibold">{title}</h2>
            <span
              title={t('welcome.corvellina_tab.synced_with', '与 {host} 官方发版同步', {
                host: new URL(CORVELLINA_OFFICIAL_URL).host,
              })}
              className="flex items-center gap-1.5 rounded-full bg-raised px-2 py-0.5 text-xs text-muted tabular-nums"
            >
              <span className="size-1.5 rounded-full bg-ok" />
              {t('welcome.corvellina_tab.latest_version', '官网最新: v{version}', { version })}
            </span>
          </div>
          <p className="mt-2 max-w-160 text-base text-muted">
            {t(
              'welcome.corvellina_tab.subtitle',
              '专为影视概念设计、角色一致性设定、分镜故事板与 AI 图像/视频生成打造的无限节点画布。一键导出角色与场景资产，与 Vantoro.AI Studio 无缝协作。',
            )}
          </p>
        </div>
        <StudioButton title={CORVELLINA_OFFICIAL_URL} onClick={() => window.open(CORVELLINA_OFFICIAL_URL)}>
          <ExternalLink />
          {t('welcome.corvellina_tab.official_site', '官网主页')}
        </StudioButton>
      </header>

      <div className="flex flex-col gap-4 rounded-lg border border-line bg-panel p-4">
        <Tabs.Root value={selected} onValueChange={(key: PlatformKey) => setSelected(key)}>
          <Tabs.List
            aria-label={t('welcome.corvellina_tab.platforms_label', '目标操作系统')}
            className="segmented-control-group max-w-160"
          >
            {PLATFORM_OPTIONS.map(({ key }) => (
              <Tabs.Tab
                key={key}
                value={key}
                className="segmented-control-btn data-active:bg-hover data-active:text-text"
              >
                {getSegmentLabel(key, t)}
              </Tabs.Tab>
            ))}
          </Tabs.List>
        </Tabs.Root>
        <div className="flex flex-wrap gap-2">
          <StudioButton variant="primary" onClick={() => window.open(link)}>
            <Download />
            {getDownloadLabel(selected, t)}
          </StudioButton>
          <CopyLinkButton link={link} />
        </div>
        <p className="text-muted">{getTargetDesc(selected, t)}</p>
      </div>

      <div className="grid grid-cols-2 gap-4">
        <Feature
          icon={Layers}
          title={t('welcome.corvellina_tab.feature_canvas_title', '无限节点画布')}
          text={t(
            'welcome.corvellina_tab.feature_canvas_desc',
            '自由编排节点与画板，支持多模型并发生成、局部重绘与图生视频。',
          )}
        />
        <Feature
          icon={Film}
          title={t('welcome.corvellina_tab.feature_character_title', '角色与分镜工坊')}
          text={t(
            'welcome.corvellina_tab.feature_character_desc',
            '保持角色面容一致性，批量产出影游高精度立绘、道具物证与背景概念图。',
          )}
        />
      </div>
    </section>
  );
}

/** Returns the built-in links and version first, and the site's newer ones once it has answered. */
function useLatestRelease(selected: PlatformKey) {
  // Both states outlive a change of platform, so the previous version stays on display until the
  // new query answers.
  const [links, setLinks] = useState(DEFAULT_LINKS);
  const [version, setVersion] = useState(BUILT_IN_VERSION);
  useEffect(() => {
    // Belongs to one run of the effect. After a switch from `win` to `mac_apple`, a late answer
    // for `win` finds its own flag false and can't overwrite the newer version.
    let isCurrent = true;
    // Handles a rejection by doing nothing: the known values stay, and no unhandled rejection is
    // reported. The two requests are independent, so one may fail while the other still updates
    // the page.
    const keep = () => undefined;
    // Merged over the known links, so an answer that lacks some keys leaves those links as they
    // were.
    fetchDownloadLinks().then((newer) => isCurrent && setLinks((known) => ({ ...known, ...newer })), keep);
    // An empty answer is ignored, which keeps the version shown so far.
    fetchLatestVersion(selected, isMac()).then((newer) => isCurrent && newer && setVersion(newer), keep);
    return () => void (isCurrent = false);
  }, [selected]);
  return { links, version };
}

/**
 * The link serves both as the copied text and as the key of the feedback. When another platform
 * brings a different link, `copiedKey` no longer matches and the button returns to its copy label.
 */
function CopyLinkButton({ link }: { link: string }) {
  const { t } = useLanguage();
  const { copiedKey, copyText } = useCopyFeedback();
  const copied = copiedKey === link;
  return (
    <StudioButton title={link} onClick={() => copyText(link, link)}>
      {copied ? <Check /> : <Copy />}
      {copied
        ? t('welcome.corvellina_tab.link_copied', '已复制直链')
        : t('welcome.corvellina_tab.copy_link', '复制直链')}
    </StudioButton>
  );
}

/**
 * The icon is renamed with a capital letter because JSX treats lowercase tags as HTML elements.
 */
function Feature({ icon: Icon, title, text }: { icon: LucideIcon; title: string; text: string }) {
  return (
    <div className="flex gap-3 rounded-lg border border-line p-4">
      <Icon size={20} className="mt-0.5 flex-none text-accent" aria-hidden />
      <div>
        <h3 className="text-base font-semibold">{title}</h3>
        <p className="mt-1 text-muted">{text}</p>
      </div>
    </div>
  );
}
