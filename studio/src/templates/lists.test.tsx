/*
 * Browser tests of the template catalog, the review list and the size format. Fetch is replaced by
 * a queue of open requests, so a test decides when and in which order answers arrive and can check
 * late or failing ones. The download test stubs the desktop bridge in the same spirit: it reports
 * progress and finishes the download by hand.
 */
import { type ReactNode, useContext } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { AuthContext } from '#studio/auth/session/context.ts';
import { WelcomeTemplatesSection } from './catalog/TemplatesSection.tsx';
import { formatBytes } from './formatBytes.ts';
import { WelcomeTemplateReviewSection } from './review/ReviewSection.tsx';

const nothing = () => {};
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * The title doubles as the id, so an empty title also gives an empty id.
 */
const item = (title: string) => ({ id: title, title, description: '', createdAt: '', assetBytes: 500, assetCount: 1 });
/**
 * The default total of 30 makes 3 pages at 12 a page.
 */
const pageOf = (items: object[], number = 1, total = 30) => ({
  success: true,
  items,
  total,
  page: number,
  pageSize: 12,
});

/** A backend that answers when the test says so. */
function backend() {
  const waiting: { address: string; settle: (response: Promise<Response>) => void }[] = [];
  // Only the address is kept. The abort signal is ignored, so a request that the list has given up
  // stays in the queue and can still be answered late.
  vi.stubGlobal('fetch', (address: string) => new Promise((settle) => waiting.push({ address, settle })));
  const answer = async (ending: string, body: object | string | Error, status = 200) => {
    const find = () => waiting.findIndex(({ address }) => address.endsWith(ending));
    // Waits for the request, since effects and the typing delay send it some time after the action
    // that caused it.
    await expect.poll(find).not.toBe(-1);
    const response = new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
    // Taking the request out of the queue lets the same address be answered again later. An Error
    // as the body rejects the fetch, as a lost connection would.
    waiting.splice(find(), 1)[0]!.settle(body instanceof Error ? Promise.reject(body) : Promise.resolve(response));
  };
  return { waiting, answer };
}

// 1536 / 1024 gives 1.5 KiB, and 2 ** 20 divided twice gives 1 MiB.
test('sizes', () => {
  expect([0, -1, Infinity, 1536, 2 ** 20].map((bytes) => formatBytes(bytes))).toEqual([
    '0 B',
    '0 B',
    '0 B',
    '1.5 KiB',
    '1 MiB',
  ]);
});

test('the catalog shows the answer asked for last, goes back to its last page once, and says why it failed', async () => {
  const { answer, waiting } = backend();
  await render(<WelcomeTemplatesSection onReady={nothing} onHintContextChange={nothing} />);
  // The spaces must be trimmed from the query. The first request, without words, is still waiting
  // here.
  await page.getByRole('textbox').fill(' rain ');
  // Page 4 is beyond the last page, as 30 / 12 rounds up to 3, so the list asks for page 3 by
  // itself.
  await answer('q=rain&page=1&pageSize=12', pageOf([item('beyond')], 4));
  // The answer claims page 4 again. The list must now show it, or it would go on asking for page 3
  // forever.
  await answer('q=rain&page=3&pageSize=12', pageOf([item('stubborn')], 4));
  // The answer to the replaced first request comes last and must not take the place of the search
  // result.
  await answer('q=&page=1&pageSize=12', pageOf([item('late')]));
  await expect.element(page.getByRole('article')).toHaveTextContent('stubborn');
  // No further request for the last page has gone out.
  expect(waiting).toEqual([]);

  for (const [body, text, status] of [
    [{ success: false, message: 'ECONNREFUSED' }, '无法连接模版目录', 504],
    [new TypeError('offline'), '无法连接模版目录'],
    ['<html>', '数据不完整'],
    [pageOf([item('')]), '数据不完整'],
    [{ success: false, message: '维护中' }, '维护中'],
  ] as const) {
    // Committing the same words still sends a request, because each commit makes a new query
    // object.
    await button('搜索').click();
    await answer('q=rain&page=1&pageSize=12', body, status);
    await expect.element(page.getByRole('alert')).toHaveTextContent(text);
  }
});

test('a running download stays in view after paging and leaving, and its draft is not opened then', async () => {
  const { answer } = backend();
  let report: (event: object) => void = nothing;
  let finish = nothing;
  const listeners: (typeof report)[] = [];
  const download = ({ requestId }: { requestId: string }) => {
    // The event is spread last, so one with its own request id overrides that of the download.
    report = (event) => listeners.forEach((listener) => listener({ requestId, ...event }));
    return new Promise((resolve) => (finish = () => resolve({ projectRoot: '/draft' })));
  };
  const onDownloadProgress = (listener: typeof report) => (listeners.push(listener), nothing);
  const recoverSnapshot = vi.fn();
  vi.stubGlobal('vantoroDesktop', { templates: { download, onDownloadProgress }, project: { recoverSnapshot } });
  const announced = vi.fn();
  addEventListener('vts:template-draft-created', announced);
  onTestFinished(() => removeEventListener('vts:template-draft-created', announced));

  const section = <WelcomeTemplatesSection onReady={nothing} onHintContextChange={nothing} />;
  const { unmount } = await render(section);
  await answer('page=1&pageSize=12', pageOf([item('one')]));
  await button('使用模版').click();
  await button('下载并创建草稿').click();
  report({ phase: 'assets', completedBytes: 999, totalBytes: 1000 });
  // Belongs to another request. If it weren't ignored, the label would change from downloading to
  // opening.
  report({ requestId: 'another', phase: 'done' });
  await expect
    .element(page.getByRole('progressbar', { name: '正在下载素材…' }))
    .toHaveAttribute('aria-valuetext', expect.stringMatching(/99%$/));
  // Paging makes the isCurrent of the running download false, while its progress, kept outside the
  // list, has to stay.
  await button('下一页').click();
  await expect.element(page.getByRole('progressbar', { name: '正在下载素材…' })).toBeVisible();
  await answer('page=2&pageSize=12', pageOf([item('two')], 2));
  await expect.element(button('使用模版')).toBeDisabled();
  // Unmounting clears only the result of a finished draft, so the section finds the download still
  // running when it is rendered again.
  await unmount();
  await render(section);
  await answer('page=1&pageSize=12', pageOf([item('one')]));
  await expect.element(page.getByRole('progressbar', { name: '正在下载素材…' })).toBeVisible();
  await expect.element(button('在线打开')).toBeDisabled();
  // The list that the draft was asked from is gone. The draft is still announced and shown as
  // ready, but it must not be opened.
  finish();
  await expect.element(page.getByText('草稿已就绪')).toBeVisible();
  await expect.element(button('使用模版')).toBeEnabled();
  expect(announced).toHaveBeenCalledOnce();
  expect(recoverSnapshot).not.toHaveBeenCalled();
});

const USER = { userId: 'me', username: 'me', nickname: '', credits: 0 };
/**
 * Keeps the other default values of the context and puts a signed-in user in.
 */
function SignedIn({ children }: { children: ReactNode }) {
  // oxlint-disable-next-line react/jsx-no-constructed-context-values -- drawn once
  return <AuthContext value={{ ...useContext(AuthContext), user: USER, loading: false }}>{children}</AuthContext>;
}

test('a rejection needs a reason, outlives a new check of the right to review, and tells of a conflict', async () => {
  const { answer } = backend();
  const eligible = { success: true, status: 'enabled', eligible: true, accountAvailable: true };
  const list = pageOf([{ ...item('one'), status: 'pending_review', userId: 'author', reviewReason: null }], 1, 1);
  await render(
    <SignedIn>
      <WelcomeTemplateReviewSection onReady={nothing} />
    </SignedIn>,
  );
  await answer('/eligibility', eligible);
  await answer('pageSize=12', list);
  await expect.element(page.getByText('1 个素材 · 0 MiB')).toBeVisible();
  await button('驳回').click();
  const send = page.getByRole('dialog').getByRole('button', { name: '驳回' });
  // Spaces alone don't count as a reason.
  await page.getByLabelText('驳回原因').fill('  ');
  await expect.element(send).toBeDisabled();
  await page.getByLabelText('驳回原因').fill('太暗');
  await send.click();

  // Focus makes the section check the right to review again while the decision is still
  // unanswered, and the dialog has to stay open.
  dispatchEvent(new Event('focus'));
  await expect.element(page.getByRole('dialog').getByText('关闭')).toBeEnabled();
  await answer('/decision', { success: true });
  await expect.element(page.getByText('1 个素材 · 0 MiB')).toBeVisible();
  await answer('/eligibility', eligible);
  await answer('pageSize=12', list);
  // The dialog is still there and can be sent a second time.
  await send.click();
  // Now the backend reports a conflict. The list is loaded again without a click, comes back
  // empty, and the alert adds advice to refresh to the backend's message.
  await answer('/decision', { message: '已被处理', code: 'TEMPLATE_REVIEW_CONFLICT' }, 409);
  await answer('pageSize=12', pageOf([], 1, 0));
  await expect.element(page.getByRole('alert')).toHaveTextContent('已被处理 — 请刷新审核列表');
  await expect.element(page.getByText('暂无待审核模版')).toBeVisible();
});
