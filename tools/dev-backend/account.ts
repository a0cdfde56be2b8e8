// Signing in, and what an author can change of the account.
import { type Answer, type ApiCall, DEV_TOKEN, type DevUser, refused, type Routes, succeed } from './routes.ts';

/** What the stand-in takes for right at its start. */
export const DEV_SIGN_IN = { password: 'dev-password', captcha: '2468', code: '123456' };

/**
 * The text comes from the same constant that the otp/send route compares with, so the picture and
 * the check stay in step when it changes.
 */
const CAPTCHA = `<svg xmlns="http://www.w3.org/2000/svg" width="120" height="40" viewBox="0 0 120 40">
  <rect width="120" height="40" fill="#e8e8ee"/>
  <text x="60" y="29" font-family="monospace" font-size="26" letter-spacing="6" text-anchor="middle">${DEV_SIGN_IN.captcha}</text>
</svg>`;

/**
 * Only a cast, with no check at run time. Any field may be missing, which is why callers give
 * defaults or compare with undefined in mind.
 */
const fieldsOf = ({ json }: ApiCall) => json as Record<string, string | undefined>;
/**
 * Keeps the first three characters and hides the next four: abcdefghij becomes abc****hij. An
 * account of fewer than seven characters comes back unchanged.
 */
const mask = (account = '') => account.replace(/(?<=^.{3}).{4}/, '****');

/**
 * Both addresses are built from the Host header, so they lead back to the host and port that the
 * caller used.
 */
const wechatPage = ({ headers: { host } }: ApiCall): Answer => ({
  body: { authUrl: `http://${host}/dev/wechat`, redirectUri: `http://${host}/dev/scanned` },
});

/**
 * Builds the route table over state held in this closure. A further call starts again with the
 * initial password and security flags, but the user object belongs to the caller and keeps a
 * changed username.
 */
export function accountRoutes(user: DevUser): Routes {
  // A copy that the password route replaces; DEV_SIGN_IN keeps the starting value.
  let { password } = DEV_SIGN_IN;
  const security = {
    phoneBound: false,
    emailBound: false,
    hasPassword: true,
    wechatBound: false,
    canChangeUsername: true,
  };
  // The successful end of each way to sign in. The expiry is in whole seconds, one day ahead,
  // hence the division of the milliseconds by 1000.
  const signIn = () => succeed({ token: DEV_TOKEN, expiresAt: Math.floor(Date.now() / 1000) + 86_400, user });
  // Merges the fields into the shared security object, so the next read of the security route
  // reports them. The email and phone fields don't exist until a bind adds them.
  const change = (fields: object) => {
    Object.assign(security, fields);
    return succeed();
  };

  return {
    'GET /api/auth/me': () => succeed({ user }),
    'POST /api/auth/logout': () => succeed(),
    // The identity provider, with "<backend>/dev" as VTS_SSO_ISSUER: it agrees at once.
    'GET /dev/api/sso/authorize': ({ query: { redirect_uri: back, state = '' } }) => ({
      status: 302,
      headers: { location: `${back}?${new URLSearchParams({ code: 'dev-code', state }).toString()}` },
      body: '',
    }),
    'POST /api/auth/oidc/exchange': signIn,
    'GET /api/auth/captcha': () => succeed({ captchaId: 'dev-captcha', svg: CAPTCHA, expiresIn: 300 }),
    'POST /api/auth/login': (call) => {
      // Compares with the current username and password, so a change of either one applies from
      // the next sign-in.
      const given = fieldsOf(call);
      return given.username === user.username && given.password === password ? signIn() : refused('用户名或密码错误');
    },
    'POST /api/auth/otp/send': (call) => {
      // No code is sent anywhere: a right captcha only returns the masked target, and otp/login
      // then expects the fixed code.
      const { account, captchaText } = fieldsOf(call);
      return captchaText === DEV_SIGN_IN.captcha ? succeed({ maskedTarget: mask(account) }) : refused('图形验证码错误');
    },
    'POST /api/auth/otp/login': (call) =>
      fieldsOf(call).code === DEV_SIGN_IN.code ? signIn() : refused('验证码错误或已过期'),

    'GET /api/auth/account/security': () => succeed({ security: { ...security, username: user.username } }),
    'POST /api/auth/account/bind/send': (call) => succeed({ maskedTarget: mask(fieldsOf(call).account) }),
    'POST /api/auth/account/bind': (call) => {
      const { account = '', code } = fieldsOf(call);
      if (code !== DEV_SIGN_IN.code) return refused('验证码错误或已过期');
      // An @ decides which kind of account is bound. An email address is stored whole, a phone
      // number only in its masked form.
      return change(
        account.includes('@') ? { email: account, emailBound: true } : { phone: mask(account), phoneBound: true },
      );
    },
    'POST /api/auth/account/password': (call) => {
      const { oldPassword, newPassword = '' } = fieldsOf(call);
      if (oldPassword !== password) return refused('当前密码不正确');
      // Refuses a short password, and one made of digits only or of the letters a to z only. So
      // 12345678 and abcdefgh fail, while abcd1234 and abcd-efg pass.
      if (newPassword.length < 8 || /^(\d+|[a-z]+)$/i.test(newPassword))
        return refused('密码至少 8 位，不可纯数字或纯字母');
      // Comes after both checks, so a refused change leaves the old password in force.
      password = newPassword;
      return succeed();
    },
    'POST /api/auth/account/username': (call) => {
      // The flag is cleared by the first change, so a second one ends here.
      if (!security.canChangeUsername) return refused('用户名只能修改一次');
      // Changes the caller's object in place, so auth/me and the password sign-in use the new name
      // at once.
      user.username = fieldsOf(call).username ?? user.username;
      return change({ canChangeUsername: false });
    },

    'POST /api/auth/wechat/auth-url': wechatPage,
    'POST /api/auth/wechat/bind-url': wechatPage,
    'GET /dev/wechat': () => ({
      headers: { 'content-type': 'text/html; charset=utf-8' },
      body: '<!doctype html><title>微信登录</title><a href="/dev/scanned?code=scanned&state=dev">扫码</a>',
    }),
    'POST /api/auth/wechat/exchange': (call) =>
      fieldsOf(call).code === 'scanned' ? signIn() : refused('微信授权已失效'),
    'POST /api/auth/wechat/bind': (call) =>
      fieldsOf(call).code === 'scanned' ? change({ wechatBound: true }) : refused('微信授权已失效'),
    'POST /api/auth/wechat/unbind': () => change({ wechatBound: false }),
  };
}
