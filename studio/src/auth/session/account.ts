import { createSignalStore } from '#studio/platform/signalStore.ts';
import { API_BASE } from '../fetchProxy.ts';
import type { AuthState, AuthUser } from './context.ts';
import type { SessionEnd } from '#studio/platform/desktopBridge.ts';
import { SESSION_REPLACED_REASON } from './sessionReplaced.ts';

const SESSION_END_REASONS: Record<SessionEnd, string> = {
  replaced: SESSION_REPLACED_REASON,
  expired: '登录已过期，请重新登录。作品已保存在本地。',
};

type AccountView = Pick<
  AuthState,
  'user' | 'loading' | 'signingOut' | 'loginModalOpen' | 'loginReason' | 'creditsModalOpen' | 'creditsEstimate'
>;

const AT_START: AccountView = {
  user: null,
  loading: true,
  signingOut: false,
  loginModalOpen: false,
  loginReason: '',
  creditsModalOpen: false,
};

let currentAuthUser: AuthUser | null = null;

/** The signed-in user for code outside components. */
export const getCurrentAuthUser = (): AuthUser | null => currentAuthUser;

/** The signed-in user and the two account dialogs. Only the session's end clears the user, never a failed check. */
export class Account {
  readonly view = createSignalStore(AT_START);
  /** The top-up dialog that is to open after the sign-in. */
  #wantedTopUp: { estimate: number | undefined } | null = null;
  /** Counts sign-ins and sign-outs. Answers to earlier requests may be about another account, so they are dropped. */
  #changes = 0;

  async loadFirstUser(): Promise<void> {
    await this.refreshUser();
    this.#show({ loading: false });
  }

  refreshUser = async (): Promise<AuthUser | null> => {
    const changes = this.#changes;
    const user = await lookUpUser();
    if (changes !== this.#changes) return this.view.get().user;
    // `#hold` closes the sign-in dialog, which the user may have just opened. So it runs only for a changed record.
    if (user && !isSameRecord(user, this.view.get().user)) this.#hold(user);
    return user;
  };

  setUser = (user: AuthUser | null): void => {
    this.#changes++;
    this.#hold(user);
  };

  updateCredits = (credits: number): void => {
    const { user } = this.view.get();
    if (user && user.credits !== credits) this.#hold({ ...user, credits });
  };

  logout = async (): Promise<void> => {
    if (this.view.get().signingOut) return;
    this.#show({ signingOut: true });
    await fetch(`${API_BASE}/api/auth/logout`, { method: 'POST', credentials: 'include' }).catch(() => undefined);
    forgetDesktopToken();
    this.signOutHere();
  };

  /** Called when the account was signed in on another device, which has ended the session here. */
  endReplacedSession = (): void => {
    forgetDesktopToken('replaced');
    this.endSession('replaced');
  };

  endSession = (end: SessionEnd): void => {
    this.signOutHere();
    this.openLoginModal(SESSION_END_REASONS[end]);
  };

  signOutHere = (): void => {
    this.#changes++;
    this.#wantedTopUp = null;
    currentAuthUser = null;
    this.#show({ user: null, signingOut: false, creditsModalOpen: false });
  };

  openLoginModal = (reason = ''): void => this.#show({ loginModalOpen: true, loginReason: reason });

  closeLoginModal = (): void => {
    this.#wantedTopUp = null;
    this.#show({ loginModalOpen: false, loginReason: '' });
  };

  requireLogin = (reason?: string): boolean => {
    if (this.view.get().user) return true;
    this.openLoginModal(reason);
    return false;
  };

  openCreditsModal = ({ estimatedRequiredCredits: estimate }: { estimatedRequiredCredits?: number } = {}): void => {
    if (this.view.get().user) return this.#show({ creditsModalOpen: true, creditsEstimate: estimate });
    this.#wantedTopUp = { estimate };
    this.openLoginModal('购买或充值需要先登录。作品已保存在本地。');
  };

  closeCreditsModal = (): void => this.#show({ creditsModalOpen: false, creditsEstimate: undefined });

  /** Called when the provider unmounts. Answers that arrive later are ignored. */
  dispose(): void {
    this.#changes++;
  }

  #hold(user: AuthUser | null): void {
    currentAuthUser = user;
    if (!user) return this.#show({ user });
    const topUp = this.#wantedTopUp;
    this.#wantedTopUp = null;
    this.#show({
      user,
      loginModalOpen: false,
      loginReason: '',
      ...(topUp && { creditsModalOpen: true, creditsEstimate: topUp.estimate }),
    });
  }

  #show(changes: Partial<AccountView>): void {
    this.view.set((view) => ({ ...view, ...changes }));
  }
}

/** Asks the backend who is signed in. Gives null also when the backend can't be reached. */
async function lookUpUser(): Promise<AuthUser | null> {
  try {
    const headers = { Accept: 'application/json' };
    const response = await fetch(`${API_BASE}/api/auth/me`, { headers, credentials: 'include' });
    const answer = response.ok ? ((await response.json()) as { success?: unknown; user?: AuthUser } | null) : null;
    return (answer?.success === true && answer.user) || null;
  } catch {
    return null;
  }
}

const isSameRecord = (a: AuthUser, b: AuthUser | null): boolean => JSON.stringify(a) === JSON.stringify(b);

function forgetDesktopToken(end?: SessionEnd): void {
  globalThis.vantoroDesktop?.clearToken(end).catch(() => undefined);
}
