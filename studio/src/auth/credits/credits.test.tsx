/*
 * Checks how credit records are labelled and how the ledger dialog pages through them. The first
 * test calls the pure functions with points and expects a kind and a formatted amount. The second
 * renders the dialog over a stubbed `fetch` whose answers stay pending until the test releases
 * them, so it decides in which order requests finish.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { creditEntryKind, formatCreditDelta } from './creditRecords.ts';
import { CreditsLedgerDialog } from './CreditsLedgerDialog.tsx';

// Points are rounded to hundredths of a credit: 10,050 / 100 = 100.5 becomes 101, so "+1.01". The
// sign decides before the type does: -40 with "task.refund" is still "consume", and keeps its
// minus though it rounds to 0.00.
test.each([
  [-12_345, 'agent', 'consume', '-1.23'],
  [-40, 'task.refund', 'consume', '-0.00'],
  [10_050, 'task.refund', 'refund', '+1.01'],
  [50_000, 'order', 'recharge', '+5.00'],
  [0, 'refund', 'adjust', '+0.00'],
])('%i points for "%s" are shown as %s %s', (points, bizType, kind, amount) => {
  expect([creditEntryKind(points, bizType), formatCreditDelta(points)]).toEqual([kind, amount]);
});

test('paging follows the search field, the last answer asked for counts, a failure says why', async () => {
  const asked: string[] = [];
  // One entry per request in the order of asking, so `waiting[2]` answers the third request
  // whatever was answered before.
  const waiting: ((answer: object) => void)[] = [];
  vi.stubGlobal('fetch', (address: string) => {
    asked.push(address.split('?')[1]!);
    return new Promise((resolve) => waiting.push((answer) => resolve(Response.json(answer))));
  });
  // The id doubles as the visible reason, which shows whose answer is on the page.
  const answer = (reason: string, total?: number) => {
    const record = { id: reason, amountPoints: 1, balanceAfterCredits: 2, reason, createdAt: 0 };
    return { success: true, items: [record], total };
  };
  await render(<CreditsLedgerDialog open onCancel={() => undefined} />);
  const next = page.getByRole('button', { name: '下一页' });
  // 41 records at 20 a page make 3 pages, so two clicks on "next" reach the end.
  waiting[0]!(answer('first', 41));
  await expect.element(page.getByText('第 1 / 3 页 · 共 41 条')).toBeVisible();

  await next.click();
  await next.click();
  await expect.element(next).toBeDisabled();
  // Page 3 is answered before page 2. The late answer no longer has the latest load number and is
  // dropped.
  waiting[2]!(answer('third', 41));
  await expect.element(page.getByText('third')).toBeVisible();
  waiting[1]!(answer('second', 41));

  // Typing alone asks nothing; the next click sends the trimmed text. That asks for page 2, but a
  // total of 1 leaves one page, so the hook loads page 1 by itself as the fifth request.
  await page.getByRole('textbox').fill(' 雨 ');
  await page.getByRole('button', { name: '上一页' }).click();
  waiting[3]!(answer('beyond the end', 1));
  await vi.waitFor(() => expect(waiting).toHaveLength(5));
  waiting[4]!(answer('rain', 1));
  await expect.element(page.getByText('rain')).toBeVisible();
  await expect.element(page.getByText('第 1 / 1 页 · 共 1 条')).toBeVisible();
  const searches = asked.map((query) => Object.values(Object.fromEntries(new URLSearchParams(query))).join(' '));
  expect(searches).toEqual(['1 20', '2 20', '3 20', '2 20 雨', '1 20 雨']);

  // Items that aren't an array give an empty message, for which the hook puts its general text. An
  // error text from the backend is shown as it is.
  for (const [failure, text] of [
    [{ success: true, items: {} }, '加载失败，请稍后重试'],
    [{ success: false, error: '账户已冻结' }, '账户已冻结'],
  ] as const) {
    await page.getByRole('button', { name: '查询' }).click();
    waiting.at(-1)!(failure);
    await expect.element(page.getByRole('alert')).toHaveTextContent(text);
  }
});
