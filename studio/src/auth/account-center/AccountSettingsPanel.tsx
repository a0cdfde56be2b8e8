/*
 * Picks one of three views from the session's auth context: a loading line, a row that offers to
 * sign in, or the user's avatar, names and credit balance. The component keeps no state and
 * requests nothing itself, so it changes only when the context or the language does. Its buttons
 * just call the context's functions for the login and credits modals.
 */
import { Coins, LogIn, User } from 'lucide-react';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatCreditsAmount } from '../amounts.ts';
import { useAuth } from '../session/context.ts';

/** Shows the signed-in account and its credits. */
export function AccountSettingsPanel() {
  const { t } = useLanguage();
  const { user, loading, openLoginModal, openCreditsModal } = useAuth();
  const title = t('settings.group.account', '账号');
  // Tested before `user`, so that a session that is still loading doesn't show the sign-in row.
  if (loading) return <p className="text-muted">{t('common.loading', '加载中…')}</p>;
  // This return also narrows `user`, which the destructuring below relies on.
  if (!user) {
    return (
      <SettingsGroup title={title}>
        <SettingsRow
          title={t('settings.account.not_logged_in', '未登录')}
          desc={t('settings.account.login_desc', '登录后可查看积分余额')}
          control={
            <StudioButton onClick={() => openLoginModal()}>
              <LogIn />
              {t('auth.login_button', '登录')}
            </StudioButton>
          }
        />
      </SettingsGroup>
    );
  }
  // An empty or missing `nickname` falls back to `username`: with nickname '' and username 'dev',
  // both text lines read 'dev'. An empty `avatarUrl` is treated like a missing one and gives the
  // icon.
  const { avatarUrl, nickname, username, credits } = user;
  return (
    <SettingsGroup title={title}>
      <SettingsRow
        title={t('settings.account.profile', '账号')}
        desc={t('settings.account.center_desc', '账号信息、登录方式、积分与计费秘钥都在「账号与安全」中管理')}
      >
        <div className="flex items-center gap-3">
          <span className="flex size-10 flex-none items-center justify-center overflow-hidden rounded-full bg-hover text-muted">
            {avatarUrl ? (
              <img src={avatarUrl} alt="" draggable={false} className="size-full object-cover" />
            ) : (
              <User size={18} />
            )}
          </span>
          <div className="min-w-0">
            <p className="truncate text-base font-semibold">{nickname || username}</p>
            <p className="truncate text-muted">{username}</p>
          </div>
        </div>
      </SettingsRow>
      <SettingsRow
        title={t('settings.account.credits', '积分余额')}
        desc={t('settings.account.credits_desc', '智能体与生成能力消耗积分，明细可在状态栏查看')}
        control={
          <>
            <b className="mr-1 text-lg font-semibold tabular-nums">{formatCreditsAmount(credits)}</b>
            <StudioButton onClick={() => openCreditsModal()}>
              <Coins />
              {t('settings.account.buy_credits', '购买积分')}
            </StudioButton>
          </>
        }
      />
    </SettingsGroup>
  );
}
