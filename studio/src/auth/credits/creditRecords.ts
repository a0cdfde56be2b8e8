import { API_BASE } from '../fetchProxy.ts';
import { throwOnOutage } from '../outage.ts';

/** One change of the account's credits. */
export interface CreditRecord {
  id: string;
  /** Signed; 10,000 points are one credit. */
  amountPoints: number;
  balanceAfterCredits: number;
  bizType?: string;
  reason?: string;
  remark?: string;
  taskId?: string;
  /** ISO text or milliseconds. */
  createdAt: string | number;
}

export type CreditEntryKind = 'consume' | 'refund' | 'recharge' | 'adjust';

export function creditEntryKind(amountPoints: number, bizType: string): CreditEntryKind {
  if (amountPoints < 0) return 'consume';
  if (amountPoints === 0) return 'adjust';
  return bizType.includes('refund') ? 'refund' : 'recharge';
}

export function formatCreditDelta(amountPoints: number): string {
  // Whole hundredths first: a half would not survive the division.
  const hundredths = Math.round(Math.abs(amountPoints) / 100);
  return `${amountPoints < 0 ? '-' : '+'}${(hundredths / 100).toFixed(2)}`;
}

export const PAGE_SIZE = 20;

export interface CreditPage {
  items: CreditRecord[];
  total: number;
}

/** Rejects with the backend's message, or with an error that has none. */
export async function fetchCreditRecords(page: number, query: string): Promise<CreditPage> {
  const search = new URLSearchParams({ page: String(page), pageSize: String(PAGE_SIZE) });
  if (query.trim()) search.set('query', query.trim());
  const response = await fetch(`${API_BASE}/api/billing/credits/records?${search.toString()}`, {
    credentials: 'include',
  });
  throwOnOutage(response);
  const { success, items, total, error } = ((await response.json().catch(() => null)) ?? {}) as {
    success?: boolean;
    items?: CreditRecord[];
    total?: number | string;
    error?: unknown;
  };
  if (!response.ok || success !== true || !Array.isArray(items))
    throw new Error(typeof error === 'string' ? error : '');
  return { items, total: Number(total ?? items.length) };
}
