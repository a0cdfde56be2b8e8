/*
 * Renders the user's submissions as rows with a status badge, the reason given by the review and,
 * where it applies, a withdraw button. The component keeps no state and sends no request. A click
 * only hands the row's id to `onWithdraw`, so the parent has to withdraw the submission and pass
 * in a new list before the row changes.
 */
import { clsx } from 'clsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { Submission } from './submissionApi.ts';

/**
 * The full Record makes the type check demand a label for each status, so a status added to the
 * schema in submissionApi.ts needs one here too. The texts are the fallbacks given to `t`.
 */
const STATUS_LABELS: Record<Submission['status'], string> = {
  draft: '待上传',
  pending_review: '待审核',
  approved: '已上架',
  rejected: '已驳回',
  withdrawn: '已撤回',
};

/**
 * Draft and withdrawn have no tone. Their lookup gives undefined, which clsx leaves out, so the
 * badge keeps its plain class.
 */
const STATUS_TONES: Partial<Record<Submission['status'], string>> = {
  pending_review: 'is-accent',
  approved: 'is-ok',
  rejected: 'is-error',
};

interface SubmissionHistoryProps {
  submissions: readonly Submission[];
  onWithdraw: (id: string) => void;
}

export function SubmissionHistory({ submissions, onWithdraw }: SubmissionHistoryProps) {
  const { t } = useLanguage();
  const title = t('extensions.publish.history', '我的投稿');
  return (
    <section className="extension-group" aria-label={title}>
      <h3>{title}</h3>
      {submissions.length === 0 && <p className="text-faint">{t('extensions.publish.no_history', '还没有投稿记录')}</p>}
      <ul>
        {submissions.map(({ id, name, extensionId, version, status, reviewReason }) => (
          <li key={id} className="extension-row flex-wrap">
            <div className="extension-summary">
              <span>
                <strong>{name}</strong>
              </span>
              <small>
                {extensionId} · v{version}
              </small>
            </div>
            <span className={clsx('studio-badge', STATUS_TONES[status])}>
              {t(`extensions.publish.${status}`, STATUS_LABELS[status])}
            </span>
            {(status === 'draft' || status === 'pending_review') && (
              <StudioButton variant="ghost" size="compact" onClick={() => onWithdraw(id)}>
                {t('extensions.publish.withdraw', '撤回')}
              </StudioButton>
            )}
            {reviewReason && <p className="w-full text-xs wrap-anywhere text-muted select-text">{reviewReason}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}
