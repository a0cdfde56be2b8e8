/*
 * Draws the start page's side column: the logo, the user card, the tabs, the update notice and the
 * buttons for settings and about. The parent holds the active tab and gets each choice through
 * `onSelectTab`. The counts, the review rights and the update status arrive as props and decide
 * which parts appear, so nothing is fetched or stored here.
 */
import clsx from 'clsx';
import {
  CircleQuestionMark,
  Clapperboard,
  ClipboardCheck,
  LayoutTemplate,
  type LucideIcon,
  Palette,
  Settings,
  Sparkles,
  Trash2,
} from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { appLogoUrl } from '#studio/components/appLogo.ts';
import type { UpdateStatus } from '#studio/platform/desktopBridge.ts';
import { WelcomeUserCard } from './UserCard.tsx';

export type WelcomeTab = 'drafts' | 'templates' | 'review' | 'trash' | 'corvellina';

export interface WelcomeSidebarProps {
  activeTab: WelcomeTab;
  /** Also called for the tab that is already active. */
  onSelectTab: (tab: WelcomeTab) => void;
  recentCount: number;
  /**
   * Zero, the default, shows no number, just like an empty trash.
   */
  trashedCount?: number;
  /** Whether the user may review templates. */
  reviewEligible?: boolean;
  /** Whether the user's right to review is being checked. */
  reviewPending?: boolean;
  /**
   * Null shows no update notice.
   */
  updateStatus: UpdateStatus | null;
  onOpenAbout: () => void;
  onOpenSettings: () => void;
}

export function WelcomeSidebar({
  activeTab,
  onSelectTab,
  recentCount,
  trashedCount = 0,
  reviewEligible = false,
  reviewPending = false,
  updateStatus,
  onOpenAbout,
  onOpenSettings,
}: WelcomeSidebarProps) {
  const { t } = useLanguage();
  // Builds a tab whose pressed state follows from `activeTab`. The review tab is written out below
  // because it must also be disabled and marked as busy during a check.
  const tab = (id: WelcomeTab, icon: LucideIcon, label: string, extra?: ReactNode) => (
    <SidebarButton icon={icon} aria-pressed={id === activeTab} onClick={() => onSelectTab(id)}>
      <span className="truncate">{label}</span>
      {extra}
    </SidebarButton>
  );
  const settings = t('welcome.settings', '设置');
  const about = t('welcome.about_and_updates', '关于与更新');

  // The review tab needs `reviewEligible`; `reviewPending` alone doesn't show it, but greys out a
  // tab that is there. Losing eligibility removes the button without changing `activeTab`, so
  // moving to another tab is up to the parent.
  return (
    <aside className="flex w-64 flex-none flex-col overflow-y-auto border-r border-line bg-panel px-3 pb-3">
      <div className="h-4 flex-none [-webkit-app-region:drag]" />
      <div className="mb-3 flex h-11 flex-none items-center gap-3 px-2">
        <img src={appLogoUrl} alt="" draggable={false} className="size-8" />
        <div className="leading-tight">
          <p className="text-lg font-semibold">Vantoro.AI</p>
          <p className="text-xs text-muted">Studio</p>
        </div>
      </div>
      <WelcomeUserCard />
      <nav aria-label={t('welcome.start', '开始')} className="flex flex-col gap-0.5 py-4">
        {tab('drafts', Clapperboard, t('welcome.nav.drafts', '本地草稿'), <Count value={recentCount} />)}
        {tab('templates', LayoutTemplate, t('welcomeTemplates.title', '示例模版'))}
        {reviewEligible && (
          <SidebarButton
            icon={ClipboardCheck}
            aria-pressed={activeTab === 'review'}
            aria-busy={reviewPending}
            disabled={reviewPending}
            onClick={() => onSelectTab('review')}
          >
            {t('templateReview.title', '模版审核')}
          </SidebarButton>
        )}
        {tab('trash', Trash2, t('welcome.nav.trash', '回收站'), <Count value={trashedCount} />)}
        {tab(
          'corvellina',
          Palette,
          t('welcome.nav.corvellina', 'Corvellina 画布'),
          <span className="ml-auto flex-none rounded-sm bg-accent-soft px-1.5 text-2xs leading-4 text-accent">
            {t('welcome.corvellina_tab.badge_ecosystem', '生态')}
          </span>,
        )}
      </nav>
      <div className="mt-auto flex flex-col gap-0.5">
        <UpdatePill status={updateStatus} t={t} onOpenAbout={onOpenAbout} />
        <SidebarButton
          icon={Settings}
          title={settings}
          data-hint-anchor="welcome-settings-btn"
          onClick={onOpenSettings}
        >
          {settings}
        </SidebarButton>
        <SidebarButton icon={CircleQuestionMark} title={about} onClick={onOpenAbout}>
          {about}
        </SidebarButton>
      </div>
    </aside>
  );
}

/**
 * The caller's props are spread first, so the type and the classes set here win, and a `className`
 * from the caller has no effect. Buttons without `aria-pressed`, such as settings, never get the
 * pressed look.
 */
function SidebarButton({ icon: Icon, children, ...button }: ComponentProps<'button'> & { icon: LucideIcon }) {
  return (
    <button
      {...button}
      type="button"
      className={clsx(
        'flex h-8 flex-none items-center gap-3 rounded-md px-2 text-left text-base text-muted transition-colors',
        'enabled:hover:bg-raised enabled:hover:text-text disabled:opacity-50',
        'aria-pressed:bg-hover aria-pressed:text-text',
      )}
    >
      <Icon size={16} className="flex-none" aria-hidden />
      {children}
    </button>
  );
}

/**
 * The comparison yields false for zero, which React doesn't render. A bare `value &&` would print
 * the 0.
 */
const Count = ({ value }: { value: number }) =>
  value > 0 && <span className="ml-auto text-xs text-faint tabular-nums">{value}</span>;

interface UpdatePillProps {
  status: UpdateStatus | null;
  t: TranslateFn;
  onOpenAbout: () => void;
}

/** Shows that a newer version is available, downloading or ready to install. */
function UpdatePill({ status, t, onOpenAbout }: UpdatePillProps) {
  const look = 'mb-2 flex h-8 items-center gap-2 rounded-md px-2 text-sm font-medium tabular-nums';
  // Progress is plain text, not a button, as there is nothing to choose yet. A percent of 41.6
  // shows as 42%, and a missing one as 0%.
  if (status?.phase === 'downloading') {
    return (
      <span title={t('topbar.update.downloading', '正在下载更新…')} className={clsx(look, 'bg-raised text-muted')}>
        {t('topbar.update.downloading_short', '下载中')} {Math.round(status.percent ?? 0)}%
      </span>
    );
  }
  // A null status ends here as well, since its phase reads as undefined. Past this line the status
  // is known to exist and to be either available or downloaded.
  if (status?.phase !== 'available' && status?.phase !== 'downloaded') return null;
  const isDownloaded = status.phase === 'downloaded';
  // Both phases call `onOpenAbout` on a click and differ just in their texts. An available version
  // "2.1.0" is added to the label as " v2.1.0"; without a version the label stands alone.
  return (
    <button
      type="button"
      title={isDownloaded ? t('topbar.update.ready_title', '已下载，点击安装') : t('topbar.update.title', '发现新版本')}
      className={clsx(look, 'bg-accent-soft text-accent hover:text-accent-strong')}
      onClick={onOpenAbout}
    >
      <Sparkles size={14} aria-hidden />
      {isDownloaded
        ? t('topbar.update.install_action', '安装')
        : `${t('topbar.update.action', '更新')}${status.version ? ` v${status.version}` : ''}`}
    </button>
  );
}
