/*
 * Checks the choice of a pack on its own, then plays a whole purchase through the real provider
 * and dialog against a stubbed backend. The stub keeps state: failures and order statuses are used
 * up one by one, so the steps of the second test depend on their order.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { AuthProvider } from '../session/AuthProvider.tsx';
import { pickCreditPackSku } from './billing.ts';
import { CreditsTopUpModal } from './CreditsTopUpModal.tsx';

/**
 * Not sorted by size, so the choice can't rely on the order of the list.
 */
const PACKS = [
  { skuId: 'large', credits: 1000, priceCents: 9800 },
  { skuId: 'small', credits: 200, priceCents: 1990 },
  { skuId: 'middle', credits: 500, priceCents: 4500, highlighted: true },
];

// An estimate of 301 lacks 201 credits, one more than the small pack holds, so the middle one is
// due. At 5000 no pack covers the missing 4900, and the largest is taken.
test.each([
  [undefined, 'middle'],
  [50, 'small'],
  [301, 'middle'],
  [5000, 'large'],
])('with 100 credits and an estimate of %s the pack "%s" is chosen', (estimate, sku) => {
  expect(pickCreditPackSku(PACKS, 100, estimate)).toBe(sku);
});

test('every failure on the way to a payment is told and can be overcome; the balance follows', async () => {
  // Only intervals are faked, since the poll runs on one; other timers keep running.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const order = { orderNo: 'A1', title: '积分包', amountCents: 1990, qrDataUrl: 'data:,' };
  const user = { userId: 'u', credits: -1.5 };
  // One entry per poll: no status gives a 502, 'failed' closes the first order, 'paid' settles the
  // second.
  const statuses = [undefined, 'failed', 'paid'];
  const failing = new Set(['/api/billing/catalog', '/api/billing/orders']);
  vi.stubGlobal('fetch', async (path: string) => {
    const status = path.endsWith('/A1') ? statuses.shift() : 'pending';
    // `delete` returns true only the first time, so each listed path fails exactly once.
    if (failing.delete(path) || !status) return new Response('<html>', { status: 502 });
    // -1.5 + 200 gives the 198.50 expected at the end.
    if (status === 'paid') user.credits += 200;
    return Response.json({
      success: true,
      user,
      me: user,
      paymentsEnabled: true,
      creditPacks: PACKS,
      order: { ...order, status },
    });
  });
  await render(
    <AuthProvider>
      <CreditsTopUpModal />
    </AuthProvider>,
  );
  const open = (detail?: object) => window.dispatchEvent(new CustomEvent('vts:credits-locked', { detail }));
  const press = (name: string) => page.getByRole('button', { name }).click();
  const sees = (text: string) => expect.element(page.getByText(text)).toBeVisible();
  const seesAfterPoll = async (text: string) => {
    // The poll's interval exists only once the order is awaited, so the clock may not advance
    // earlier.
    await sees('等待支付结果');
    await vi.advanceTimersByTimeAsync(2000);
    await sees(text);
  };

  open({ estimatedRequiredCredits: 10 });
  await sees('读取商品目录失败（502）');
  await press('重试');
  await sees('当前欠费 1.50 积分，充值后优先抵扣 · 本次预估约 10 积分 · 还差约 11.50 积分');
  await press('立即支付 ¥19.90');
  await sees('创建订单失败（502）');
  await press('立即支付');
  await seesAfterPoll('查询订单失败（502），正在重试');
  await seesAfterPoll('订单已关闭');
  await press('重新选择');
  await press('立即支付');
  await seesAfterPoll('支付成功');
  await press('完成');
  open();
  await sees('当前余额 198.50');
});
