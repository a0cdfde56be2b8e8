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
  // Rounds before the division: 1.005 is stored as slightly less, so `toFixed` would write 1.00.
  const hundredths = Math.round(Math.abs(amountPoints) / 100);
  return `${amountPoints < 0 ? '-' : '+'}${(hundredths / 100).toFixed(2)}`;
}

export const PAGE_SIZE = 20;

export interface CreditPage {
  items: CreditRecord[];
  total: number;
}

/** Loads one page of credit records. Rejects with a message for the user, which may be empty. */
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
