/*
 * Lists deleted works with the time of their deletion and the days left until they are purged.
 * Each card can restore its work or delete it for good, and the header can clear the whole trash.
 * The parent supplies the entries and carries out these actions, so a card disappears when the
 * parent passes a list without it. The time left is worked out from each entry's `expireAt`
 * whenever its card renders.
 */
import clsx from 'clsx';
import { Clock, RotateCcw, Trash2 } from 'lucide-react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import type { TrashedProject } from '#studio/platform/desktopBridge.ts';
import { CardGrid } from './CardGrid.tsx';
import { formatCardTime, WelcomeContentCard } from './cards.tsx';
import { EmptyState, LoadingLine } from './EmptyState.tsx';

/**
 * One day in milliseconds: 24 × 60 × 60 × 1000.
 */
const DAY_MS = 86_400_000;

export interface WelcomeTrashSectionProps {
  trashed: readonly TrashedProject[];
  loading: boolean;
  onRestore: (entry: TrashedProject) => void;
  onHardDelete: (entry: TrashedProject) => void;
  onClearAll: () => void;
}

/** Lists the works in the trash, which move to the system's trash after some days. */
export function WelcomeTrashSection({
  trashed,
  loading,
  onRestore,
  onHardDelete,
  onClearAll,
}: WelcomeTrashSectionProps) {
  const { t } = useLanguage();
  // Loading is checked before emptiness, so an unfinished list isn't reported as an empty trash.
  // The 7 days in the header and in the empty text are fixed wording, while the cards reckon from
  // `expireAt`; a change of the period has to keep the two in step.
  return (
    <section aria-labelledby="welcome-trash" className="flex flex-col gap-4">
      <header className="flex h-(--spacing-control) items-center gap-2">
        <h2 id="welcome-trash" className="text-lg font-semibold">
          {t('welcome.nav.trash', '回收站')}
        </h2>
        <span className="text-lg text-faint tabular-nums">{trashed.length}</span>
        <p className="ml-2 truncate text-muted">{t('welcome.trash.header_tip', '保留 7 天，到期后自动彻底清理')}</p>
        {trashed.length > 0 && (
          <StudioButton className="ml-auto" onClick={onClearAll}>
            <Trash2 />
            {t('welcome.trash.clear_all_btn', '清空回收站')}
          </StudioButton>
        )}
      </header>
      {loading ? (
        <LoadingLine>{t('welcome.loading', '加载中…')}</LoadingLine>
      ) : trashed.length === 0 ? (
        <EmptyState icon={Trash2}>{t('welcome.trash.empty', '回收站是空的，7 天内删除的作品会暂存在这里')}</EmptyState>
      ) : (
        <CardGrid>
          {trashed.map((entry) => (
            <TrashCard
              key={entry.path}
              entry={entry}
              onRestore={() => onRestore(entry)}
              onHardDelete={() => onHardDelete(entry)}
            />
          ))}
        </CardGrid>
      )}
    </section>
  );
}

/**
 * The handlers take no argument, because the section has already bound them to the entry.
 */
interface TrashCardProps {
  entry: TrashedProject;
  onRestore: () => void;
  onHardDelete: () => void;
}

function TrashCard({ entry, onRestore, onHardDelete }: TrashCardProps) {
  const { t, lang } = useLanguage();
  // Shows the last part of the path and keeps the whole path in the tooltip. Splitting at both
  // kinds of slash covers Windows too: "C:\trash\demo" and "/trash/demo" both give "demo".
  return (
    <WelcomeContentCard
      title={entry.title}
      coverUrl={entry.coverUrl}
      metadata={
        <>
          {t('welcome.trash.deleted_at', '删除于')} {formatCardTime(entry.deletedAt, lang)} ·{' '}
          <span title={entry.path}>{entry.path.split(/[\\/]/).at(-1)}</span>
        </>
      }
      actions={
        <div className="flex min-w-0 flex-1 flex-col gap-3">
          <PurgeTag expireAt={entry.expireAt} />
          <div className="flex flex-wrap gap-2 *:grow">
            <StudioButton
              size="compact"
              title={t('welcome.trash.restore_tooltip', '恢复至本地草稿')}
              onClick={onFirstClick(onRestore)}
            >
              <RotateCcw />
              {t('welcome.trash.restore_btn', '恢复')}
            </StudioButton>
            <StudioButton
              size="compact"
              variant="ghost"
              title={t('welcome.trash.hard_delete_tooltip', '移入系统废纸篓彻底删除')}
              onClick={onHardDelete}
            >
              <Trash2 />
              {t('welcome.trash.hard_delete_btn', '彻底删除')}
            </StudioButton>
          </div>
        </div>
      }
    />
  );
}

/** Counts the days until a time. A day that has begun counts as a whole one. */
const daysUntil = (time: number): number => Math.ceil((time - Date.now()) / DAY_MS);

/**
 * No timer runs here, so the text changes when the card next renders, not at the moment a day
 * ends.
 */
function PurgeTag({ expireAt }: { expireAt: number }) {
  const { t } = useLanguage();
  const days = daysUntil(expireAt);
  // Covers the last 24 hours and also a time already past, where the count is zero or negative, so
  // such a number is never shown. With 30 hours left, 1.25 days round up to 2 and the normal text
  // appears; with 20 hours left the count is 1 and the warning shows.
  const isImminent = days <= 1;
  return (
    <span className={clsx('flex items-center gap-1 text-xs', isImminent ? 'text-warn' : 'text-muted')}>
      <Clock size={12} aria-hidden />
      {isImminent
        ? t('welcome.trash.imminent_purge', '今日即将清理')
        : t('welcome.trash.days_left', '还有 {days} 天清理', { days })}
    </span>
  );
}
