/*
 * Runs the provider with its real account logic against a stubbed backend and a stubbed main
 * process. `answer` sets what the backend says next, and the bridge stub hands its listeners to
 * the tests, which call them as the main process would. `Consumer` copies the context into `auth`
 * after a render, so changes made through it are mostly awaited with `vi.waitFor`. Together the
 * tests cover how a user arrives, stays and leaves, and which dialog opens on the way.
 */
import { useEffect } from 'react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import type { DesktopToken, SessionEnd } from '#studio/platform/desktopBridge.ts';
import { getCurrentAuthUser } from './account.ts';
import { AuthProvider } from './AuthProvider.tsx';
import { type AuthState, type AuthUser, useAuth } from './context.ts';
import { installSessionReplacedWatcher, SESSION_REPLACED_REASON } from './sessionReplaced.ts';

const lin = { userId: 'u1', nickname: '林', credits: 50 } as AuthUser;
const signedIn = { success: true, user: lin };
/**
 * The state of both dialogs in one list: login open, its reason, credits open, the estimate.
 */
const dialogs = () => [auth.loginModalOpen, auth.loginReason, auth.creditsModalOpen, auth.creditsEstimate];
const fire = (name: string, detail?: unknown) => window.dispatchEvent(new CustomEvent(name, { detail }));

/** What the backend says of the user: a status, a record, or nothing at all. */
let answer: object | number | null;
let auth: AuthState;
let pushToken: (token: DesktopToken | null) => void;
let endSession: (end: SessionEnd) => void;
let heldToken: object | null;
let clearToken: ReturnType<typeof vi.fn<() => Promise<boolean>>>;

function Consumer() {
  const state = useAuth();
  // Runs only when the context value changes, so `auth` is the value of the last committed render.
  useEffect(() => void (auth = state), [state]);
  return null;
}

async function open(first: typeof answer) {
  answer = first;
  await render(
    <AuthProvider>
      <Consumer />
    </AuthProvider>,
  );
  // The first look at the backend has to be over, or its result could overwrite what a test does
  // next.
  await vi.waitFor(() => expect(auth.loading).toBe(false));
}

beforeEach(() => {
  heldToken = null;
  clearToken = vi.fn<() => Promise<boolean>>(() => Promise.resolve(true));
  const onAuthTokenUpdated = (listener: typeof pushToken) => {
    pushToken = listener;
    return () => undefined;
  };
  const onSessionEnded = (listener: typeof endSession) => {
    endSession = listener;
    return () => undefined;
  };
  const getCurrentToken = async () => heldToken;
  const bridge = {
    clearToken,
    getCurrentToken,
    onAuthTokenUpdated,
    onSessionEnded,
    onOpenLogin: () => () => undefined,
  };
  vi.stubGlobal('vantoroDesktop', bridge);
  vi.stubGlobal('fetch', async () => {
    // Rejects as the browser does without a connection; a number gives a status with an empty
    // record.
    if (answer === null) throw new TypeError('offline');
    return typeof answer === 'number' ? new Response('{}', { status: answer }) : Response.json(answer);
  });
});

// Covers no connection, a refusing status, a user in an unsuccessful answer, and success without a
// user. Each one makes `refreshUser` return null, yet none signs out the user who is already
// there.
test.each([[null], [401], [{ success: false, user: lin }], [{ success: true }]])(
  'the backend answers %o: nobody is signed in, and whoever is signed in stays',
  async (failure) => {
    await open(failure);
    expect(auth.user).toBeNull();
    answer = signedIn;
    await auth.refreshUser();
    answer = failure;
    expect(await auth.refreshUser()).toBeNull();
    await vi.waitFor(() => expect(auth.user).toEqual(lin));
  },
);

test('a top-up waits for the sign-in, and is forgotten when that is called off', async () => {
  await open(401);
  // Nobody is signed in, so the request for credits opens the login dialog first. Closing that
  // drops the request, and the later sign-in opens nothing.
  fire('vts:credits-locked', { estimatedRequiredCredits: 12 });
  await vi.waitFor(() => expect(dialogs()).toEqual([true, expect.stringContaining('需要先登录'), false, undefined]));
  auth.closeLoginModal();
  auth.setUser(lin);
  await vi.waitFor(() => expect(dialogs()).toEqual([false, '', false, undefined]));

  await auth.logout();
  // This time the login dialog isn't closed by hand, so the sign-in leads on to the credits dialog
  // with its estimate of 7.
  auth.openCreditsModal({ estimatedRequiredCredits: 7 });
  auth.setUser(lin);
  await vi.waitFor(() => expect(dialogs()).toEqual([false, '', true, 7]));
});

test('credits change in place; a look that finds nothing new leaves an open dialog alone', async () => {
  await open(signedIn);
  // The text "9" is ignored, as only numbers are taken; the number 9 then changes the credits and
  // leaves the other fields.
  fire('vts:credits-updated', { credits: '9' });
  fire('vts:credits-updated', { credits: 9 });
  await vi.waitFor(() => expect(auth.user).toEqual({ ...lin, credits: 9 }));
  // Equal in content to the user on the page, though a new object. Treating it as a new sign-in
  // would clear the reason of the open dialog.
  answer = { success: true, user: { ...lin, credits: 9 } };
  auth.openLoginModal('切换账号');
  await auth.refreshUser();
  await vi.waitFor(() => expect(dialogs()[1]).toBe('切换账号'));
});

test('a sign-out in another window counts here, also against a look that is under way', async () => {
  await open(signedIn);
  // Deliberately not awaited: the sign-out has to arrive while this look is still running. Its
  // answer names a user, who must not be signed in again by it.
  const look = auth.refreshUser();
  pushToken(null);
  expect([await look, getCurrentAuthUser()]).toEqual([null, null]);
  await vi.waitFor(() => expect(auth.user).toBeNull());
  // The news came from the main process, so the page doesn't ask it to clear the token.
  expect(clearToken).not.toHaveBeenCalled();
});

test('a session that ends elsewhere says why, once, and only to who was signed in', async () => {
  await open(401);
  // Without a user there is no session to end here, so no login dialog appears.
  endSession('expired');
  expect(auth.loginModalOpen).toBe(false);
  auth.setUser(lin);
  endSession('expired');
  // The token's removal is reported after the session's end. The user is already gone by then, so
  // this second message must not wipe the reason.
  pushToken(null);
  await vi.waitFor(() => expect(dialogs().slice(0, 2)).toEqual([true, expect.stringContaining('登录已过期')]));
  expect([auth.user, clearToken.mock.calls]).toEqual([null, []]);
});

test('a backend that comes back finds the author, whose session the main process has kept', async () => {
  // Only intervals are faked, and before the render, because the provider starts its interval when
  // it mounts.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  // A held token makes the regular check ask the backend even though the page has no user. The 30
  // seconds below are the interval of that check.
  heldToken = {};
  await open(503);
  expect(auth.user).toBeNull();
  answer = signedIn;
  vi.advanceTimersByTime(30_000);
  await vi.waitFor(() => expect(auth.user).toEqual(lin));
});

test('a sign-in on another device ends the session at the next answer, whatever was asked', async () => {
  await open(signedIn);
  // Taken from the front, one per request. Both have status 401; only the code tells a replaced
  // session from an expired one.
  const answers = [
    { status: 401, code: 'EXPIRED' },
    { status: 401, code: 'SESSION_REPLACED' },
  ];
  vi.stubGlobal('fetch', async () => {
    const { status, ...body } = answers.shift()!;
    return Response.json(body, { status });
  });
  installSessionReplacedWatcher();
  // The watcher leaves the body readable for the caller, and this code keeps the user signed in.
  expect(await (await fetch('/api/works')).json()).toEqual({ code: 'EXPIRED' });
  expect(auth.user).toEqual(lin);
  await fetch('/api/works');
  await vi.waitFor(() => expect(dialogs()).toEqual([true, SESSION_REPLACED_REASON, false, undefined]));
  expect(auth.user).toBeNull();
  // Here the page learns of the end from a backend answer, and the main process is asked once to
  // clear its token.
  expect(clearToken).toHaveBeenCalledOnce();
});
