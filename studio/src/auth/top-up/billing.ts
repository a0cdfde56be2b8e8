/** The packs of credits that are on sale, and the orders by which they are paid. */
import { type BackendCall, readJson } from '../backendReply.ts';

export interface CreditPack {
  skuId: string;
  credits: number;
  priceCents: number;
  highlighted?: boolean;
}

export interface BillingCatalog {
  paymentsEnabled: boolean;
  creditPacks: CreditPack[];
  /** Its credits are negative while the account is in debt. */
  me?: { credits?: number };
}

export interface BillingOrder {
  orderNo: string;
  title: string;
  amountCents: number;
  qrDataUrl: string;
  expireAt?: string;
  /** "paid", "closed" and "failed" are final. */
  status: string;
}

const ask = <Reply>(path: string, fallback: string, call?: BackendCall) =>
  readJson<Reply>(`/api/billing/${path}`, (status) => `${fallback}（${status}）`, call);

export async function fetchBillingCatalog(): Promise<BillingCatalog> {
  const { paymentsEnabled, creditPacks, me } = await ask<BillingCatalog>('catalog', '读取商品目录失败');
  return { paymentsEnabled: paymentsEnabled === true, creditPacks: Array.isArray(creditPacks) ? creditPacks : [], me };
}

async function askOrder(path: string, fallback: string, call?: BackendCall): Promise<BillingOrder> {
  const { order } = await ask<{ order: BillingOrder }>(path, fallback, call);
  if (!order) throw new Error(fallback);
  return order;
}

export const createBillingOrder = (skuId: string) =>
  askOrder('orders', '创建订单失败', { method: 'POST', body: { skuId } });

export const fetchBillingOrder = (orderNo: string) => askOrder(`orders/${encodeURIComponent(orderNo)}`, '查询订单失败');

/** The smallest pack that covers what an action is expected to lack; without an estimate, the recommended one. */
export function pickCreditPackSku(packs: readonly CreditPack[], currentCredits: number, estimate = Number.NaN) {
  if (!Number.isFinite(estimate)) return (packs.find(({ highlighted }) => highlighted) ?? packs[0])?.skuId;
  const bySize = packs.toSorted((a, b) => a.credits - b.credits);
  return (bySize.find(({ credits }) => credits >= estimate - currentCredits) ?? bySize.at(-1))?.skuId;
}

/** 04:07, or 1:02:05 from an hour on. */
export function formatCountdown(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const hours = Math.floor(seconds / 3600);
  const rest = [Math.floor((seconds % 3600) / 60), seconds % 60].map((part) => String(part).padStart(2, '0'));
  return [...(hours > 0 ? [hours] : []), ...rest].join(':');
}
