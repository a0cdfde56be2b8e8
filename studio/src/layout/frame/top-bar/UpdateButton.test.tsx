import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { Notices } from '#studio/components/notice.tsx';
import type { UpdateStatus } from '#studio/platform/desktopBridge.ts';
import { UpdateButton } from './UpdateButton.tsx';

test('only an update that the author has asked for says why it fails, and can be tried again', async () => {
  const listeners = new Set<(status: UpdateStatus) => void>();
  // Goes through a copy, because a listener may remove itself while it is being told.
  const report = (status: UpdateStatus) => [...listeners].forEach((listener) => listener(status));
  const startAppUpdate = vi.fn<() => Promise<object>>(async () => ({ started: true }));
  vi.stubGlobal('vantoroDesktop', {
    startAppUpdate,
    checkForUpdate: async () => undefined,
    onUpdateStatus(listener: typeof report) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
  await render(
    <>
      <UpdateButton />
      <Notices />
    </>,
  );
  // No step has been started yet, so only the button's own state hears of this error.
  report({ phase: 'error', message: 'HTTP 503' });
  report({ phase: 'available', version: '2.0.0' });
  await page.getByRole('button', { name: '更新 v2.0.0' }).click();
  // Another window has looked for updates meanwhile.
  report({ phase: 'available', version: '2.0.0' });
  // Now the clicked download is being followed. The "available" report before it must not have
  // ended that.
  report({ phase: 'error', message: '安装包校验失败，请重新下载' });
  await expect.element(page.getByText(/更新失败/)).toHaveTextContent('更新失败：安装包校验失败，请重新下载');
  await page.getByRole('button', { name: '重试' }).click();
  // One call comes from the button, the other from the notice's retry.
  expect(startAppUpdate).toHaveBeenCalledTimes(2);
});
