import { useCallback } from 'react';
import { useAuth } from './context.ts';

const USER_PREFIX = 'brimvale_u_';

/** The `localStorage` key of a user's own setting. While nobody is signed in, "local" replaces the user's id. */
export function scopedKeyFor(userId: string | null | undefined, key: string): string {
  return `${USER_PREFIX}${userId?.trim() ? userId : 'local'}_${key}`;
}

export function useUserStorage(): { userId: string; scopedKey: (key: string) => string } {
  const userId = useAuth().user?.userId || 'local';
  return { userId, scopedKey: useCallback((key: string) => scopedKeyFor(userId, key), [userId]) };
}
