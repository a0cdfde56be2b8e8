/** Keys with a wallet of their own, from which a packaged work pays for its players' spoken choices. */
import { API_BASE } from '../fetchProxy.ts';

export interface BillingKey {
  id: string;
  label: string;
  keyMasked: string;
  status: 'active' | 'disabled' | 'revoked';
  walletCredits: number;
}

export async function fetchBillingKeys(): Promise<BillingKey[]> {
  const response = await fetch(`${API_BASE}/api/creator/billing-keys`, { credentials: 'include' });
  const reply = (await response.json().catch(() => ({}))) as {
    success?: boolean;
    message?: string;
    keys?: BillingKey[];
  };
  if (!response.ok || reply.success !== true) throw new Error(reply.message || '加载计费秘钥失败');
  return reply.keys ?? [];
}
