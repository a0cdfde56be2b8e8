// Sign-in with the account that all products share: in the system's browser, which hands a code back to this machine.
import { createHash, randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { say } from '../language.ts';
import type { DesktopToken } from '../bridge/records.ts';
import { VTS_API_BASE } from './reachability.ts';
import { postCodeExchange, type SignInReply, tokenFromReply } from './token.ts';

/** The deployment's identity provider, and the studio's client id there. */
const DEFAULT_SSO_ISSUER = process.env.VTS_SSO_ISSUER ?? 'https://account.corvellina.invalid';
const DEFAULT_SSO_CLIENT_ID = process.env.VTS_SSO_CLIENT_ID ?? '';

export const SIGN_IN_TIMEOUT_MS = 120_000;

export interface OidcSignInSettings {
  openAddress: (address: string) => Promise<void>;
  /**
   * Awaited before the success page is sent. If it rejects, the browser gets the 500 page and the
   * sign-in yields null.
   */
  adopt: (token: DesktopToken) => Promise<void>;
  apiBase?: string;
}

interface Flow {
  verifier: string;
  state: string;
  /**
   * Empty until the server has its port. The same string then goes into the authorization address
   * and the exchange, where OAuth requires the two to match.
   */
  redirectUri: string;
  /**
   * Set by `end`, and read after the exchange to notice that the time ran out meanwhile.
   */
  hasEnded?: boolean;
}

interface BrowserPage {
  status: number;
  heading: string;
  text: string;
}

/**
 * Each attempt opens a server on a loopback port, sends the browser to the provider with that
 * address and waits for it to return. `#answer` takes the request, `#finish` judges it, and the
 * attempt's `end` settles the promise.
 */
export class OidcSignIn {
  readonly #settings: Required<OidcSignInSettings>;
  #activeLoopbackServer: Server | null = null;

  constructor(settings: OidcSignInSettings) {
    this.#settings = { apiBase: VTS_API_BASE, ...settings };
  }

  /** Signs in through the system's browser. Null if the sign-in is refused, fails or takes too long. */
  startOidcAuthorizationFlow(
    issuer = DEFAULT_SSO_ISSUER,
    clientId = DEFAULT_SSO_CLIENT_ID,
  ): Promise<DesktopToken | null> {
    if (!clientId) console.warn('[oidcAuth] 未配置统一账号的客户端标识（VTS_SSO_CLIENT_ID）');
    // Takes no new connections for the earlier attempt. Its promise is not settled here; unless an
    // answer is already being handled, its own timer does that.
    this.#activeLoopbackServer?.close();
    const flow: Flow = { verifier: randomString(), state: randomString(16), redirectUri: '' };

    return new Promise((resolve) => {
      const server = createServer((request, response) => {
        void this.#answer(flow, request, response).then((outcome) => outcome !== 'waiting' && end(outcome));
      });
      // May run twice, for instance on the timeout and again when a late exchange returns. The
      // promise keeps its first result.
      const end = (token: DesktopToken | null) => {
        flow.hasEnded = true;
        clearTimeout(timer);
        // An older attempt that ends late must not clear the entry of a newer one.
        if (this.#activeLoopbackServer === server) this.#activeLoopbackServer = null;
        server.close();
        resolve(token);
      };
      const fail = (error: unknown) => {
        console.warn('[oidcAuth] 无法开始统一账号登录:', error);
        end(null);
      };
      // Declared after `end`, which uses it; that works because `end` is called only from later
      // callbacks. The last argument is passed on to `end` as the token.
      const timer = setTimeout(end, SIGN_IN_TIMEOUT_MS, null);
      this.#activeLoopbackServer = server;
      // Port 0 lets the system pick a free one, so the redirect address can be built only once the
      // server listens.
      server.on('error', fail).listen(0, '127.0.0.1', () => {
        flow.redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`;
        this.#settings.openAddress(authorizationAddress(issuer, clientId, flow)).catch(fail);
      });
    });
  }

  async #answer(
    flow: Flow,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<DesktopToken | null | 'waiting'> {
    try {
      const { pathname, searchParams } = new URL(request.url ?? '', flow.redirectUri);
      // Browsers also ask for things like `/favicon.ico`; such a request must not end the attempt.
      if (pathname !== '/callback') {
        response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Not Found');
        return 'waiting';
      }
      const { token, page } = await this.#finish(flow, searchParams);
      // Sent before the outcome is returned, because the caller closes the server as soon as it
      // has one.
      sendPage(response, page);
      return token;
    } catch (error) {
      const text = (error instanceof Error && error.message) || say('处理授权请求发生异常');
      sendPage(response, { status: 500, heading: say('内部错误'), text });
      return null;
    }
  }

  async #finish(flow: Flow, query: URLSearchParams): Promise<{ token: DesktopToken | null; page: BrowserPage }> {
    const { verifier, state, redirectUri } = flow;
    const refused = (heading: string, text: string) => ({ token: null, page: { status: 400, heading, text } });
    const error = query.get('error');
    if (error) {
      // Without a description the reason is just the error code, with no colon after it. The line
      // break that follows shows in the page through `white-space: pre-line`.
      const reason = [error, query.get('error_description')].filter(Boolean).join(': ');
      return refused(say('授权失败'), `${reason}\n${say('请返回 Vantoro.AI Studio 客户端重试。')}`);
    }
    const code = query.get('code');
    // Only a code that comes with this attempt's state is exchanged; a mismatch ends the attempt
    // without asking the backend.
    if (!code || query.get('state') !== state) {
      return refused(say('授权校验失败'), say('State 状态校验不匹配，已被安全拦截。'));
    }
    const answer = await postCodeExchange(this.#settings.apiBase, { code, codeVerifier: verifier, redirectUri });
    // A body that is not JSON throws here, and `#answer` turns that into the 500 page.
    const reply = (await answer.json()) as SignInReply;
    const token = tokenFromReply(reply);
    if (!token) return refused(say('登录兑换失败'), reply.message || say('服务端换票失败'));
    // The sign-in has timed out, and the studio was told that nobody signed in.
    if (flow.hasEnded) return refused(say('登录兑换失败'), say('登录已超时，请返回 Vantoro.AI Studio 客户端重试。'));
    await this.#settings.adopt(token);
    const text = say('已成功连接 Corvellina 统一账号，请返回 Vantoro.AI Studio 继续创作。');
    return { token, page: { status: 200, heading: say('🎉 授权登录成功！'), text } };
  }
}

function authorizationAddress(issuer: string, clientId: string, { verifier, state, redirectUri }: Flow): string {
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: 'openid profile email',
    state,
    code_challenge: computePkceChallenge(verifier),
    code_challenge_method: 'S256',
  });
  return `${issuer.replace(/\/+$/, '')}/api/sso/authorize?${query.toString()}`;
}

/**
 * Two hex digits per byte: the default 32 bytes give 64 characters, within the 43 to 128 that PKCE
 * allows for a verifier.
 */
const randomString = (bytes = 32): string => randomBytes(bytes).toString('hex');

export const computePkceChallenge = (verifier: string): string =>
  createHash('sha256').update(verifier).digest('base64url');

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/**
 * Replaces in a single pass, so the `&` of an inserted entity is not escaped again: `<b>` becomes
 * `&lt;b&gt;`.
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);

function sendPage(response: ServerResponse, { status, heading, text }: BrowserPage): void {
  const isDone = status === 200;
  // `Connection: close` keeps the browser from holding its connection open, which would delay the
  // end of the closed server. Heading and text are escaped because they can carry words from the
  // query or the backend.
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' }).end(`<!doctype html>
<meta charset="utf-8">
<title>Vantoro.AI Studio</title>
<style>
  body { display: grid; place-content: center; min-height: 100vh; margin: 0; background: #121214; color: #ededf0;
    font: 15px/1.7 system-ui, sans-serif; text-align: center; white-space: pre-line; }
  h1 { margin: 0; color: ${isDone ? '#3ecf8e' : '#ff6b63'}; font-size: 22px; }
</style>
<h1>${escapeHtml(heading)}</h1><p>${escapeHtml(text)}</p>
${isDone ? '<script>setTimeout(() => window.close(), 2500)</script>' : ''}`);
}
