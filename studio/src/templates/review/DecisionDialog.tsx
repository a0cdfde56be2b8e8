/*
 * Asks a reviewer to confirm an approval or give a reason for a rejection, then sends the decision
 * to the review service. The running request is kept in state as an AbortController, which marks
 * the dialog as busy and lets a lost eligibility or an unmount abort it. On success the parent
 * hears of the decision, the list is refreshed and the dialog closes. A failure leaves the dialog
 * open with an error and the typed reason.
 */
import { useEffect, useState } from 'react';
import { useTemplateReviewEligibilityState } from '#studio/auth/template-service/eligibility.ts';
import { TemplateApiError } from '#studio/auth/template-service/request.ts';
import { type ReviewAction, type ReviewItem, templateReviewApi } from '#studio/auth/template-service/review.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';

const MAX_REASON_LENGTH = 1000;

export const actionLabel = (action: ReviewAction): string =>
  action === 'approve' ? translate('templateReview.approve', '审核通过') : translate('templateReview.reject', '驳回');

/**
 * An error text of "Timeout" becomes "Timeout — " followed by the advice to refresh the list and
 * try again.
 */
export const reviewErrorText = (error: unknown): string =>
  `${errorText(error)} — ${translate('templateReview.refreshError', '请刷新审核列表，确认当前状态后重试。')}`;

interface DecisionDialogProps {
  item: ReviewItem;
  action: ReviewAction;
  onRefresh: () => void;
  onDecided: () => void;
  onClose: () => void;
}

export function TemplateReviewDecisionDialog({ item, action, onRefresh, onDecided, onClose }: DecisionDialogProps) {
  const { t } = useLanguage();
  const { eligible } = useTemplateReviewEligibilityState();
  const [reason, setReason] = useState('');
  const [error, setError] = useState('');
  const [sending, setSending] = useState<AbortController>();
  // Cancels a running request when the user's right to review is checked again or lost.
  if (sending && !eligible) setSending(undefined);
  // The cleanup holds the controller of its own render, so clearing or replacing `sending` aborts
  // the earlier request, and so does unmounting. Aborting a request that has already settled
  // changes nothing.
  useEffect(() => () => sending?.abort(), [sending]);
  const busy = sending !== undefined;

  async function send() {
    const request = new AbortController();
    setSending(request);
    setError('');
    try {
      // The text box is shown just for a rejection, so an approval sends the reason at its
      // initial, empty value.
      await templateReviewApi.decision(item.id, action, reason.trim(), request.signal);
      // The answer may arrive although the request was aborted. Without this check it would still
      // run the parent's callbacks for a request that was given up.
      if (request.signal.aborted) return;
      onDecided();
      onRefresh();
      onClose();
    } catch (failure) {
      // A rejection that follows an abort is dropped, so a cancelled request shows no error.
      if (request.signal.aborted) return;
      // A conflict also reloads the list behind the dialog, which stays open so that the error can
      // be read.
      if (failure instanceof TemplateApiError && failure.code === 'TEMPLATE_REVIEW_CONFLICT') onRefresh();
      setError(reviewErrorText(failure));
      setSending(undefined);
    }
  }

  return (
    <DialogWindow
      title={`${actionLabel(action)} · ${item.title}`}
      width={620}
      height="fit-content"
      maskClosable={!busy}
      escClosable={!busy}
      onClose={onClose}
      footer={
        <>
          <StudioButton disabled={busy} onClick={onClose}>
            {t('common.close', '关闭')}
          </StudioButton>
          <StudioButton
            variant="primary"
            loading={busy}
            disabled={!eligible || (action === 'reject' && reason.trim() === '')}
            onClick={() => void send()}
          >
            {actionLabel(action)}
          </StudioButton>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {action === 'approve' ? (
          <p>{t('templateReview.approveConfirm', '确认审核通过并发布到公开模版目录？')}</p>
        ) : (
          <label className="flex flex-col gap-1.5">
            {t('templateReview.reason', '驳回原因（必填）')}
            <textarea
              autoFocus
              className="studio-input"
              rows={3}
              maxLength={MAX_REASON_LENGTH}
              value={reason}
              disabled={busy || !eligible}
              onChange={({ target }) => setReason(target.value)}
            />
          </label>
        )}
        {error && <Banner tone="err" text={error} />}
      </div>
    </DialogWindow>
  );
}
