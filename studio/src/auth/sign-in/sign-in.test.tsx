/*
 * Drives the real dialog and `AuthProvider` in a browser, with `fetch` and the desktop bridge
 * replaced. Each test changes `answers` to choose what the backend says next, acts as a user
 * would, and then checks the page and the requests in `sent`. An answer must be in place before
 * the action that fetches it.
 */
import { useEffect } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { AuthProvider } from '../session/AuthProvider.tsx';
import { useAuth } from '../session/context.ts';
import { LoginModal } from './LoginModal.tsx';

/** What the backend answers next on each path below "/api/auth/". */
let answers: Record<string, object>;
/**
 * Holds only requests with a body. Loading a captcha or checking the session leaves no entry.
 */
let sent: [path: string, body: unknown][];
/**
 * Has to return a promise, because `applyLoginSession` calls `catch` on the result.
 */
const setToken = vi.fn<(token: object) => Promise<boolean>>(async () => true);

/**
 * Opens the dialog at mount and shows the nickname as a heading, which lets a test see that the
 * sign-in reached the shared state.
 */
function Opener() {
  const { user, openLoginModal } = useAuth();
  useEffect(() => openLoginModal(), [openLoginModal]);
  return <h1>{user?.nickname ?? '未登录'}</h1>;
}

beforeEach(async () => {
  // Built anew for each test, so that changed answers don't leak into the next one.
  answers = { captcha: { success: true, captchaId: 'c1', svg: '<svg xmlns="http://www.w3.org/2000/svg"/>' } };
  sent = [];
  const listen = () => () => undefined;
  vi.stubGlobal('vantoroDesktop', {
    setToken,
    getCurrentToken: async () => null,
    onAuthTokenUpdated: listen,
    onSessionEnded: listen,
    onOpenLogin: listen,
  });
  vi.stubGlobal('fetch', async (path: string, { body }: RequestInit = {}) => {
    const name = path.replace('/api/auth/', '');
    if (body) sent.push([name, JSON.parse(body as string)]);
    // A path without an entry gets an empty object with status 200. So the session check finds
    // nobody, and a code sign-in is refused without a message of its own.
    return Response.json(answers[name] ?? {});
  });
  await render(
    <AuthProvider>
      <Opener />
      <LoginModal />
    </AuthProvider>,
  );
});

const account = page.getByLabelText('账号');
const close = page.getByRole('button', { name: '关闭' });
/**
 * The button's name changes with its state, so the pattern covers the first send, the resend and
 * the countdown.
 */
const send = page.getByRole('button', { name: /^获取|^重新发送|后可重发$/ });

test('a code needs the digits of a new image each time; nobody loses the dialog while waiting for one', async () => {
  await account.fill('138 1234');
  await send.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('手机号格式不正确');
  await account.fill('138 1234 5678');
  await expect.element(page.getByAltText('图形验证码')).toBeVisible();
  await send.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('请先输入图形验证码');

  const digits = page.getByLabelText('图形验证码', { exact: true });
  // Letters are dropped before the cut to four: "12ab345" becomes "12345", then "1234".
  await digits.fill('12ab345');
  answers['otp/send'] = { success: false, message: '请稍后再试', retryAfterSeconds: 30 };
  // Set before the click, as the form fetches the next image as soon as the send is answered.
  answers.captcha = { ...answers.captcha, captchaId: 'c2' };
  await send.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('请稍后再试');
  // Accepts 10 to 30, since seconds may pass before the check.
  await expect.element(send).toHaveTextContent(/^(30|[12]\d) 秒后可重发$/);
  expect(sent).toEqual([['otp/send', { account: '13812345678', captchaId: 'c1', captchaText: '1234' }]]);
  await expect.element(digits).toHaveValue('');

  // Another account resets the countdown. Otherwise the button would stay disabled for the rest of
  // the 30 seconds.
  await account.fill('13812345670');
  answers['otp/send'] = { success: true, maskedTarget: '138****5670' };
  await digits.fill('5678');
  await send.click();
  await expect.element(page.getByRole('status')).toHaveTextContent('验证码已发送至 138****5670');
  expect(sent[1]).toMatchObject(['otp/send', { captchaId: 'c2' }]);
  await expect.element(close).toBeDisabled();
  // This text isn't a phone number or an email address, so the form returns to the password and
  // forgets the sent code, which makes the dialog closable again.
  await account.fill('lin');
  await expect.element(page.getByLabelText('密码')).toBeVisible();
  await close.click();
  await expect.element(account).not.toBeInTheDocument();
});

test('an image that could not be loaded says why, and comes with the next try', async () => {
  const image = answers.captcha!;
  answers.captcha = { success: false, message: '暂时连不上服务器' };
  await account.fill('13812345678');
  await expect.element(page.getByText('暂时连不上服务器')).toBeVisible();
  answers.captcha = image;
  // Without a captcha id, the click loads an image instead of sending, hence the empty `sent`
  // below.
  await send.click();
  await expect.element(page.getByAltText('图形验证码')).toBeVisible();
  expect(sent).toEqual([]);
});

test('the code is typed over its boxes; a refused one is typed anew, an accepted one signs in', async () => {
  await account.fill('Lin@Studio.example');
  await page.getByLabelText('图形验证码', { exact: true }).fill('1234');
  answers['otp/send'] = { success: true };
  await send.click();
  const boxes = page.getByRole('textbox', { name: /^验证码第/ });
  const code = () => boxes.elements().map((box) => (box as HTMLInputElement).value || '_');
  const focused = () => document.activeElement?.getAttribute('aria-label');
  await vi.waitFor(() => expect(focused()).toBe('验证码第 1 位'));
  // The "x" is ignored. Deleting the 2 from "123" moves the 3 up, so the code has no gap.
  await userEvent.keyboard('1x23{ArrowLeft}{ArrowLeft}{Backspace}');
  expect([code().join(''), focused()]).toEqual(['13____', '验证码第 2 位']);
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{Backspace}4567{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('登录失败，请检查账号与凭证');
  expect(sent.at(-1)).toEqual(['otp/login', { account: 'lin@studio.example', code: '134567' }]);
  await vi.waitFor(() => expect([code().join(''), focused()]).toEqual(['______', '验证码第 1 位']));

  answers['otp/login'] = { success: true, token: 'jwt', user: { userId: 'u1', nickname: '林' } };
  const clipboard = new DataTransfer();
  clipboard.setData('text', '验证码 123-456-7');
  // The event must bubble to reach React's listener at the root. Of the seven pasted digits, the
  // first six are kept.
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData: clipboard, bubbles: true }));
  await expect.poll(() => code().join('')).toBe('123456');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { name: '林' })).toBeVisible();
  await expect.element(account).not.toBeInTheDocument();
  const inAWeek = Math.floor(Date.now() / 1000) + 7 * 86_400;
  // The answer has no `expiresAt`, so a week from now is expected. The precision of -2 allows a
  // difference of less than 50 seconds.
  expect(setToken).toHaveBeenCalledExactlyOnceWith({
    jwt: 'jwt',
    expiresAt: expect.closeTo(inAWeek, -2),
    vtsUserId: 'u1',
    nickname: '林',
  });
});
