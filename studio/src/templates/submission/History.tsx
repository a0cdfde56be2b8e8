/*
 * Fetches the author's submissions and shows them with their status and any review reason. Each
 * fetch is identified by a key made of the refresh count and the `submitted` flag, and a changed
 * key starts the next one. The answer is stored together with its key, so comparing the two tells
 * whether the list is still loading. Errors and the empty hint wait until loading is over, while
 * earlier items stay visible.
 */
import { useEffect, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { type SubmissionHistoryItem, templateSubmissionApi } from '#studio/auth/template-service/submission.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';

/**
 * A status without an entry here is shown in the muted tone.
 */
const STATUS_TONES: Partial<Record<SubmissionHistoryItem['status'], string>> = {
  pending_review: 'text-accent',
  approved: 'text-ok',
  rejected: 'text-err',
};

/** Lists the author's earlier submissions. The list is loaded again after a new submission. */
export function SubmissionHistory({ busy, submitted }: { busy: boolean; submitted: boolean }) {
  const { t } = useLanguage();
  const [refreshes, setRefreshes] = useState(0);
  // Goes from "0 false" to "1 false" after a refresh, then to "1 true" after a submission. Each
  // change runs the effect again.
  const reading = `${refreshes} ${submitted}`;
  // The initial key matches no real one, so the first render already counts as loading.
  const [read, setRead] = useState({ reading: '', items: [] as SubmissionHistoryItem[], error: '' });
  useEffect(() => {
    let isLatest = true;
    // An error replaces only the message: the items from the last successful read are kept.
    templateSubmissionApi.mine().then(
      ({ items }) => isLatest && setRead({ reading, items, error: '' }),
      (error: unknown) => isLatest && setRead(({ items }) => ({ reading, items, error: errorText(error) })),
    );
    // Runs before the next fetch and on unmount, so a slow earlier answer can't overwrite a newer
    // one.
    return () => void (isLatest = false);
  }, [reading]);
  const loading = read.reading !== reading;

  return (
    <section className="flex flex-col gap-2 border-t border-line pt-3">
      <header className="flex items-center gap-3">
        <h3 className="flex-1 font-semibold">{t('templateSubmission.history', '投稿历史')}</h3>
        {loading && <span className="text-muted">{t('common.loading', '加载中…')}</span>}
        <StudioButton size="compact" disabled={loading || busy} onClick={() => setRefreshes(refreshes + 1)}>
          {t('common.refresh', '刷新')}
        </StudioButton>
      </header>
      {!loading && read.error && <Banner tone="err" text={read.error} />}
      {!loading && !read.error && read.items.length === 0 && (
        <p data-hint-anchor="template-submission-empty" className="rounded-md bg-field p-3 text-muted">
          <b className="block font-semibold text-text">{t('templateSubmission.hintTitle', '提交当前作品')}</b>
          {t(
            'templateSubmission.hintBody',
            '确认标题并勾选授权后，上传当前工程的完整快照与素材；素材齐全才会进入审核。',
          )}
        </p>
      )}
      <ul className="flex flex-col gap-1 empty:hidden">
        {read.items.map(({ id, title, status, createdAt, reviewReason }) => (
          <li key={id} className="flex flex-wrap items-baseline gap-x-3 rounded-md bg-field px-3 py-2">
            <b className="min-w-0 flex-1 truncate font-semibold">{title}</b>
            <span className={STATUS_TONES[status] ?? 'text-muted'}>{t(`templateSubmission.${status}`, status)}</span>
            <span className="text-xs text-muted tabular-nums">{createdAt}</span>
            {reviewReason && <p className="w-full wrap-anywhere text-muted">{reviewReason}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}
