import { useCallback } from 'react';
import { useAuth } from './context.ts';

const USER_PREFIX = 'brimvale_u_';

/** Where a user's own setting lies in the page's local storage; "local" holds those of nobody signed in. */
export function scopedKeyFor(userId: string | null | undefined, key: string): string {
  return `${USER_PREFIX}${userId?.trim() ? userId : 'local'}_${key}`;
}

export function useUserStorage(): { userId: string; scopedKey: (key: string) => string } {
  const userId = useAuth().user?.userId || 'local';
  return { userId, scopedKey: useCallback((key: string) => scopedKeyFor(userId, key), [userId]) };
}
