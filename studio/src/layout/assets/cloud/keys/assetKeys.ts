/** The bound keys, and the providers for which new keys can be bound. */
import { throwOnOutage } from '#studio/auth/outage.ts';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import type { CanvasAssetKey } from '#studio/platform/desktopBridge.ts';

export const KEYS_CHANGED_EVENT = 'vts:canvas-asset-keys-changed';

export interface AssetProvider {
  providerKey: string;
  name: string;
  baseUrl: string;
}

export const listAssetKeys = async (): Promise<CanvasAssetKey[]> =>
  (await globalThis.vantoroDesktop?.canvasAssetKeys.list()) ?? [];

export async function fetchAssetProviders(): Promise<AssetProvider[]> {
  const response = await fetch(`${API_BASE}/api/asset-providers`, { credentials: 'include' });
  throwOnOutage(response);
  // Without this check, a failed request would look like an empty list of providers.
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const { providers } = (await response.json()) as { providers?: AssetProvider[] };
  return Array.isArray(providers) ? providers : [];
}
