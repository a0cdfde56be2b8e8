import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import type { LoginResponse, PostResult } from '../account/accountApi.ts';
import type { AuthState } from '../session/context.ts';

const WEEK_SECONDS = 7 * 86_400;

export const isSignedIn = ({ ok, data }: PostResult<LoginResponse>): boolean =>
  ok && data.success === true && Boolean(data.user);

/** The main process keeps the token of a desktop session; a plain browser has its cookies. */
export function applyLoginSession({ user, token, expiresAt }: LoginResponse, setUser: AuthState['setUser']): void {
  if (!user) return;
  if (token) {
    const session = {
      jwt: token,
      expiresAt: expiresAt || Math.floor(Date.now() / 1000) + WEEK_SECONDS,
      vtsUserId: user.userId,
      nickname: user.nickname,
      avatarUrl: user.avatarUrl,
      isAdmin: user.isAdmin,
    };
    // Held also when it can't be saved: the user is signed in until the studio ends.
    globalThis.vantoroDesktop?.setToken(session).catch(() => undefined);
  }
  setUser(user);
}

export const describeNoAnswer = (error: unknown): string =>
  translate('auth.no_answer', '网络连接失败: {reason}', { reason: errorText(error) });
