import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import type { LoginResponse, PostResult } from '../account/accountApi.ts';
import type { AuthState } from '../session/context.ts';

const WEEK_SECONDS = 7 * 86_400;

export const isSignedIn = ({ ok, data }: PostResult<LoginResponse>): boolean =>
  ok && data.success === true && Boolean(data.user);

/** Signs the user in with the backend's answer. The desktop's main process keeps the token; browsers use cookies. */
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
    // If saving fails, the main process still keeps the token until the studio closes.
    globalThis.vantoroDesktop?.setToken(session).catch(() => undefined);
  }
  setUser(user);
}

export const describeNoAnswer = (error: unknown): string =>
  translate('auth.no_answer', '网络连接失败: {reason}', { reason: errorText(error) });
