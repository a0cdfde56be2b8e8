import { type FormEvent, useState } from 'react';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import {
  accountKindLabel,
  bindAccount,
  identifyAccount,
  OtpInput,
  PasswordField,
  sendBindOtp,
  updatePassword,
  useCountdown,
  usesOtp,
} from '../account/index.ts';
import { CODE_LENGTH, RESEND_SECONDS } from '../sign-in/useLoginForm.ts';
import { changed, type Outcome, refusalOf, type SecurityForm } from './useAccountSecurity.ts';

const submitting = (attempt: SecurityForm['attempt'], request: () => Promise<Outcome>) => (event: FormEvent) => {
  event.preventDefault();
  attempt(request);
};

export function BindingGroup({ loading, attempt, clearNotice }: SecurityForm) {
  const [target, setTarget] = useState('');
  const [code, setCode] = useState('');
  const [isSent, setIsSent] = useState(false);
  const { remaining, start, reset } = useCountdown();
  const { kind, normalized, valid } = identifyAccount(target);
  const canAsk = usesOtp(kind) && valid && !loading;

  /** A code belongs to the number or address that it was sent to. */
  function changeTarget(text: string): void {
    setTarget(text);
    if (identifyAccount(text).normalized === normalized) return;
    setCode('');
    setIsSent(false);
    reset();
    clearNotice();
  }

  async function handleSendBindOtp(): Promise<Outcome> {
    const answer = await sendBindOtp(normalized);
    const refusal = refusalOf(answer, '验证码发送失败');
    start(refusal ? (answer.data.retryAfterSeconds ?? 0) : RESEND_SECONDS);
    if (!refusal) setIsSent(true);
    return refusal ?? { notice: `验证码已发送至 ${answer.data.maskedTarget || normalized}` };
  }

  async function handleBind(): Promise<Outcome> {
    const refusal = refusalOf(await bindAccount(normalized, code), '绑定失败');
    if (refusal) setCode('');
    else changeTarget('');
    return refusal ?? changed(`${accountKindLabel(kind)}绑定成功`);
  }

  return (
    <SettingsGroup title="绑定手机号或邮箱">
      <SettingsRow title="绑定方式" desc="绑定后可用验证码登录，也可用于找回密码。">
        <form className="flex gap-2" onSubmit={submitting(attempt, handleSendBindOtp)}>
          <input
            className="studio-input max-w-80"
            placeholder="手机号或邮箱"
            readOnly={loading}
            value={target}
            onChange={(event) => changeTarget(event.target.value)}
          />
          <StudioButton type="submit" className="tabular-nums" disabled={!canAsk || remaining > 0}>
            {remaining > 0 ? `${remaining} 秒后可重发` : isSent ? '重新发送' : '获取验证码'}
          </StudioButton>
        </form>
        {isSent && (
          <form className="flex items-center gap-2" onSubmit={submitting(attempt, handleBind)}>
            <div className="w-80">
              <OtpInput value={code} onChange={setCode} disabled={loading} autoFocus={!loading} />
            </div>
            <StudioButton type="submit" variant="primary" disabled={!canAsk || code.length !== CODE_LENGTH}>
              确认绑定
            </StudioButton>
          </form>
        )}
      </SettingsRow>
    </SettingsGroup>
  );
}

/** The backend decides what is good enough; the meter only advises. */
export function PasswordGroup({ security: { hasPassword }, loading, attempt }: SecurityForm) {
  const [oldPassword, setOldPassword] = useState('');
  const [newPassword, setNewPassword] = useState('');

  async function handleUpdatePassword(): Promise<Outcome> {
    const refusal = refusalOf(await updatePassword(newPassword, oldPassword), '密码设置失败');
    if (refusal) return refusal;
    setOldPassword('');
    setNewPassword('');
    return changed(hasPassword ? '密码已修改' : '密码已设置');
  }

  return (
    <SettingsGroup title={hasPassword ? '修改密码' : '设置密码'}>
      <SettingsRow desc="至少 8 位，不可纯数字或纯字母。">
        <form className="flex max-w-80 flex-col items-start gap-2" onSubmit={submitting(attempt, handleUpdatePassword)}>
          {hasPassword && (
            <PasswordField placeholder="当前密码" readOnly={loading} value={oldPassword} onChange={setOldPassword} />
          )}
          <PasswordField
            placeholder="新密码（至少 8 位，不可纯数字或纯字母）"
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
            {hasPassword ? '确认修改' : '确认设置'}
          </StudioButton>
        </form>
      </SettingsRow>
    </SettingsGroup>
  );
}
