/*
 * Connects one `Account` to React and to the events that can change it. The account holds the
 * state in a signal; the provider subscribes to its `view` and passes that on, with the account's
 * methods, as the context value. Page events, messages of the main process and a timer all call
 * methods of the same account, so changes come back by the one path through `view`. Each effect
 * returns a cleanup that undoes its listeners or timer.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { Account } from './account.ts';
import { AuthContext, type AuthState } from './context.ts';
import { SESSION_REPLACED_EVENT } from './sessionReplaced.ts';

const SESSION_CHECK_INTERVAL_MS = 30_000;
const FOCUS_CHECK_PAUSE_MS = 15_000;

/** Provides the signed-in account to the whole page. */
export function AuthProvider({ children }: { children: ReactNode }) {
  // The initializer runs on mount and not at each render, so state and listeners stay with one
  // account.
  const [account] = useState(() => new Account());
  const view = useSignalStore(account.view);
  const { user } = view;

  useEffect(() => {
    void account.loadFirstUser();
    return () => account.dispose();
  }, [account]);

  useEffect(() => listenToPage(account), [account]);
  useEffect(() => listenToMainProcess(account), [account]);

  // Depends on `user` because `check` reads it from its closure. A changed user therefore also
  // restarts the 30 seconds. Hidden pages skip their turn.
  useEffect(() => {
    const check = async () => {
      if (document.visibilityState !== 'visible') return;
      // If the backend couldn't be reached at the start, there is no user here, though the main process holds a token.
      if (user || (await globalThis.vantoroDesktop?.getCurrentToken())) await account.refreshUser();
    };
    const timer = setInterval(() => void check(), SESSION_CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [account, user]);

  // The methods are handed over without their object, so they have to work without `this`. The
  // value changes only with the view, which spares consumers needless renders.
  const state = useMemo<AuthState>(
    () => ({
      ...view,
      openLoginModal: account.openLoginModal,
      closeLoginModal: account.closeLoginModal,
      openCreditsModal: account.openCreditsModal,
      closeCreditsModal: account.closeCreditsModal,
      updateCredits: account.updateCredits,
      setUser: account.setUser,
      refreshUser: account.refreshUser,
      logout: account.logout,
      requireLogin: account.requireLogin,
    }),
    [account, view],
  );
  return <AuthContext value={state}>{children}</AuthContext>;
}

function listenToPage(account: Account): () => void {
  const listening = new AbortController();
  // One signal serves all listeners, so a single abort removes them together.
  const on = <Detail,>(name: string, listener: (detail: Detail | null) => void) =>
    window.addEventListener(name, (event) => listener((event as CustomEvent<Detail | null>).detail), {
      signal: listening.signal,
    });

  on(SESSION_REPLACED_EVENT, account.endReplacedSession);
  on<{ credits?: unknown }>('vts:credits-updated', (detail) => {
    if (typeof detail?.credits === 'number') account.updateCredits(detail.credits);
  });
  // An event without detail has null there, which becomes undefined: the dialog opens without an
  // estimate.
  on<{ estimatedRequiredCredits?: number }>('vts:credits-locked', (detail) =>
    account.openCreditsModal(detail ?? undefined),
  );

  on('online', () => void account.refreshUser());
  // Lets the first focus check through at any time. After a check at 0 s, a focus at 10 s is
  // skipped and one at 16 s checks again. Going online neither waits for this pause nor starts it.
  let lastCheckAt = -Infinity;
  on('focus', () => {
    if (performance.now() - lastCheckAt <= FOCUS_CHECK_PAUSE_MS) return;
    lastCheckAt = performance.now();
    void account.refreshUser();
  });
  return () => listening.abort();
}

function listenToMainProcess(account: Account): () => void {
  const bridge = globalThis.vantoroDesktop;
  // In a plain browser there is no bridge, so the entries are undefined and the cleanup skips
  // them. A missing token or an ended session counts only while a user is here; otherwise a second
  // message about the same end would act again.
  const unsubscribe = [
    // Another window may have signed in or out.
    bridge?.onAuthTokenUpdated((token) => {
      if (token) void account.refreshUser();
      else if (account.view.get().user) account.signOutHere();
    }),
    bridge?.onSessionEnded((end) => account.view.get().user && account.endSession(end)),
    bridge?.onOpenLogin(() => account.openLoginModal('连接 WorkBuddy 需要登录 Studio 创作者账号')),
  ];
  return () => unsubscribe.forEach((stop) => stop?.());
}
