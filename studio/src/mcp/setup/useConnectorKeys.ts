/** The signed-in account's keys for outside clients. The backend issues and keeps them; a whole key shows only once. */
import { useCallback, useEffect, useRef, useState } from 'react';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

export interface ConnectorKey {
  id: string;
  keyPrefix: string;
  expiresAt?: string | null;
  lastUsedAt?: string | null;
  revokedAt?: string | null;
}

/**
 * The answer to a creation carries the whole `key`, whereas a list entry is typed with a prefix
 * only.
 */
interface CreatedKey {
  id: string;
  key: string;
}

/**
 * Throws unless the status is good and the body says `success`. A body that isn't JSON counts as
 * null, so it ends in the same error instead of a parse failure. The backend's own message comes
 * before `failure`, which also replaces an empty one.
 */
async function askBackend<Answer>(path: string, request: RequestInit, failure: string): Promise<Answer> {
  const response = await fetch(`${API_BASE}/api/connector/keys${path}`, { ...request, credentials: 'include' });
  const answer = (await response.json().catch(() => null)) as (Answer & { success?: boolean; message?: string }) | null;
  if (!response.ok || !answer?.success) throw new Error(answer?.message || failure);
  return answer;
}

/** A new key, as long as it is shown. The configuration that the author copies contains it too. */
export const revealedKey = createSignalStore<CreatedKey | null>(null);

export function useConnectorKeys(isSignedIn: boolean) {
  /** Null until the keys have loaded. */
  const [activeKeys, setActiveKeys] = useState<ConnectorKey[] | null>(null);
  const [loadError, setLoadError] = useState('');
  const revealed = useSignalStore(revealedKey);
  const [isBusy, setBusy] = useState(false);

  // Handles its own failure and leaves the last list in place, so callers needn't catch anything.
  // The empty dependency list keeps the function the same, so the effect below runs again only
  // when the sign-in state changes.
  const load = useCallback(
    () =>
      askBackend<{ keys: ConnectorKey[] }>('', {}, translate('settings.mcp_key.load_failed', '读取 MCP 密钥失败'))
        .then(({ keys }) => {
          // Only revoked keys are dropped. One past its `expiresAt` stays in the list.
          setActiveKeys(keys.filter(({ revokedAt }) => !revokedAt));
          setLoadError('');
        })
        .catch((error: unknown) => setLoadError(errorText(error))),
    [],
  );
  useEffect(() => {
    if (isSignedIn) void load();
  }, [isSignedIn, load]);

  // Tells `create` whether the component is still mounted. The store outlives the component, so a
  // key that arrives after the cleanup would otherwise stay in it.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      revealedKey.set(null);
    };
  }, []);

  // The list reloads only after `work` succeeds, and a failure becomes a notice. Neither path
  // rejects, so the busy state ends in both cases.
  async function change(work: () => Promise<void>): Promise<void> {
    setBusy(true);
    await work().then(load, (error: Error) => notify('error', error));
    setBusy(false);
  }

  const create = (expiresInDays: number) =>
    change(async () => {
      const body = JSON.stringify({ label: 'MCP 密钥', expiresInDays });
      const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body };
      const failure = translate('settings.mcp_key.create_failed', '生成 MCP 密钥失败');
      const created = await askBackend<CreatedKey>('', request, failure);
      if (isShown.current) revealedKey.set(created);
    });

  const revoke = (id: string) =>
    change(async () => {
      await askBackend(
        `/${encodeURIComponent(id)}`,
        { method: 'DELETE' },
        translate('settings.mcp_key.revoke_failed', '吊销失败'),
      );
      // Hides the shown key only if it is the one just revoked: with "b" shown, revoking "a"
      // leaves "b" in view.
      revealedKey.set((shown) => (shown?.id === id ? null : shown));
      notify('success', translate('settings.mcp_key.revoked', '密钥已吊销'));
    });

  return {
    activeKeys,
    /** Empty once a list has loaded, since that list stays when a reload fails. */
    loadError: activeKeys ? '' : loadError,
    load: () => void load(),
    revealed,
    isBusy,
    create,
    revoke,
    hideRevealed: () => revealedKey.set(null),
  };
}
