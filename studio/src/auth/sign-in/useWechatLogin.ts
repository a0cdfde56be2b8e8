import { useState } from 'react';
import { translate } from '#studio/i18n/language.tsx';
import { getWechatLoginUrl, loginWithWechat } from '../account/accountApi.ts';
import { useAuth } from '../session/context.ts';
import { applyLoginSession, describeNoAnswer, isSignedIn } from './loginSession.ts';

/** Signs in with WeChat. Only the desktop application can open WeChat's page and get its result. */
export function useWechatLogin() {
  const { setUser } = useAuth();
  const [pending, setPending] = useState(false);
  const [error, setError] = useState('');
  const authorize = globalThis.vantoroDesktop?.wechatAuthorize;

  /** Returns an error text, if there is one. Closing WeChat's page isn't an error. */
  async function signIn(): Promise<string | undefined> {
    const { ok, data } = await getWechatLoginUrl();
    const { authUrl, redirectUri = '' } = data;
    if (!ok || !authUrl) return data.message || translate('auth.wechat_closed', '微信登录暂未开放');
    const scanned = await authorize?.({ authUrl, redirectUri });
    if (!scanned) return undefined;
    const answer = await loginWithWechat(scanned.code, scanned.state);
    if (!isSignedIn(answer)) return answer.data.message || translate('auth.wechat_failed', '微信登录失败，请重试');
    applyLoginSession(answer.data, setUser);
    return undefined;
  }

  async function start(): Promise<void> {
    setPending(true);
    setError('');
    setError((await signIn().catch(describeNoAnswer)) ?? '');
    setPending(false);
  }

  return { available: Boolean(authorize), pending, error, start };
}
