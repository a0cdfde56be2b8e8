/*
 * Asks the user to confirm an action, with a cancel button, a confirm button and an optional one
 * that always allows it. The danger flag changes the look, adds a badge and moves the initial
 * focus from confirming to cancelling. The component holds no state of its own: the owner opens it
 * and has to close it after an answer.
 */
import type { ReactNode } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StudioButton } from '../StudioButton.tsx';
import { DialogWindow } from './DialogWindow.tsx';

export interface ConfirmDialogProps {
  open: boolean;
  title?: string;
  message: ReactNode;
  detail?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  /**
   * The third button appears only if both this label and `onAlwaysAllow` are given.
   */
  alwaysAllowLabel?: string;
  /** Set for risky actions. The cancel button then gets the focus, unless `isUnasked` is set. */
  danger?: boolean;
  /** Set by the dialog host if the dialog opens unprompted. No button gets the focus then, so that typing can't answer. */
  isUnasked?: boolean;
  note?: ReactNode;
  onConfirm: () => void;
  /**
   * Also called when the dialog window is closed without an answer, so closing counts as
   * cancelling.
   */
  onCancel: () => void;
  onAlwaysAllow?: () => void;
}

export function ConfirmDialog({
  open,
  title,
  message,
  detail,
  confirmLabel,
  cancelLabel,
  alwaysAllowLabel,
  danger = false,
  isUnasked = false,
  note,
  onConfirm,
  onCancel,
  onAlwaysAllow,
}: ConfirmDialogProps) {
  const { t } = useLanguage();
  // This return comes after the language hook, because React needs the same hooks to run in every
  // render, whether the dialog is open or not.
  if (!open) return null;
  return (
    <DialogWindow
      title={title ?? t('common.confirm_title', '确认操作')}
      titleExtra={danger && <span className="hv-badge">{t('common.danger', '危险')}</span>}
      className={danger ? 'is-danger' : undefined}
      width={420}
      height="fit-content"
      onClose={onCancel}
      footer={
        <>
          <StudioButton autoFocus={danger && !isUnasked} onClick={onCancel}>
            {cancelLabel ?? t('common.cancel', '取消')}
          </StudioButton>
          {alwaysAllowLabel && onAlwaysAllow && <StudioButton onClick={onAlwaysAllow}>{alwaysAllowLabel}</StudioButton>}
          <StudioButton variant={danger ? 'danger' : 'primary'} autoFocus={!danger && !isUnasked} onClick={onConfirm}>
            {confirmLabel ?? t('common.confirm', '确认')}
          </StudioButton>
        </>
      }
    >
      <p>{message}</p>
      {detail && <p className="hv-note">{detail}</p>}
      {note && <p className="hv-note">{note}</p>}
    </DialogWindow>
  );
}
