/*
 * Checks in a real browser what the user reads during and after an import. The first test draws
 * one card and redraws it with a new state for each outcome, so it needs no queue. The second runs
 * a real queue against a stubbed desktop bridge and looks for the notice about a changed file
 * name.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { Notices } from '#studio/components/notice.tsx';
import { AssetImportProgressHUD } from './AssetImportProgressHUD.tsx';
import { AssetImportQueue, type AssetImportState, INITIAL_STATE } from './import-queue.ts';

test('tells how far the import is, how it ended and which files are missing', async () => {
  const onCancel = vi.fn();
  const onDismiss = vi.fn();
  // Each state is built on `INITIAL_STATE`, so nothing carries over from the step before.
  const card = (state: Partial<AssetImportState>) => (
    <AssetImportProgressHUD state={{ ...INITIAL_STATE, visible: true, ...state }} {...{ onCancel, onDismiss }} />
  );
  // The percentage is shown as given: 3 of 10 with 20 reads "20%". The one failure must not
  // replace the running title yet.
  const copying = {
    phase: 'copying',
    current: 3,
    total: 10,
    percent: 20,
    currentFile: 'c.mp4',
    failedCount: 1,
  } as const;
  const screen = await render(card(copying));
  const status = page.getByRole('status');
  await expect.element(status).toHaveTextContent('正在导入素材 (3/10)20%');
  await page.getByRole('button', { name: '取消' }).click();
  expect(onCancel).toHaveBeenCalledOnce();

  // A Windows path checks that the list shows only the last part, "clip.mov".
  const failures = [{ path: 'C:\\media\\clip.mov', error: '磁盘已满' }];
  await screen.rerender(card({ phase: 'done', importedCount: 9, failedCount: 1, failures }));
  await expect.element(status).toHaveTextContent('导入结束：9 个成功，1 个失败');
  await page.getByRole('button', { name: '明细' }).click();
  await expect.element(page.getByRole('listitem')).toHaveTextContent('clip.mov 磁盘已满');

  await screen.rerender(card({ phase: 'cancelled', importedCount: 4, total: 10 }));
  await expect.element(status).toHaveTextContent('导入已取消 (已导入 4/10)');
  await page.getByRole('button', { name: '关闭提示' }).click();
  expect(onDismiss).toHaveBeenCalledOnce();

  await screen.rerender(card({ phase: 'done', importedCount: 4 }));
  await expect.element(status).toHaveTextContent('素材导入完成 (共 4 个)');
  await screen.unmount();
});

test('a file whose name was taken is named, since scenes still show the old one', async () => {
  // The results stand in the order of the sources: "bread.mp4" became "bread-2.mp4", and
  // "sea?.mp4" became "sea-.mp4".
  const importPaths = async () => ({ paths: ['/work/bread-2.mp4', '/work/sea-.mp4'], failures: [] });
  vi.stubGlobal('vantoroDesktop', { project: { importPaths } });
  const screen = await render(<Notices />);
  await new AssetImportQueue().importFiles(['/disk/bread.mp4', '/disk/sea?.mp4'], '/work');
  await expect.element(page.getByText('新文件名为「bread-2.mp4」')).toBeVisible();
  await screen.unmount();
});
