/*
 * Plays the user's browser against the sign-in flow, with a development backend for the code
 * exchange. `start` sets up the flow with an `openAddress` that only records addresses; `signIn`
 * begins an attempt, reads the redirect address and state from the recorded one, and returns
 * `comeBack` to call the loopback server as the browser would. The tests then compare the page
 * shown, the token the flow resolves to and the calls of `adopt`.
 */
import { expect, test, vi } from 'vitest';
import { startDevBackend } from '../../../tools/dev-backend/server.ts';
import type { DesktopToken } from '../bridge/records.ts';
import { computePkceChallenge, OidcSignIn, SIGN_IN_TIMEOUT_MS } from './oidc.ts';

/** The user's browser: it is sent to the identity provider, and back with whatever the test says. */
async function start() {
  const backend = await startDevBackend();
  const opened: URL[] = [];
  const adopt = vi.fn<(token: DesktopToken) => Promise<void>>(async () => {});
  const oidc = new OidcSignIn({
    openAddress: async (address) => void opened.push(new URL(address)),
    adopt,
    apiBase: backend.url,
  });
  const signIn = async () => {
    // Counted before the start, so the wait below ends with this attempt's own address and not an
    // earlier one.
    const count = opened.length;
    const token = oidc.startOidcAuthorizationFlow('https://sso.example//', 'vts_studio');
    await vi.waitFor(() => expect(opened).toHaveLength(count + 1));
    const { searchParams } = opened.at(-1)!;
    const redirect = searchParams.get('redirect_uri')!;
    const comeBack = async (answer: Record<string, string>) => {
      const response = await fetch(`${redirect}?${new URLSearchParams(answer).toString()}`);
      return { status: response.status, text: await response.text() };
    };
    // The token promise is wrapped in an object: returned bare from an async function, it would be
    // awaited too, and `signIn` would not return before the sign-in was over.
    return { token, redirect, comeBack, asked: searchParams };
  };
  return { backend, opened, adopt, signIn };
}

test('the code that comes back is exchanged for a session, with proof that it was asked for here', async () => {
  const { backend, opened, adopt, signIn } = await start();
  const { token, redirect, comeBack, asked } = await signIn();
  expect(opened[0]!.href).toMatch(
    /^https:\/\/sso\.example\/api\/sso\/authorize\?response_type=code&client_id=vts_studio&/,
  );
  // A request for another path gets a 404 and must leave the attempt waiting for its code.
  expect((await fetch(new URL('/favicon.ico', redirect))).status).toBe(404);

  const page = await comeBack({ code: 'C', state: asked.get('state')! });
  expect(page).toEqual({ status: 200, text: expect.stringContaining('授权登录成功') as string });
  expect(await token).toMatchObject({ jwt: 'dev-token', nickname: '本地作者' });
  expect(adopt).toHaveBeenCalledExactlyOnceWith(await token);
  const { codeVerifier, ...exchange } = backend.calls[0]!.json as Record<string, string>;
  expect(exchange).toEqual({ code: 'C', redirectUri: redirect });
  // Hashing the verifier sent with the exchange must give the challenge that the browser carried
  // earlier.
  expect(computePkceChallenge(codeVerifier!)).toBe(asked.get('code_challenge'));
  await expect(fetch(redirect)).rejects.toThrow('fetch failed');
  await backend.close();
});

test('a refusal ends the sign-in and is told in the browser, nothing of it as markup', async () => {
  const { backend, adopt, signIn } = await start();
  const refusals = [
    [{ error: 'denied', error_description: '<b>"no"' }, 400, 'denied: &lt;b&gt;&quot;no&quot;'],
    [{ code: 'C', state: 'forged' }, 400, '已被安全拦截'],
    [{ code: 'C' }, 400, '服务暂不可用'],
    [{ code: 'C' }, 500, 'JSON'],
  ] as const;
  for (const [answer, status, text] of refusals) {
    // The first two rows are refused before any exchange, so the fault matters only to the last
    // two. The HTML answer cannot be parsed as JSON, which leads to the 500 page.
    backend.setFault(status === 500 ? 'html' : '503');
    const { token, comeBack, asked } = await signIn();
    // The row is spread last, so `forged` replaces the right state while the other rows keep it.
    expect(await comeBack({ state: asked.get('state')!, ...answer })).toEqual({
      status,
      text: expect.stringContaining(text) as string,
    });
    expect(await token).toBeNull();
  }
  expect(adopt).not.toHaveBeenCalled();
  await backend.close();
});

test('a second attempt takes the place of the first, and each ends by itself when the user has left', async () => {
  // Only the timeout functions are faked, and before the flow starts, so that its timer is a fake
  // one while the network runs as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { backend, opened, signIn } = await start();
  const first = signIn();
  await vi.waitFor(() => expect(opened).toHaveLength(1));
  const second = signIn();
  await vi.waitFor(() => expect(opened).toHaveLength(2));
  // The second start closes the first server, but the first promise stays open until its own timer
  // fires.
  await expect(fetch((await first).redirect)).rejects.toThrow('fetch failed');
  vi.advanceTimersByTime(SIGN_IN_TIMEOUT_MS);
  expect([await (await first).token, await (await second).token]).toEqual([null, null]);
  vi.useRealTimers();
  await backend.close();
});

test('a session that arrives after the time is up is dropped', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { backend, adopt, signIn } = await start();
  backend.answer('POST /api/auth/oidc/exchange', () => {
    // The time runs out while the exchange is under way: the code has been accepted, but the
    // session has not yet come back.
    vi.advanceTimersByTime(SIGN_IN_TIMEOUT_MS);
    return { body: { success: true, token: 'late', user: { userId: 'u' } } };
  });
  const { token, comeBack, asked } = await signIn();
  // Closing the server lets a request in progress finish, so the browser still gets its page.
  expect((await comeBack({ code: 'C', state: asked.get('state')! })).text).toContain('登录已超时');
  expect([await token, adopt.mock.calls]).toEqual([null, []]);
  vi.useRealTimers();
  await backend.close();
});
