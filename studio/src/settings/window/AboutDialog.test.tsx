/*
 * Checks the texts for update states and the path from a check to an installation. The second test
 * plays the desktop side with a fake bridge, whose onUpdateStatus hands the dialog's listener to
 * the test, so that the test can push statuses itself.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import type { UpdateStatus } from '#studio/platform/desktopBridge.ts';
import { AboutDialog, formatUpdateMessage } from './AboutDialog.tsx';

// The percentage is rounded and capped, so 142.6 reads 100%, and it is left out unless a download
// runs. A connection error is put into plain words, while HTTP 503 stays as it is.
test.each<[UpdateStatus | null, string]>([
  [null, '仅桌面端支持自动更新检查。'],
  [{ phase: 'downloading', version: '1.5.0', percent: 142.6 }, '正在下载更新… v1.5.0 (100%)'],
  [{ phase: 'available', percent: 5 }, '发现新版本'],
  [{ phase: 'error', message: 'HTTP 503' }, '更新检查失败：HTTP 503'],
  [{ phase: 'error', message: 'ECONNREFUSED：端口无人监听' }, '更新检查失败：暂时连不上服务器，请稍后再试。'],
  [{ phase: 'paused' as 'idle' }, '未知状态'],
])('the update state %o reads "%s"', (status, line) => {
  expect(formatUpdateMessage(status)).toBe(line);
});

test('a check that finds an update fetches it at once, and it can then be installed', async () => {
  let report: (status: UpdateStatus) => void = () => undefined;
  const bridge = {
    getAppVersion: async () => '1.4.0',
    getUpdateStatus: async () => ({ phase: 'idle' }),
    onUpdateStatus: (listener: typeof report) => {
      report = listener;
      return () => undefined;
    },
    // This answer alone must start the download, with no second click.
    checkForUpdate: async () => ({ phase: 'available' }),
    startAppUpdate: vi.fn<() => Promise<object>>(async () => ({ started: true })),
    // A refused installation has to show up as a message in the status line.
    quitAndInstallUpdate: async () => false,
  };
  vi.stubGlobal('vantoroDesktop', bridge);
  await render(<AboutDialog open onCancel={() => undefined} />);
  await expect.element(page.getByText('v1.4.0')).toBeVisible();
  await page.getByRole('button', { name: '检查更新' }).click();
  await vi.waitFor(() => expect(bridge.startAppUpdate).toHaveBeenCalledOnce());
  // The install button appears with this phase.
  report({ phase: 'downloaded', version: '1.5.0' });
  await page.getByRole('button', { name: '立即安装更新' }).click();
  await expect.element(page.getByRole('status')).toHaveTextContent('安装未启动，请手动重启应用后重试');
});
