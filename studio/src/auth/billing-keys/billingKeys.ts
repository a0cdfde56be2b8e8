/** Billing keys. Each has its own wallet, from which a packaged work pays for recognising its viewers' answers. */
import { translate } from '#studio/i18n/language.tsx';
import { type BackendCall, readJson } from '../backendReply.ts';

/**
 * A key as the backend lists it. `keyMasked` is what can be shown at any time; revoking is final,
 * while `disabled` and `active` can be switched back and forth.
 */
export interface BillingKey {
  id: string;
  label: string;
  keyMasked: string;
  /** The complete key. The backend sends it only once, when the key is created. */
  keyValue?: string;
  status: 'active' | 'disabled' | 'revoked';
  /**
   * The key's own balance, separate from the account's credits.
   */
  walletCredits: number;
  packages?: string[];
}

export interface BillingKeyLedgerItem {
  id: string;
  createdAt: string;
  /** "in": moved here from the account. "out": moved back to the account. Anything else: spent by a packaged work. */
  direction: string;
  amountCredits: number;
  bizType: string;
  packageName?: string;
  extensionId?: string;
  nodeId?: string;
  modelKey?: string;
  remark?: string;
}

/**
 * Chinese fallback texts by task. The task name is also part of the translation key: `fund`
 * becomes `billing.fund_failed`, so renaming one here loses its translations.
 */
const FAILURES = {
  list: '加载计费秘钥失败',
  create: '创建秘钥失败',
  fund: '划入失败',
  status: '更新秘钥状态失败',
  revoke: '吊销秘钥失败',
  ledger: '加载流水失败',
};

/**
 * Translated when called, not when the module loads, so the message follows the current language.
 */
const failureOf = (task: keyof typeof FAILURES) => translate(`billing.${task}_failed`, FAILURES[task]);

/**
 * Joins the shared base path, the task's failure text and the call. `readJson` throws on failure,
 * so the functions below deal with successful replies alone.
 */
const ask = <Reply>(task: keyof typeof FAILURES, path: string, call?: BackendCall) =>
  readJson<Reply>(`/api/creator/billing-keys${path}`, () => failureOf(task), call);

/**
 * Encoding keeps an id within one path segment: "a/b" becomes "/a%2Fb".
 */
const pathOf = (keyId: string) => `/${encodeURIComponent(keyId)}`;

export const fetchBillingKeys = async (): Promise<BillingKey[]> =>
  (await ask<{ keys: BillingKey[] }>('list', '')).keys ?? [];

export async function createBillingKey(label: string): Promise<BillingKey> {
  const { key, message } = await ask<{ key: BillingKey }>('create', '', { method: 'POST', body: { label } });
  // A reply can report success and still lack the key; that counts as a failure, because there
  // would be nothing to show the user.
  if (!key) throw new Error(message || failureOf('create'));
  return key;
}

/**
 * Returns the wallet's balance after the transfer, not the amount moved; a reply without one gives
 * 0.
 */
export async function fundBillingKey(keyId: string, credits: number): Promise<{ walletCredits: number }> {
  const reply = await ask<BillingKey>('fund', `${pathOf(keyId)}/fund`, { method: 'POST', body: { credits } });
  return { walletCredits: reply.walletCredits ?? 0 };
}

export async function setBillingKeyStatus(keyId: string, status: 'active' | 'disabled'): Promise<void> {
  await ask('status', `${pathOf(keyId)}/status`, { method: 'POST', body: { status } });
}

export async function revokeBillingKey(keyId: string): Promise<{ refundedCredits: number }> {
  const reply = await ask<{ refundedCredits: number }>('revoke', pathOf(keyId), { method: 'DELETE' });
  return { refundedCredits: reply.refundedCredits ?? 0 };
}

/**
 * Reads a single page from offset 0, so entries beyond `limit` are left out.
 */
export async function fetchBillingKeyLedger(keyId: string, limit = 50): Promise<BillingKeyLedgerItem[]> {
  const path = `${pathOf(keyId)}/ledger?limit=${limit}&offset=0`;
  return (await ask<{ items: BillingKeyLedgerItem[] }>('ledger', path)).items ?? [];
}

export function directionLabel({ direction }: BillingKeyLedgerItem): string {
  if (direction === 'in') return translate('billing.direction_in', '划入');
  return direction === 'out'
    ? translate('billing.direction_out', '退回')
    : translate('billing.direction_spent', '消费');
}

/**
 * The order of these entries is the order of the columns. It must match the array built for each
 * row in `ledgerAsCsv`, or values land under the wrong heading.
 */
const CSV_HEAD = {
  time: '时间',
  type: '类型',
  credits: '积分',
  business: '业务',
  package: '包名',
  extension: '扩展',
  node: '节点',
  model: '模型',
  remark: '备注',
};

/** Writes the ledger as CSV. The byte order mark at its start makes spreadsheets read it as UTF-8. */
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
  const head = Object.entries(CSV_HEAD).map(([name, text]) => translate(`billing.column_${name}`, text));
  // Quoting every cell keeps commas and line breaks inside it, and inner quotes are doubled: a"b
  // becomes "a""b". A missing value gives an empty cell, while an amount of 0 stays "0".
  const quote = (cell?: string | number) => `"${String(cell ?? '').replaceAll('"', '""')}"`;
  return `\uFEFF${[head, ...rows].map((cells) => cells.map(quote).join(',')).join('\r\n')}`;
}
