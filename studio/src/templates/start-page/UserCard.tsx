/*
 * Draws the account box from the state of `useAuth`: empty shapes while the session is loading, an
 * invitation to sign in without a user, otherwise the name, the menu and the credits. The contents
 * keep no state of their own. Their buttons call functions of the auth context, and the card
 * changes when that context does.
 */
import { ChevronRight, Ellipsis, User } from 'lucide-react';
import type { ReactNode } from 'react';
import { formatCreditsAmount } from '#studio/auth/amounts.ts';
import { type AuthUser, useAuth } from '#studio/auth/session/context.ts';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';

/** Shows the signed-in user. Its three states have the same height, so nothing moves when the session check ends. */
export function WelcomeUserCard() {
  const { user, loading } = useAuth();
  // The fixed height of this box keeps the page still. `justify-between` puts the second row of
  // `SignedOut` and `Account` at the bottom. `loading` is tested first, so the placeholder is
  // shown even if a user is already set.
  return (
    <div
      aria-busy={loading}
      className="flex h-28 flex-none flex-col justify-between rounded-lg border border-line bg-app p-3"
    >
      {loading ? <Placeholder /> : user ? <Account user={user} /> : <SignedOut />}
    </div>
  );
}

/**
 * The circle has the size of `Avatar`, and the two bars stand for the two lines of text beside it.
 * Change them together.
 */
function Placeholder() {
  return (
    <div className="start-page-late flex items-center gap-3">
      <span className="size-9 flex-none rounded-full bg-raised" />
      <div className="flex flex-1 flex-col gap-2">
        <span className="h-3 w-1/2 rounded-sm bg-raised" />
        <span className="h-3 w-4/5 rounded-sm bg-raised" />
      </div>
    </div>
  );
}

function SignedOut() {
  const { t } = useLanguage();
  // The button calls `openLoginModal` through an arrow function, which keeps the click event from
  // arriving as its argument.
  const { openLoginModal } = useAuth();
  return (
    <>
      <div className="flex items-center gap-3">
        <Avatar />
        <div className="min-w-0">
          <h3 className="truncate text-base font-semibold">{t('welcome.login_card.not_logged_in', '未登录')}</h3>
          <p className="line-clamp-2 text-xs leading-4 text-balance text-muted">
            {t('welcome.login_card.hint', '登录使用 AI 智能体与专业导出')}
          </p>
        </div>
      </div>
      <StudioButton size="compact" onClick={() => openLoginModal()}>
        {t('welcome.login_card.sign_in', '立即登录')}
        <ChevronRight />
      </StudioButton>
    </>
  );
}

function Account({ user: { nickname, username, avatarUrl, credits } }: { user: AuthUser }) {
  const { t } = useLanguage();
  const { signingOut, logout, openCreditsModal } = useAuth();
  // `||` also skips empty strings: the nickname '' with the username 'lin' gives 'lin'. If both
  // are empty, the translated word is shown and the line with the @ is left out.
  const name = nickname || username || t('welcome.login_card.user_fallback', '创作者');
  const more = t('welcome.login_card.more', '更多');
  // During sign-out a status text takes the place of the username, so the row keeps its two lines.
  // Missing credits are shown as 0.
  return (
    <>
      <div className="flex items-center gap-3">
        <Avatar>
          {avatarUrl && <img src={avatarUrl} alt="" draggable={false} className="size-full object-cover" />}
        </Avatar>
        <div className="min-w-0 flex-1">
          <p title={name} className="truncate text-base font-semibold">
            {name}
          </p>
          {signingOut ? (
            <p role="status" className="truncate text-xs text-muted">
              {t('auth.signing_out', '正在退出…')}
            </p>
          ) : (
            username && <p className="truncate text-xs text-muted">@{username}</p>
          )}
        </div>
        <DropdownMenu
          align="end"
          minWidth={140}
          ariaLabel={more}
          trigger={
            <IconButton label={more}>
              <Ellipsis />
            </IconButton>
          }
          items={[{ id: 'sign-out', label: t('welcome.login_card.sign_out', '退出登录'), danger: true }]}
          onPick={() => void logout()}
        />
      </div>
      <div className="flex items-center gap-2 border-t border-line pt-2">
        <span className="text-muted">{t('welcome.login_card.credits', '积分')}</span>
        <span className="min-w-0 flex-1 truncate font-semibold tabular-nums">{formatCreditsAmount(credits ?? 0)}</span>
        <StudioButton size="compact" onClick={() => openCreditsModal()}>
          {t('welcome.login_card.recharge', '充值')}
        </StudioButton>
      </div>
    </>
  );
}

/**
 * `||` matters here: without a picture `Account` passes the value of `avatarUrl` itself, and an
 * empty string would get past `??` and leave the circle blank.
 */
function Avatar({ children }: { children?: ReactNode }) {
  return (
    <span className="flex size-9 flex-none items-center justify-center overflow-hidden rounded-full bg-raised text-muted">
      {children || <User size={18} aria-hidden />}
    </span>
  );
}
