import { createContext, useContext } from 'react';

/** The account as the backend reports it. Fields that aren't listed here are kept too. */
export interface AuthUser {
  userId: string;
  username: string;
  nickname: string;
  avatarUrl?: string;
  credits: number;
  creditsUsedTotal?: number;
  isAdmin?: boolean;
  /** End of the account's validity, a date and time. */
  expiresAt?: string;
}

export interface AuthState {
  user: AuthUser | null;
  /** True until the first session check has ended. */
  loading: boolean;
  /** True while the backend is told of the sign-out, which can take a while. */
  signingOut: boolean;
  loginModalOpen: boolean;
  loginReason: string;
  openLoginModal: (reason?: string) => void;
  closeLoginModal: () => void;
  creditsModalOpen: boolean;
  creditsEstimate?: number;
  openCreditsModal: (options?: { estimatedRequiredCredits?: number }) => void;
  closeCreditsModal: () => void;
  updateCredits: (credits: number) => void;
  setUser: (user: AuthUser | null) => void;
  refreshUser: () => Promise<AuthUser | null>;
  logout: () => Promise<void>;
  /** Whether somebody is signed in. If not, opens the sign-in dialog. */
  requireLogin: (reason?: string) => boolean;
}

const nothing = () => undefined;

export const AuthContext = createContext<AuthState>({
  user: null,
  loading: true,
  signingOut: false,
  loginModalOpen: false,
  loginReason: '',
  openLoginModal: nothing,
  closeLoginModal: nothing,
  creditsModalOpen: false,
  openCreditsModal: nothing,
  closeCreditsModal: nothing,
  updateCredits: nothing,
  setUser: nothing,
  refreshUser: () => Promise.resolve(null),
  logout: () => Promise.resolve(),
  requireLogin: () => false,
});

export const useAuth = (): AuthState => useContext(AuthContext);
