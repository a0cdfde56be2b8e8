/*
 * Renders the sign-in dialog while the shared auth state says it is open. `useLoginForm` holds
 * what was typed and decides between a password field and `CodeFields`, which adds the captcha,
 * the code boxes and the send button. A submit goes through the form to the backend, and a
 * successful one sets the user, upon which the session closes the dialog. `WechatLogin` is a
 * separate way in, with its own pending state and error. During a request of the form, the fields
 * are disabled and a translucent layer covers the content.
 */
import { Lock, LoaderCircle, LogIn, Mail, MailCheck, MessageSquare, User } from 'lucide-react';
import { type FocusEventHandler, type ReactNode, useEffect, useRef } from 'react';
import { appLogoUrl } from '#studio/components/appLogo.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { accountKindLabel } from '../account/accountRules.ts';
import { OtpInput } from '../account/OtpInput.tsx';
import { useAuth } from '../session/context.ts';
import { CaptchaField } from './CaptchaField.tsx';
import { CODE_LENGTH, type LoginForm, useLoginForm } from './useLoginForm.ts';
import { useWechatLogin } from './useWechatLogin.ts';

/** The sign-in dialog. Its content is mounted anew at each opening, so the fields start empty. */
export function LoginModal() {
  return useAuth().loginModalOpen && <LoginModalContent />;
}

/**
 * The account field keeps its place in the tree while the password field and `CodeFields` are
 * exchanged below it. So it keeps the focus when a typed character switches the mode.
 */
function LoginModalContent() {
  const { t } = useLanguage();
  const { loginReason, closeLoginModal } = useAuth();
  const form = useLoginForm();
  const { isOtpMode, busy, dismissible, sending, loading } = form;
  const keepFocus = useKeptFocus(busy);
  // Shown only if the dialog was opened without a reason. A reason, such as an expired session,
  // takes its place.
  const offer = isDesktopRuntime()
    ? t('auth.login_reason', '登录后可使用 AI 智能体。作品已保存在本地，不登录也会自动保存。')
    : t('auth.login_to_begin', '登录后开始创作');

  return (
    <DialogWindow
      title={t('auth.login_title', '用户登录')}
      icon={<img src={appLogoUrl} alt="" className="size-4" />}
      width={380}
      height="fit-content"
      trapFocus
      maskClosable={dismissible}
      escClosable={dismissible}
      onClose={closeLoginModal}
    >
      <div className="relative flex flex-col gap-4 p-1">
        <header className="flex items-center gap-3">
          <img src={appLogoUrl} alt="" className="size-9" draggable={false} />
          <span className="text-lg font-semibold">Vantoro.AI Studio</span>
        </header>
        <p className="text-muted">{translateReport(loginReason) || offer}</p>
        <Messages {...form} />
        <form
          noValidate
          onFocus={keepFocus}
          className="flex flex-col gap-3"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load a page, which loses
            // everything typed.
            event.preventDefault();
            // The promise can be dropped, since `attempt` in the form hook turns a failed request
            // into an error message.
            void form.handleSubmit();
          }}
        >
          <Field label={t('settings.group.account', '账号')} icon={<User />}>
            <input
              className="studio-input h-9 pl-8"
              placeholder={t('auth.account_hint', '请输入用户名/手机号/邮箱')}
              autoComplete="username"
              autoFocus
              value={form.username}
              disabled={busy}
              onChange={(event) => form.setUsername(event.target.value)}
            />
          </Field>
          {isOtpMode ? (
            <CodeFields {...form} />
          ) : (
            <Field label={t('auth.password_label', '密码')} icon={<Lock />}>
              <input
                className="studio-input h-9 pl-8"
                type="password"
                placeholder={t('auth.password_hint', '请输入密码')}
                autoComplete="current-password"
                value={form.password}
                disabled={busy}
                onChange={(event) => form.setPassword(event.target.value)}
              />
            </Field>
          )}
          <StudioButton type="submit" variant="primary" className="mt-1 h-9" disabled={busy}>
            {busy ? <LoaderCircle className="animate-spin" /> : <LogIn />}
            {sending
              ? t('auth.wait', '请稍候…')
              : loading
                ? t('auth.signing_in', '正在登录…')
                : isOtpMode
                  ? t('auth.sign_in_or_up', '登录 / 注册')
                  : t('auth.login_button', '登录')}
          </StudioButton>
          {isOtpMode && form.identity.valid && (
            <p className="text-center text-xs text-faint">
              {t('auth.first_time', '首次使用该{kind}登录将自动为你创建账号', {
                kind: accountKindLabel(form.identity.kind),
              })}
            </p>
          )}
        </form>
        <WechatLogin disabled={busy} />
        {busy && <div className="absolute -inset-4 cursor-progress bg-panel/40" />}
      </div>
    </DialogWindow>
  );
}

/**
 * An error hides the notice but doesn't delete it. After a refused code, the next attempt clears
 * the error, and the notice telling where the code was sent shows again. With both texts empty,
 * nothing is rendered.
 */
function Messages({ error, notice }: Pick<LoginForm, 'error' | 'notice'>) {
  if (error) return <Banner tone="err" text={error} />;
  return notice && <Banner tone="ok" icon={MailCheck} text={notice} />;
}

/**
 * The label wraps the input, which names it without an id. The icon lies over the input's left
 * edge and lets clicks through, so a click on it still reaches the input. Inputs need left padding
 * (`pl-8`) to keep their text clear of it.
 */
function Field({ label, icon, children }: { label: string; icon: ReactNode; children: ReactNode }) {
  return (
    <label className="flex flex-col gap-1.5">
      {label}
      <span className="relative [&>svg]:pointer-events-none [&>svg]:absolute [&>svg]:top-2.5 [&>svg]:left-2.5 [&>svg]:size-4 [&>svg]:text-faint">
        {children}
        {icon}
      </span>
    </label>
  );
}

/**
 * Takes the whole form, as the captcha, the code and the send button depend on each other: a send
 * needs the captcha's id and digits, and the boxes stay disabled until a code was sent.
 */
function CodeFields(form: LoginForm) {
  const { t } = useLanguage();
  const { channelLabel: channel, busy, sending, otpSent, remaining } = form;
  const channelIcon = form.identity.kind === 'phone' ? <MessageSquare size={14} /> : <Mail size={14} />;
  // The order matters. A running request comes first, then the waiting time, then whether a code
  // was sent. A refused first send with a wait of 30 seconds counts down too, and afterwards
  // offers to get a code, not to resend one, because `otpSent` is still false.
  const sendLabel = () => {
    if (sending) return t('auth.sending_code', '发送中…');
    if (remaining > 0) return t('auth.resend_in', '{seconds} 秒后可重发', { seconds: remaining });
    return otpSent
      ? t('auth.resend_code', '重新发送{channel}验证码', { channel })
      : t('auth.get_code', '获取{channel}验证码', { channel });
  };
  // `autoFocus` of the code boxes turns true when a send succeeds, and again when a refused code
  // has been emptied. It is false during requests, while the boxes are disabled and can't take the
  // focus.
  return (
    <>
      <CaptchaField
        value={form.captchaText}
        onChange={form.setCaptchaText}
        onChallengeChange={form.handleCaptchaChallenge}
        disabled={busy}
        refreshToken={form.captchaRefresh}
      />
      <div role="group" aria-labelledby="one-time-code" className="flex flex-col gap-1.5">
        <span id="one-time-code" className="flex items-center gap-1.5">
          {channelIcon}
          {t('auth.code_label', '{channel}验证码', { channel })}
        </span>
        <OtpInput
          length={CODE_LENGTH}
          value={form.otpCode}
          onChange={form.setOtpCode}
          disabled={busy || !otpSent}
          autoFocus={otpSent && !busy && !form.otpCode}
        />
      </div>
      <StudioButton className="h-9" disabled={busy || remaining > 0} onClick={() => void form.handleSendOtp()}>
        {sending ? <LoaderCircle className="animate-spin" /> : channelIcon}
        <span className="tabular-nums">{sendLabel()}</span>
      </StudioButton>
    </>
  );
}

/**
 * The button is blocked during a request of the form as well as during its own, so that two
 * sign-ins aren't started side by side from this dialog. Its error is shown below it, apart from
 * the form's messages.
 */
function WechatLogin({ disabled }: { disabled: boolean }) {
  const { t } = useLanguage();
  const { available, pending, error, start } = useWechatLogin();
  // Hides the divider too, which would otherwise announce other ways to sign in with none below
  // it. It has to follow the hooks, which must run in every render.
  if (!available) return null;
  const label = t('auth.wechat', '微信扫码登录');
  return (
    <div className="flex flex-col items-center gap-3">
      <div className="flex w-full items-center gap-3 text-xs text-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
        {t('auth.other_ways', '其他登录方式')}
      </div>
      <button
        type="button"
        title={label}
        aria-label={label}
        className="flex size-10 items-center justify-center rounded-full border border-line-strong bg-raised text-ok hover:bg-hover disabled:opacity-45"
        disabled={disabled || pending}
        onClick={() => void start()}
      >
        {pending ? <LoaderCircle size={20} className="animate-spin" /> : <WechatIcon />}
      </button>
      {error && (
        <p role="alert" className="text-center text-err">
          {error}
        </p>
      )}
    </div>
  );
}

/**
 * Takes its colour from the button's text. It is hidden from screen readers, as the button carries
 * the label.
 */
const WechatIcon = () => (
  <svg viewBox="0 0 24 24" width={22} height={22} fill="currentColor" aria-hidden>
    <path d="M9 4C5 4 2 6.6 2 9.9c0 1.9 1 3.5 2.6 4.6L4 16.6l2.5-1.3a9 9 0 0 0 2.9.3A5.6 5.6 0 0 1 9.2 14c0-3.3 3.1-5.9 7.1-5.9C15.5 5.7 12.5 4 9 4Z" />
    <path d="M22 14.1c0-2.8-2.7-5-6-5s-6 2.2-6 5 2.7 5 6 5c.7 0 1.4-.1 2-.3l2.1 1.1-.5-1.8a4.7 4.7 0 0 0 2.4-4Z" />
  </svg>
);

/** Gives the focus back after a request, since fields and buttons lose it while they are disabled. */
function useKeptFocus(busy: boolean): FocusEventHandler {
  // The element in the form that was focused last. A ref is enough, because nothing rendered
  // depends on it.
  const last = useRef<HTMLElement>(null);
  // Runs after the render that enabled the fields again, since a disabled element can't be
  // focused. If an input or button already has the focus, it stays there, so a user who moved on
  // isn't pulled back. At mount `busy` is false as well, and without a remembered element nothing
  // happens.
  useEffect(() => {
    if (!busy && !document.activeElement?.matches('input, button')) last.current?.focus();
  }, [busy]);
  // React's focus events bubble, so one handler on the form hears of all its fields and buttons.
  return ({ target }) => void (last.current = target as HTMLElement);
}
