/*
 * Shows one of three things in the top bar: the account's menu, a busy placeholder or a sign-in
 * button. The session context decides which, and also supplies the actions for signing in, signing
 * out and topping up credits. When there is no user, the account dialog is closed as well, since
 * it may have been opened from this menu.
 */
import { Clock, Coins, LogOut, Shield, User } from 'lucide-react';
import { type ReactNode, useEffect } from 'react';
import { formatCreditsAmount } from '#studio/auth/amounts.ts';
import { type AuthUser, useAuth } from '#studio/auth/session/context.ts';
import { useDialog } from '#studio/components/dialog/dialogs.tsx';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getTopBarCommandHandlers } from '#studio/registries/handlers.ts';
import { IconChevronDown } from '../frame.tsx';

/** The signed-in user, their credit balance, and sign-in or sign-out. */
export function UserMenu() {
  const { t } = useLanguage();
  const { user, loading, signingOut, openLoginModal } = useAuth();
  const { close } = useDialog();
  const isSignedOut = !user;
  // Depends on whether there is a user, not on the user object, so a refreshed balance doesn't run
  // it again. It also runs on a first render without a user.
  useEffect(() => {
    if (isSignedOut) close('builtin.dialog.accountCenter');
  }, [isSignedOut, close]);

  // The order matters. A known user keeps the menu even while the session is loading again, but
  // signing out replaces it at once, so that no entry can be picked meanwhile.
  if (user && !signingOut) return <AccountMenu user={user} />;
  if (loading || signingOut) {
    return (
      <span aria-busy className="studio-btn studio-btn--compact text-faint">
        <Avatar />
        {signingOut ? t('auth.signing_out', '正在退出…') : '…'}
      </span>
    );
  }
  return (
    <StudioButton
      variant="ghost"
      size="compact"
      title={t('auth.login_tooltip', '登录创作者账号')}
      onClick={() => openLoginModal()}
    >
      <Avatar />
      {t('auth.login_button', '登录')}
    </StudioButton>
  );
}

function AccountMenu({ user }: { user: AuthUser }) {
  const { t } = useLanguage();
  const { openCreditsModal, logout } = useAuth();
  // An empty nickname falls back to the username too, which is why this isn't a check for null.
  const name = user.nickname || user.username;
  // The last branch signs out for every id not named before it. A new entry needs its own branch
  // above that one.
  const pick = (id: string) => {
    if (id === 'top-up') openCreditsModal();
    else if (id === 'account') getTopBarCommandHandlers().openAccountCenter?.();
    else void logout();
  };
  return (
    <DropdownMenu
      align="end"
      minWidth={200}
      ariaLabel={name}
      items={[
        { id: 'who', header: true, label: <AccountHead user={user} /> },
        { id: 'sep-who', separator: true },
        { id: 'top-up', icon: <Coins />, label: t('topbar.user.top_up', '充积分') },
        { id: 'account', icon: <Shield />, label: t('topbar.user.security', '账号与安全') },
        { id: 'sign-out', icon: <LogOut />, label: t('auth.logout', '退出登录') },
      ]}
      onPick={pick}
      trigger={
        <StudioButton variant="ghost" size="compact" title={name}>
          <Avatar url={user.avatarUrl} />
          <span className="max-w-24 truncate leading-normal">{name}</span>
          <IconChevronDown className="top-bar-chevron" />
        </StudioButton>
      }
    />
  );
}

/**
 * The nickname and username are left out when empty. A missing balance is shown as 0. The expiry
 * date is cut from the text, so "2030-05-01T20:00:00Z" gives "2030-05-01" with no shift to the
 * local time zone.
 */
function AccountHead({ user: { nickname, username, credits, expiresAt } }: { user: AuthUser }) {
  const { t } = useLanguage();
  return (
    <div className="flex flex-col gap-0.5 font-normal text-muted">
      {nickname && <b className="text-sm font-semibold text-text">{nickname}</b>}
      {username && <span>{t('topbar.user.account', '账号：{name}', { name: username })}</span>}
      <Fact icon={<Coins size={12} />}>
        {t('topbar.user.credits', '积分：{amount}', { amount: formatCreditsAmount(credits ?? 0) })}
      </Fact>
      {expiresAt && (
        <Fact icon={<Clock size={12} />}>
          {t('topbar.user.valid_until', '账号有效期至：{date}', { date: expiresAt.slice(0, 10) })}
        </Fact>
      )}
    </div>
  );
}

/**
 * Digits have equal widths, so amounts and dates line up.
 */
const Fact = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <span className="flex items-center gap-1.5 tabular-nums">
    {icon}
    <span>{children}</span>
  </span>
);

/**
 * A missing or empty address shows the generic icon, as in the signed-out and busy states. The
 * image has an empty alt text because the name stands next to it.
 */
const Avatar = ({ url }: { url?: string | undefined }) => (
  <span className="flex size-4.5 flex-none items-center justify-center overflow-hidden rounded-full bg-hover">
    {url ? <img src={url} alt="" draggable={false} className="size-full object-cover" /> : <User aria-hidden />}
  </span>
);
