/** Keys with a wallet of their own, from which a packaged work pays for its players' spoken choices. */
import { type BackendCall, readJson } from '../backendReply.ts';

export interface BillingKey {
  id: string;
  label: string;
  keyMasked: string;
  /** The whole key: only in the answer to its creation. */
  keyValue?: string;
  status: 'active' | 'disabled' | 'revoked';
  walletCredits: number;
  packages?: string[];
}

export interface BillingKeyLedgerItem {
  id: string;
  createdAt: string;
  /** "in" from the account, "out" back to it; anything else was spent by a package. */
  direction: string;
  amountCredits: number;
  bizType: string;
  packageName?: string;
  extensionId?: string;
  nodeId?: string;
  modelKey?: string;
  remark?: string;
}

const ask = <Reply>(path: string, fallback: string, call?: BackendCall) =>
  readJson<Reply>(`/api/creator/billing-keys${path}`, () => fallback, call);

const pathOf = (keyId: string) => `/${encodeURIComponent(keyId)}`;

export const fetchBillingKeys = async (): Promise<BillingKey[]> =>
  (await ask<{ keys: BillingKey[] }>('', '加载计费秘钥失败')).keys ?? [];

export async function createBillingKey(label: string): Promise<BillingKey> {
  const { key, message } = await ask<{ key: BillingKey }>('', '创建秘钥失败', { method: 'POST', body: { label } });
  if (!key) throw new Error(message || '创建秘钥失败');
  return key;
}

export async function fundBillingKey(keyId: string, credits: number): Promise<{ walletCredits: number }> {
  const reply = await ask<BillingKey>(`${pathOf(keyId)}/fund`, '划入失败', { method: 'POST', body: { credits } });
  return { walletCredits: reply.walletCredits ?? 0 };
}

export async function setBillingKeyStatus(keyId: string, status: 'active' | 'disabled'): Promise<void> {
  await ask(`${pathOf(keyId)}/status`, '更新秘钥状态失败', { method: 'POST', body: { status } });
}

export async function revokeBillingKey(keyId: string): Promise<{ refundedCredits: number }> {
  const reply = await ask<{ refundedCredits: number }>(pathOf(keyId), '吊销秘钥失败', { method: 'DELETE' });
  return { refundedCredits: reply.refundedCredits ?? 0 };
}

export async function fetchBillingKeyLedger(keyId: string, limit = 50): Promise<BillingKeyLedgerItem[]> {
  const path = `${pathOf(keyId)}/ledger?limit=${limit}&offset=0`;
  return (await ask<{ items: BillingKeyLedgerItem[] }>(path, '加载流水失败')).items ?? [];
}

export const directionLabel = ({ direction }: BillingKeyLedgerItem): string =>
  ({ in: '划入', out: '退回' })[direction] ?? '消费';

const CSV_HEAD = ['时间', '类型', '积分', '业务', '包名', '扩展', '节点', '模型', '备注'];

/** With a byte order mark, by which spreadsheets know that it is UTF-8. */
export function ledgerAsCsv(items: readonly BillingKeyLedgerItem[]): string {
  const rows = items.map((item) => {
    const { createdAt, amountCredits, bizType, packageName, extensionId, nodeId, modelKey, remark } = item;
    return [
      createdAt,
      directionLabel(item),
      amountCredits,
      bizType,
      packageName,
      extensionId,
      nodeId,
      modelKey,
      remark,
    ];
  });
  const quote = (cell?: string | number) => `"${String(cell ?? '').replaceAll('"', '""')}"`;
  return `\uFEFF${[CSV_HEAD, ...rows].map((cells) => cells.map(quote).join(',')).join('\r\n')}`;
}
