/*
 * Hands out connector keys and tells whom a given key belongs to. The keys live in an array made
 * on each call of connectorKeyRoutes, so they last as long as that set of routes. Both the resolve
 * and the session route go through the same identify step, which also notes the time of use.
 * Revoking stamps a key and leaves it in the list, from where identify no longer accepts it.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { DEV_TOKEN, type Routes, succeed, USER } from './routes.ts';

/** A valid key that belongs to somebody else. */
export const OTHER_ACCOUNT_KEY = `vts_ck_${'o'.repeat(43)}`;
const OTHER_ACCOUNT = { userId: 'other-user', nickname: '另一位作者', isAdmin: false };
const DAY_MS = 86_400_000;

interface StoredKey {
  id: string;
  key: string;
  keyPrefix: string;
  expiresAt: string | null;
  lastUsedAt: string | null;
  revokedAt: string | null;
}

/** The keys of outside AI clients; each backend has its own. */
export function connectorKeyRoutes(): Routes {
  const keys: StoredKey[] = [];
  const identify = (json: unknown) => {
    const { key } = json as { key: string };
    // Recognised without being stored, so it can't be listed, revoked or expire.
    if (key === OTHER_ACCOUNT_KEY) return OTHER_ACCOUNT;
    const found = keys.find((stored) => stored.key === key && !stored.revokedAt);
    // A key without an expiry passes; null stands for unknown, revoked and expired alike.
    if (!found || (found.expiresAt && Date.parse(found.expiresAt) < Date.now())) return null;
    found.lastUsedAt = new Date().toISOString();
    return { userId: USER.userId, nickname: USER.nickname, isAdmin: USER.isAdmin };
  };
  return {
    'GET /api/connector/keys': () => succeed({ keys: keys.map((stored) => ({ ...stored, key: undefined })) }),
    'POST /api/connector/keys': ({ json }) => {
      const { expiresInDays } = json as { expiresInDays: number };
      const [id, key] = [randomUUID(), `vts_ck_${randomBytes(32).toString('base64url')}`];
      // Zero or missing days give a key that doesn't expire.
      const expiresAt = expiresInDays ? new Date(Date.now() + expiresInDays * DAY_MS).toISOString() : null;
      // The 15 characters are the fixed "vts_ck_" and the first 8 random ones.
      keys.unshift({ id, key, keyPrefix: key.slice(0, 15), expiresAt, lastUsedAt: null, revokedAt: null });
      return succeed({ id, key });
    },
    'DELETE /api/connector/keys/*': ({ path }) => {
      const found = keys.find(({ id }) => path.endsWith(`/${id}`));
      if (!found) return { status: 404, body: { success: false, message: '密钥不存在' } };
      found.revokedAt = new Date().toISOString();
      return succeed();
    },
    'POST /api/connector/keys/resolve': ({ json }) => {
      const identity = identify(json);
      return succeed({ valid: identity !== null, identity });
    },
    'POST /api/connector/keys/session': ({ json }) => {
      const identity = identify(json);
      if (!identity) return { status: 401, body: { success: false, message: '密钥无效' } };
      // Comparing by reference works because identify returns that very constant.
      const token = identity === OTHER_ACCOUNT ? 'other-token' : DEV_TOKEN;
      // In whole seconds, unlike the ISO times of the keys.
      return succeed({ token, expiresAt: Math.floor((Date.now() + DAY_MS) / 1000) });
    },
  };
}
