/*
 * Drives the account panel in a browser page against a stubbed `fetch`, checking both what the
 * user sees and which bodies were posted. Each panel test calls `serve` before it renders, so that
 * the panel's first request already meets the stub. The last test needs no page and checks the CSV
 * text directly.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { ledgerAsCsv } from '../billing-keys/billingKeys.ts';
import { AccountSecurityPanel } from './AccountSecurityPanel.tsx';

/** Answers in turn what is posted; gives the bodies. */
function serve(...answers: object[]): unknown[] {
  const posted: unknown[] = [];
  vi.stubGlobal('fetch', async (_: string, { body }: { body?: string }) => {
    // A request without a body is taken for loading the account's record. It uses up no answer, so
    // reloads after a success don't shift the queue.
    if (!body) return Response.json({ success: true, security: { username: 'dev', canChangeUsername: true } });
    posted.push(JSON.parse(body));
    return Response.json(answers.shift());
  });
  // The same array keeps filling after this return, so tests read it at the end.
  return posted;
}

test('a code belongs to its target; a wrong one is cleared, and the success stays above the empty form', async () => {
  // Answers two sends, a refused binding and an accepted one, in that order.
  const posted = serve({ success: true }, { success: true }, { message: '验证码错误' }, { success: true });
  await render(<AccountSecurityPanel section="security" />);
  const target = page.getByPlaceholder('手机号或邮箱');
  const send = page.getByRole('button', { name: '获取验证码' });
  const firstDigit = page.getByLabelText('验证码第 1 位');
  // Seven digits already count as a phone number, but not as a valid one.
  await target.fill('1380013');
  await expect.element(send).toBeDisabled();
  // The second account differs once normalized, so the code boxes vanish and the countdown no
  // longer blocks sending.
  for (const account of ['13800138000', 'Me@Example.com']) {
    await target.fill(account);
    await expect.element(firstDigit).not.toBeInTheDocument();
    await send.click();
    await expect.element(firstDigit).toHaveFocus();
  }
  await userEvent.keyboard('111111{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('验证码错误');
  // `autoFocus` is false while the request runs and true afterwards, which brings the focus back.
  await expect.element(firstDigit).toHaveFocus();
  await userEvent.keyboard('123456{Enter}');
  await expect.element(page.getByRole('status')).toHaveTextContent('邮箱绑定成功');
  await expect.element(target).toHaveValue('');
  expect(posted.at(-1)).toEqual({ account: 'me@example.com', code: '123456' });
});

test('a user name that the sign-in would take for something else is never sent', async () => {
  // One answer is enough, as the first two names are refused before anything is posted.
  const posted = serve({ success: true });
  await render(<AccountSecurityPanel section="profile" />);
  for (const [name, told] of Object.entries({
    12345: '不能是手机号格式',
    'a b': '需 2-64 位',
    ' 守塔人 ': '用户名已修改',
  })) {
    await page.getByPlaceholder('新用户名').fill(name);
    await page.getByRole('button', { name: '修改' }).click();
    await expect.element(page.getByText(told)).toBeVisible();
  }
  expect(posted).toEqual([{ username: '守塔人' }]);
});

test("a remark stays one cell of a key's exported ledger", () => {
  const item = { id: '1', createdAt: 'T', direction: 'spend', amountCredits: 0, bizType: 'voice', remark: 'a,"b"\nc' };
  // Rows are split at '\r\n', so the remark's own '\n' stays inside its quoted cell. Index 1 is
  // the row after the header.
  expect(ledgerAsCsv([item]).split('\r\n')[1]).toBe('"T","消费","0","voice","","","","","a,""b""\nc"');
});
