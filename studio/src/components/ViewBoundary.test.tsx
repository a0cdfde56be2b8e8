/*
 * Checks in a real browser what the user sees when a component throws while it is drawn. One test
 * covers the message with its retry button inside a page, the other a dialog that fails as it
 * opens.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { DialogHost, DialogProvider, useDialog } from './dialog/dialogs.tsx';
import { Notices } from './notice.tsx';
import { ViewBoundary } from './ViewBoundary.tsx';

/** React tells the console of every failure, also of those that are caught. */
function muteConsole(): void {
  const muted = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  onTestFinished(() => muted.mockRestore());
}

test('what cannot be drawn says so in its place and can be tried again', async () => {
  muteConsole();
  // The flag lives outside the component, so the test can repair the panel between two attempts.
  const work = { isBroken: true };
  function Panel() {
    if (work.isBroken) throw new Error('变量表已损坏');
    return <p>变量</p>;
  }
  const screen = await render(
    <>
      <p>画布</p>
      <ViewBoundary>
        <Panel />
      </ViewBoundary>
    </>,
  );
  await expect.element(screen.getByText('变量表已损坏')).toBeVisible();
  // The neighbour outside the boundary has to survive the failure.
  await expect.element(screen.getByText('画布')).toBeVisible();
  work.isBroken = false;
  await screen.getByRole('button', { name: '重试' }).click();
  // The match is exact because the error text also contains this word, so a looser match would
  // accept the failed view.
  await expect.element(screen.getByText('变量', { exact: true })).toBeVisible();
});

test('a dialog that cannot be drawn goes, and the author hears why', async () => {
  muteConsole();
  function Broken(): never {
    throw new Error('没有可用的模版');
  }
  function Opener() {
    const { push, dialogs } = useDialog();
    // The label counts the open dialogs, so "打开 0" at the end proves that the failed one has left
    // the list.
    return <button onClick={() => push(Broken, {})}>打开 {dialogs.length}</button>;
  }
  await render(
    <DialogProvider>
      <Notices />
      <Opener />
      <DialogHost />
    </DialogProvider>,
  );
  await page.getByRole('button', { name: '打开 0' }).click();
  await expect.element(page.getByText('没有可用的模版')).toBeVisible();
  await expect.element(page.getByRole('button', { name: '打开 0' })).toBeVisible();
});
