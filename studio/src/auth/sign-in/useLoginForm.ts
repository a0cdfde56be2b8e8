/*
 * Holds everything typed into the sign-in dialog and runs its two requests, sending a code and
 * signing in. The account text is classified at each render, which selects the mode and the
 * checks. Both requests run through `attempt`, which keeps the busy flags and the error in step. A
 * code has to be sent before its boxes open, and each send uses up a captcha, so `captchaRefresh`
 * asks the captcha field for another.
 */
import { useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { loginWithOtp, loginWithPassword, sendLoginOtp } from '../account/accountApi.ts';
import { accountKindLabel, identifyAccount, usesOtp } from '../account/accountRules.ts';
import { useCountdown } from '../account/useCountdown.ts';
import { useAuth } from '../session/context.ts';
import { applyLoginSession, describeNoAnswer, isSignedIn } from './loginSession.ts';

export const CODE_LENGTH = 6;
/**
 * The wait after a successful send. After a refused one, the backend's `retryAfterSeconds` counts
 * instead, if given.
 */
export const RESEND_SECONDS = 60;

/** The state of the sign-in form. The text in the account field decides whether it asks for a password or a code. */
export function useLoginForm() {
  const { t } = useLanguage();
  const { setUser } = useAuth();
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const [otpCode, setOtpCode] = useState('');
  const [captchaText, setCaptchaText] = useState('');
  const [captchaId, setCaptchaId] = useState('');
  // A counter and not a flag, because each change of the value triggers one load.
  const [captchaRefresh, setCaptchaRefresh] = useState(0);
  const [otpSent, setOtpSent] = useState(false);
  const [sending, setSending] = useState(false);
  const [loading, setLoading] = useState(false);
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  const countdown = useCountdown();

  // Derived from the text and not stored, so the mode can't disagree with the field.
  const identity = identifyAccount(username);
  const { kind, normalized, valid } = identity;
  const isOtpMode = usesOtp(kind) && identity.confident;
  const channelLabel = kind === 'phone' ? t('auth.channel_phone', '短信') : t('auth.channel_email', '邮件');
  const malformed = t('auth.malformed', '{kind}格式不正确', { kind: accountKindLabel(kind) });
  const busy = sending || loading;

  /** A different account also clears the code, which was sent to the old one. */
  function changeUsername(text: string): void {
    setUsername(text);
    // Compares the normalized accounts, so "138 1234 5678" edited to "13812345678" keeps the code
    // and the countdown.
    if (identifyAccount(text).normalized === normalized) return;
    setOtpCode('');
    setOtpSent(false);
    setNotice('');
    countdown.reset();
  }

  // Takes the setter of the flag to raise, `setSending` or `setLoading`. The flag falls in
  // `finally`, so neither an early return nor a failed request leaves the form disabled.
  async function attempt(setRunning: (running: boolean) => void, work: () => Promise<void>): Promise<void> {
    setRunning(true);
    setError('');
    try {
      await work();
    } catch (failure) {
      setError(describeNoAnswer(failure));
    } finally {
      setRunning(false);
    }
  }

  async function handleSendOtp(): Promise<void> {
    const answer = captchaText.trim();
    if (!valid) return setError(malformed);
    if (!captchaId) {
      // Loads the captcha again. If that fails, its field says so.
      setError('');
      return setCaptchaRefresh((count) => count + 1);
    }
    if (!answer) return setError(t('auth.captcha_missing', '请先输入图形验证码'));
    setNotice('');
    await attempt(setSending, async () => {
      // `finally` asks for the new image even if the request failed on the way, since the backend
      // may have used up the captcha by then.
      const request = { account: normalized, captchaId, captchaText: answer };
      // The backend accepts each captcha only once, so every request is followed by a new image.
      const { ok, data } = await sendLoginOtp(request).finally(() => setCaptchaRefresh((count) => count + 1));
      setCaptchaText('');
      if (!ok || !data.success) {
        setError(data.message || t('auth.code_not_sent', '验证码发送失败'));
        // `otpSent` is left alone here: if an earlier code was sent to this account, its boxes
        // stay open.
        if (data.retryAfterSeconds) countdown.start(data.retryAfterSeconds);
        return;
      }
      setOtpSent(true);
      setNotice(t('auth.code_sent', '验证码已发送至 {target}', { target: data.maskedTarget || normalized }));
      countdown.start(RESEND_SECONDS);
    });
  }

  // Returns the first mistake, or null if the form can be sent. The format check goes by the kind
  // of account alone, so it also applies while the password is asked for.
  function findMistake(): string | null {
    if (!username.trim()) return t('auth.account_missing', '请输入账号');
    if (usesOtp(kind) && !valid) return malformed;
    if (!isOtpMode) return password.trim() ? null : t('auth.password_missing', '请输入密码');
    if (otpCode.length === CODE_LENGTH) return null;
    return t('auth.code_missing', '请输入 {digits} 位{channel}验证码', { digits: CODE_LENGTH, channel: channelLabel });
  }

  async function handleSubmit(): Promise<void> {
    const mistake = findMistake();
    if (mistake) return setError(mistake);
    await attempt(setLoading, async () => {
      const answer = await (isOtpMode
        ? loginWithOtp(normalized, otpCode)
        : loginWithPassword(username.trim(), password.trim()));
      // Setting the user closes the dialog and unmounts this form, so no field has to be reset.
      if (isSignedIn(answer)) return applyLoginSession(answer.data, setUser);
      setError(answer.data.message || t('auth.sign_in_failed', '登录失败，请检查账号与凭证'));
      // Emptying the code brings the focus back to its first box. When no answer came, `attempt`
      // catches the error before this line and the code stays for another try.
      if (isOtpMode) setOtpCode('');
    });
  }

  return {
    identity,
    isOtpMode,
    channelLabel,
    username,
    setUsername: changeUsername,
    password,
    setPassword,
    otpCode,
    setOtpCode,
    otpSent,
    captchaText,
    setCaptchaText,
    captchaRefresh,
    handleCaptchaChallenge: setCaptchaId,
    remaining: countdown.remaining,
    sending,
    loading,
    busy,
    /** False during a request and once a code was sent, so that a stray click or Escape doesn't close the dialog. */
    dismissible: !otpSent && !busy,
    error,
    notice,
    handleSendOtp,
    handleSubmit,
  };
}

export type LoginForm = ReturnType<typeof useLoginForm>;
