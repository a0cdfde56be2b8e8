// Credits: their records, their purchase, and the keys whose wallets packaged works pay from.
import { createHash, randomBytes } from 'node:crypto';
import { type Answer, type ApiCall, type DevUser, refused, type Routes, succeed } from './routes.ts';

/**
 * Records count in points while balances count in credits: a purchase of 200 credits is recorded
 * as 2,000,000 points.
 */
const POINTS_PER_CREDIT = 10_000;
/** Nobody can scan the stand-in's code: an order counts as paid once it has been asked for this often. */
const PAID_AT_LOOK = 2;

const CREDIT_PACKS = [
  { skuId: 'credits-200', credits: 200, priceCents: 2000, highlighted: false },
  { skuId: 'credits-1000', credits: 1000, priceCents: 9800, highlighted: true },
  { skuId: 'credits-3000', credits: 3000, priceCents: 27_990, highlighted: false },
  { skuId: 'credits-10000', credits: 10_000, priceCents: 88_800, highlighted: false },
];

/**
 * Five kinds of record take turns, nine of each, and some lack a reason, remark or task. Each is
 * an hour older than the one before, so the list starts with the newest. The balances are made up
 * and don't follow from the amounts.
 */
const EARLIER_RECORDS = Array.from({ length: 45 }, (_, index) => ({
  id: `record-${index}`,
  balanceAfterCredits: 1200 + index * 1.5,
  createdAt: new Date(Date.UTC(2026, 2, 1) - index * 3_600_000).toISOString(),
  ...[
    { amountPoints: -15_000, bizType: 'agent.chat', reason: '智能体对话', taskId: `task-${index}` },
    { amountPoints: -40, bizType: 'agent.cache' },
    { amountPoints: 500_000, bizType: 'order.paid', reason: '积分充值', remark: '微信支付' },
    { amountPoints: 20_000, bizType: 'task.refund', reason: '生成失败退款' },
    { amountPoints: 0, bizType: 'admin.adjust', reason: '账户核对' },
  ][index % 5],
}));

/** Changes the account's balance, with a record of it. */
type Book = (credits: number, bizType: string, reason: string) => void;

export function billingRoutes(user: DevUser, keys: DevBillingKey[]): Routes {
  // A copy, because new records are put in front and the shared constant must stay as it is.
  const records: object[] = [...EARLIER_RECORDS];
  const book: Book = (credits, bizType, reason) => {
    // The balance changes first, since the record states what is left afterwards.
    user.credits += credits;
    const change = { amountPoints: credits * POINTS_PER_CREDIT, balanceAfterCredits: user.credits };
    // The length before insertion continues the numbering: the first new record is record-45. New
    // ones go in front to keep the newest first.
    records.unshift({ id: `record-${records.length}`, createdAt: Date.now(), ...change, bizType, reason });
  };
  return {
    'GET /api/billing/credits/records': ({ query: { page = '1', pageSize = '20', query = '' } }) => {
      // The search runs over the record's whole JSON, so it also matches ids and field names.
      const found = records.filter((record) => JSON.stringify(record).includes(query));
      // Pages count from 1. Page 3 of 20 starts at offset 40 and holds the last 5 of 45, while the
      // total covers everything found.
      const first = (Number(page) - 1) * Number(pageSize);
      return succeed({ items: found.slice(first, first + Number(pageSize)), total: found.length });
    },
    'GET /api/billing/catalog': () => succeed({ paymentsEnabled: true, creditPacks: CREDIT_PACKS, me: user }),
    ...orderRoutes(book),
    ...billingKeyRoutes(user, keys, book),
  };
}

function orderRoutes(book: Book): Routes {
  const orders = new Map<string, { order: object; credits: number; looks: number }>();
  return {
    'POST /api/billing/orders': ({ json }) => {
      const pack = CREDIT_PACKS.find(({ skuId }) => skuId === (json as { skuId: string }).skuId);
      if (!pack) return refused('积分包不存在');
      // The number of orders so far keeps two orders of the same millisecond apart.
      const orderNo = `DEV${Date.now()}${orders.size}`;
      const order = {
        orderNo,
        title: `${pack.credits} 积分`,
        amountCents: pack.priceCents,
        qrDataUrl: drawCode(orderNo),
        expireAt: new Date(Date.now() + 15 * 60_000).toISOString(),
        status: 'pending',
      };
      orders.set(orderNo, { order, credits: pack.credits, looks: 0 });
      return succeed({ order });
    },
    'GET /api/billing/orders/*': ({ path }) => {
      const found = orders.get(path.split('/').at(-1) ?? '');
      if (!found) return refused('订单不存在');
      // Strict equality books the credits once: the first look says pending, the second pays and
      // books, and the third finds it paid without booking again.
      if (++found.looks === PAID_AT_LOOK) {
        found.order = { ...found.order, status: 'paid' };
        book(found.credits, 'order.paid', '积分充值');
      }
      return succeed({ order: found.order });
    },
  };
}

/** Only looks like a code. */
function drawCode(text: string): string {
  // 625 bytes are one for each cell of a 25 by 25 grid. The hash makes the same order number give
  // the same picture.
  const noise = createHash('shake256', { outputLength: 625 }).update(text).digest();
  // An odd byte fills its cell. Byte 27 lies in column 27 % 25 = 2 of row 1; even bytes add
  // nothing to the path.
  const dots = [...noise].flatMap((byte, at) => (byte % 2 ? `M${at % 25} ${Math.floor(at / 25)}h1v1h-1z` : []));
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 25 25"><path d="${dots.join('')}"/></svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

export type DevBillingKey = ReturnType<typeof startingBillingKeys>[number];

/**
 * A function rather than a constant, so each caller gets its own objects; the routes change status
 * and wallet in place.
 */
export const startingBillingKeys = () => [
  { id: 'key-1', label: '正式包', keyMasked: 'vk_…a1b2', status: 'active', walletCredits: 300 },
  { id: 'key-2', label: '', keyMasked: 'vk_…c3d4', status: 'disabled', walletCredits: 0 },
  { id: 'key-3', label: '旧包', keyMasked: 'vk_…e5f6', status: 'revoked', walletCredits: 0 },
];

function billingKeyRoutes(user: DevUser, keys: DevBillingKey[], book: Book): Routes {
  const movements: { keyId: string }[] = [];

  // Moves credits between account and key wallet so that their sum stays the same. Funding key-1
  // with 50 raises its wallet from 300 to 350 and books -50 on the account; a negative amount goes
  // the other way.
  const move = (key: DevBillingKey, credits: number) => {
    const [direction, bizType, remark] =
      credits > 0 ? ['in', 'key.fund', '划入秘钥钱包'] : ['out', 'key.refund', '秘钥余额退回'];
    key.walletCredits += credits;
    book(-credits, bizType, remark);
    const movement = { id: `movement-${movements.length}`, keyId: key.id, createdAt: new Date().toISOString() };
    // The amount is stored without its sign, which the direction carries instead.
    movements.unshift(Object.assign(movement, { direction, amountCredits: Math.abs(credits), bizType, remark }));
  };
  // Finds the key before the handler runs. Whole path segments are compared, so "key-1" doesn't
  // match a path with "key-10".
  const ofKey = (answer: (key: DevBillingKey, call: ApiCall) => Answer) => (call: ApiCall) => {
    const key = keys.find(({ id }) => call.path.split('/').includes(id));
    return key ? answer(key, call) : refused('秘钥不存在');
  };

  return {
    'GET /api/creator/billing-keys': () => succeed({ keys }),
    'POST /api/creator/billing-keys': ({ json }) => {
      const keyValue = `vk_${randomBytes(20).toString('hex')}`;
      const { label } = json as { label: string };
      // Revoked keys stay in the list, so its length only grows and new ids don't repeat: after
      // three keys comes key-4.
      const key = {
        id: `key-${keys.length + 1}`,
        label,
        keyMasked: `vk_…${keyValue.slice(-4)}`,
        status: 'active',
        walletCredits: 0,
      };
      keys.unshift(key);
      // The full value leaves only in this answer; the stored key keeps just the masked form.
      return succeed({ key: { ...key, keyValue } });
    },
    'POST /api/creator/billing-keys/*': ofKey((key, { path, json }) => {
      const { credits, status } = json as { credits: number; status: string };
      // Tested before the status is set, so revoking is final. A disabled key can still be made
      // active.
      if (key.status === 'revoked') return refused('秘钥已吊销');
      // One route serves two requests, and the path's ending tells a status change from a funding.
      if (path.endsWith('/status')) key.status = status;
      else if (credits > user.credits) return refused('账户积分不足');
      else move(key, credits);
      return succeed({ walletCredits: key.walletCredits });
    }),
    'DELETE /api/creator/billing-keys/*': ofKey((key) => {
      // Must be read before move(), which brings the wallet to zero. A second delete finds 0 and
      // books nothing.
      const refundedCredits = key.walletCredits;
      if (refundedCredits > 0) move(key, -refundedCredits);
      key.status = 'revoked';
      return succeed({ refundedCredits });
    }),
    'GET /api/creator/billing-keys/*': ofKey((key, { query }) => {
      const items = movements.filter(({ keyId }) => keyId === key.id);
      return succeed({ items: items.slice(Number(query.offset)).slice(0, Number(query.limit)), total: items.length });
    }),
  };
}
