/*
 * Offers three large buttons to create, open or import a work, and below them the folder for new
 * works with a button to change it. The parent runs the actions and reports the current one
 * through `busy`, which goes to all three cards. Each card compares it with its own action to
 * choose between the spinner, the dimmed look and the normal one. This code keeps no state of its
 * own.
 */
import clsx from 'clsx';
import { FilePlus2, FileUp, FolderCog, FolderOpen, LoaderCircle, type LucideIcon } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { BusyAction } from './use-workspace.ts';

export interface WelcomeHeroCtaProps {
  /**
   * Null while nothing runs. Any other value disables all three cards, so a second action can't be
   * started from them; the button that changes the folder stays enabled.
   */
  busy: BusyAction | null;
  /** The folder for new works; empty until it is known. */
  draftsDir: string;
  onNewProject: () => void;
  onOpenFolder: () => void;
  /**
   * The import card is matched by the action `parse`, so that is the value of `busy` that makes it
   * spin.
   */
  onImportPackage: () => void;
  onChangeDraftsLocation: () => void;
}

/** Buttons to create, open or import a work, and the folder where new works are saved. */
export function WelcomeHeroCta({
  busy,
  draftsDir,
  onNewProject,
  onOpenFolder,
  onImportPackage,
  onChangeDraftsLocation,
}: WelcomeHeroCtaProps) {
  const { t } = useLanguage();
  const label = t('welcome.drafts_location.label', '草稿保存位置');
  // While `draftsDir` is empty the label stands alone, without a colon. Once it is known, the path
  // follows the label, and the tooltip holds it in full because the line may be truncated.
  return (
    <div className="@container flex flex-col gap-3">
      <div className="start-page-grid">
        <HeroCard
          primary
          icon={FilePlus2}
          action="new"
          busy={busy}
          title={t('welcome.hero.create_title', '开始创作')}
          description={t('welcome.hero.create_desc', '新建空白影游工程')}
          onClick={onNewProject}
        />
        <HeroCard
          icon={FolderOpen}
          action="open"
          busy={busy}
          title={t('welcome.hero.open_title', '打开工程')}
          description={t('welcome.hero.open_desc', '打开本地已有文件夹')}
          onClick={onOpenFolder}
        />
        <HeroCard
          icon={FileUp}
          action="parse"
          busy={busy}
          title={t('welcome.hero.import_title', '导入作品包')}
          description={t('welcome.hero.import_desc', '导入 .ploq 格式包')}
          onClick={onImportPackage}
        />
      </div>
      <div className="flex h-(--spacing-control-sm) items-center gap-2 text-xs text-muted">
        <FolderCog size={14} className="flex-none" aria-hidden />
        <span title={draftsDir} className="truncate">
          {draftsDir ? t('common.labelled', '{label}：{value}', { label, value: draftsDir }) : label}
        </span>
        <button
          type="button"
          className="flex-none rounded-sm px-1 font-medium text-accent hover:text-accent-strong"
          onClick={onChangeDraftsLocation}
        >
          {t('welcome.drafts_location.change', '更改')}
        </button>
      </div>
    </div>
  );
}

interface HeroCardProps {
  /**
   * Affects just the colours, not the behaviour.
   */
  primary?: boolean;
  icon: LucideIcon;
  /** The action of this card. A spinner replaces its icon while the action runs. */
  action: BusyAction;
  busy: BusyAction | null;
  title: string;
  description: string;
  onClick: () => void;
}

/**
 * With `busy` at `open`, all three cards are disabled: the open card spins at full opacity and the
 * other two fade to half. A value that matches no card would fade all three. The hover styles
 * apply to enabled buttons, so they vanish while an action runs.
 */
function HeroCard({ primary = false, icon: Icon, action, busy, title, description, onClick }: HeroCardProps) {
  return (
    <button
      type="button"
      disabled={busy !== null}
      className={clsx(
        'flex h-20 min-w-0 items-center gap-3 rounded-lg border px-4 text-left transition-colors',
        primary
          ? 'start-page-primary border-accent/40 bg-linear-to-r from-accent/25 to-accent/10 enabled:hover:border-accent'
          : 'border-line bg-panel enabled:hover:border-line-strong enabled:hover:bg-raised',
        busy !== null && busy !== action && 'opacity-50',
      )}
      onClick={onClick}
    >
      <span
        className={clsx(
          'flex size-10 flex-none items-center justify-center rounded-md',
          primary ? 'bg-accent text-on-accent' : 'bg-hover text-text',
        )}
      >
        {busy === action ? <LoaderCircle size={20} className="animate-spin" /> : <Icon size={20} />}
      </span>
      <span className="flex min-w-0 flex-col gap-0.5">
        <span className="truncate text-lg font-semibold">{title}</span>
        <span className="line-clamp-2 leading-4 text-muted">{description}</span>
      </span>
    </button>
  );
}
