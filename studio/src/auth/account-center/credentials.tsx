/*
 * Holds two forms that change how the account signs in: one binds a phone number or e-mail address
 * by a one-time code, the other sets or changes the password. Each handler turns the backend's
 * answer into an Outcome and is run by `attempt`, which sets `loading`, shows the message and
 * reloads the record after a change. The handlers clean up only their own drafts. Binding takes
 * two requests in order, and the code boxes appear only after the first has succeeded.
 */
import { type FormEvent, useState } from 'react';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { bindAccount, sendBindOtp, updatePassword } from '../account/accountApi.ts';
import { accountKindLabel, identifyAccount, usesOtp } from '../account/accountRules.ts';
import { OtpInput } from '../account/OtpInput.tsx';
import { PasswordField } from '../account/PasswordField.tsx';
import { useCountdown } from '../account/useCountdown.ts';
import { CODE_LENGTH, RESEND_SECONDS } from '../sign-in/useLoginForm.ts';
import { changed, type Outcome, refusalOf, type SecurityForm } from './useAccountSecurity.ts';

/**
 * Builds a submit handler for `request`. Without `preventDefault` the browser would submit the
 * form itself and load a page, losing the state.
 */
const submitting = (attempt: SecurityForm['attempt'], request: () => Promise<Outcome>) => (event: FormEvent) => {
  event.preventDefault();
  attempt(request);
};

/**
 * Both requests send `normalized` rather than the typed text, so the code is checked against the
 * same target it was sent to.
 */
export function BindingGroup({ loading, attempt, clearNotice }: SecurityForm) {
  const { t } = useLanguage();
  const [target, setTarget] = useState('');
  const [code, setCode] = useState('');
  const [isSent, setIsSent] = useState(false);
  const { remaining, start, reset } = useCountdown();
  // Derived on each render: '+86 138 0013 8000' becomes the phone number '13800138000', which is
  // valid.
  const { kind, normalized, valid } = identifyAccount(target);
  // Guards both buttons. User names are excluded because they can't receive a code.
  const canAsk = usesOtp(kind) && valid && !loading;

  /** A different number or address also clears the code, which was sent to the old one. */
  function changeTarget(text: string): void {
    setTarget(text);
    // Compares normalized forms, so a mere change of spelling keeps the code and the countdown:
    // '13800138000' and '138 0013 8000' are the same target.
    if (identifyAccount(text).normalized === normalized) return;
    setCode('');
    setIsSent(false);
    // The wait belonged to the old target and would otherwise keep the send button disabled for
    // the new one.
    reset();
    clearNotice();
  }

  // If no answer comes, `sendBindOtp` rejects, the countdown isn't started and `attempt` turns the
  // failure into a message.
  async function handleSendBindOtp(): Promise<Outcome> {
    const answer = await sendBindOtp(normalized);
    const refusal = refusalOf(answer, t('auth.code_not_sent', '验证码发送失败'));
    // A refusal starts the countdown at the backend's `retryAfterSeconds`, or at 0 if there is
    // none, so that the user can try again at once.
    start(refusal ? (answer.data.retryAfterSeconds ?? 0) : RESEND_SECONDS);
    // A refusal doesn't set this back to false: the boxes for a code sent earlier stay usable.
    if (!refusal) setIsSent(true);
    const sentTo = answer.data.maskedTarget || normalized;
    return refusal ?? { notice: t('auth.code_sent', '验证码已发送至 {target}', { target: sentTo }) };
  }

  async function handleBind(): Promise<Outcome> {
    const refusal = refusalOf(await bindAccount(normalized, code), t('account.bind_failed', '绑定失败'));
    // A refusal empties only the code, so the user can retype it for the same target. A success
    // empties the target too, which hides the boxes. `changeTarget` also calls `clearNotice`, so
    // it has to run before the outcome is returned; later it would wipe the success message.
    if (refusal) setCode('');
    else changeTarget('');
    // `kind` still belongs to the render in which the request began, so it names the bound target
    // although the field is now empty.
    return refusal ?? changed(t('account.bind_done', '{kind}绑定成功', { kind: accountKindLabel(kind) }));
  }

  return (
    <SettingsGroup title={t('account.bind', '绑定手机号或邮箱')}>
      <SettingsRow
        title={t('account.bind_way', '绑定方式')}
        desc={t('account.bind_desc', '绑定后可用验证码登录，也可用于找回密码。')}
      >
        <form className="flex gap-2" onSubmit={submitting(attempt, handleSendBindOtp)}>
          <input
            className="studio-input max-w-80"
            placeholder={t('account.bind_target', '手机号或邮箱')}
            readOnly={loading}
            value={target}
            onChange={(event) => changeTarget(event.target.value)}
          />
          <StudioButton type="submit" className="tabular-nums" disabled={!canAsk || remaining > 0}>
            {remaining > 0
              ? t('auth.resend_in', '{seconds} 秒后可重发', { seconds: remaining })
              : isSent
                ? t('account.resend_code', '重新发送')
                : t('account.get_code', '获取验证码')}
          </StudioButton>
        </form>
        {isSent && (
          <form className="flex items-center gap-2" onSubmit={submitting(attempt, handleBind)}>
            <div className="w-80">
              <OtpInput value={code} onChange={setCode} disabled={loading} autoFocus={!loading} />
            </div>
            <StudioButton type="submit" variant="primary" disabled={!canAsk || code.length !== CODE_LENGTH}>
              {t('account.bind_action', '确认绑定')}
            </StudioButton>
          </form>
        )}
      </SettingsRow>
    </SettingsGroup>
  );
}

/** Sets or changes the password. The strength meter only advises; the backend decides what it accepts. */
export function PasswordGroup({ security: { hasPassword }, loading, attempt }: SecurityForm) {
  const { t } = useLanguage();
  const [oldPassword, setOldPassword] = useState('');
  const [newPassword, setNewPassword] = useState('');

  async function handleUpdatePassword(): Promise<Outcome> {
    // Without an existing password `oldPassword` is still '', and `updatePassword` then leaves it
    // out of the body.
    const answer = await updatePassword(newPassword, oldPassword);
    const refusal = refusalOf(answer, t('account.password_failed', '密码设置失败'));
    // Returns before the fields are emptied, so that the user can correct what was typed.
    if (refusal) return refusal;
    setOldPassword('');
    setNewPassword('');
    // `hasPassword` is the value from before the reload, which tells a change from a first
    // password.
    return changed(hasPassword ? t('account.password_changed', '密码已修改') : t('account.password_set', '密码已设置'));
  }

  // The current password is asked for, and required by the button, only if the account has one.
  return (
    <SettingsGroup
      title={hasPassword ? t('account.change_password', '修改密码') : t('account.set_password', '设置密码')}
    >
      <SettingsRow desc={t('account.password_rule', '至少 8 位，不可纯数字或纯字母。')}>
        <form className="flex max-w-80 flex-col items-start gap-2" onSubmit={submitting(attempt, handleUpdatePassword)}>
          {hasPassword && (
            <PasswordField
              placeholder={t('account.old_password', '当前密码')}
              readOnly={loading}
              value={oldPassword}
              onChange={setOldPassword}
            />
          )}
          <PasswordField
            placeholder={t('account.new_password', '新密码（至少 8 位，不可纯数字或纯字母）')}
            showStrength
            readOnly={loading}
            value={newPassword}
            onChange={setNewPassword}
          />
          <StudioButton
            type="submit"
            variant="primary"
            disabled={loading || !newPassword || (hasPassword && !oldPassword)}
          >
            {hasPassword ? t('account.change_confirm', '确认修改') : t('account.set_confirm', '确认设置')}
          </StudioButton>
        </form>
      </SettingsRow>
    </SettingsGroup>
  );
}
