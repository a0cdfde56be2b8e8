/** The packs of credits on sale, and the orders that pay for them. */
import { translate } from '#studio/i18n/language.tsx';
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
  /** The signed-in account. Its credits are negative while it is in debt. */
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

const ask = <Reply>(path: string, failure: string, call?: BackendCall) =>
  readJson<Reply>(
    `/api/billing/${path}`,
    (status) => translate('topUp.with_status', '{failure}（{status}）', { failure, status }),
    call,
  );

export async function fetchBillingCatalog(): Promise<BillingCatalog> {
  const failure = translate('topUp.catalog_failed', '读取商品目录失败');
  const { paymentsEnabled, creditPacks, me } = await ask<BillingCatalog>('catalog', failure);
  return { paymentsEnabled: paymentsEnabled === true, creditPacks: Array.isArray(creditPacks) ? creditPacks : [], me };
}

async function askOrder(path: string, failure: string, call?: BackendCall): Promise<BillingOrder> {
  const { order } = await ask<{ order: BillingOrder }>(path, failure, call);
  if (!order) throw new Error(failure);
  return order;
}

export const createBillingOrder = (skuId: string) =>
  askOrder('orders', translate('topUp.order_failed', '创建订单失败'), { method: 'POST', body: { skuId } });

export const fetchBillingOrder = (orderNo: string) =>
  askOrder(`orders/${encodeURIComponent(orderNo)}`, translate('topUp.watch_failed', '查询订单失败'));

/** Picks the smallest pack that covers the missing credits, or without an estimate of the cost the recommended one. */
export function pickCreditPackSku(packs: readonly CreditPack[], currentCredits: number, estimate = Number.NaN) {
  if (!Number.isFinite(estimate)) return (packs.find(({ highlighted }) => highlighted) ?? packs[0])?.skuId;
  const bySize = packs.toSorted((a, b) => a.credits - b.credits);
  return (bySize.find(({ credits }) => credits >= estimate - currentCredits) ?? bySize.at(-1))?.skuId;
}

/** Writes a time as 04:07, or as 1:02:05 from an hour on. */
export function formatCountdown(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const hours = Math.floor(seconds / 3600);
  const rest = [Math.floor((seconds % 3600) / 60), seconds % 60].map((part) => String(part).padStart(2, '0'));
  return [...(hours > 0 ? [hours] : []), ...rest].join(':');
}
