/*
 * Runs the recycle bin dialog against a file kept in a Map, with a fake desktop bridge that reads
 * and changes it. The test clicks through restoring and deleting, and checks both the rows on
 * screen and the entries left in the file.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { type RecycleBinEntry, recycleBinPath } from '#studio/state/edits/recycleBin.ts';
import { changeRecycleBinIn } from '#studio/state/edits/testRecycleBin.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { RecycleBinDialog } from './RecycleBinDialog.tsx';

test('deleted nodes can be restored or deleted for good; those that a crash has left in the work are none', async () => {
  const work = story({ scenes: [scene('kept')] });
  const chapterUnitId = work.chapters[0]!.unitId;
  openTestWork(work, '/work');
  const entry = (id: string, ...nodes: string[]) =>
    ({ id, chapterUnitId, deletedAt: 0, scenes: nodes.map((node) => ({ id: node })) }) as RecycleBinEntry;
  const path = recycleBinPath('/work');
  // The work still holds the node kept. Entry crash has no other node, so it gets no row, whereas
  // entry a lacks 1 and 2 and is listed with all three nodes. The rows are thus a, b and c.
  const entries = [entry('crash', 'kept'), entry('a', '1', '2', 'kept'), entry('b', '3', '4'), entry('c', '5')];
  const files = new Map([[path, JSON.stringify(entries)]]);
  const project = {
    readTextFileIfExists: async () => files.get(path),
    changeRecycleBin: changeRecycleBinIn(files),
  };
  vi.stubGlobal('vantoroDesktop', { project });
  // Restoring succeeds for entry a and fails for the others.
  const onRestore = vi.fn<(entry: RecycleBinEntry) => boolean>(({ id }) => id === 'a');
  const screen = await render(
    <RecycleBinDialog
      open
      projectRoot="/work"
      chapterUnitId={chapterUnitId}
      chapterLabel="第 1 集"
      onRestore={onRestore}
    />,
  );
  await expect.element(page.getByText('回收池 · 第 1 集')).toBeVisible();
  await expect.element(page.getByText('删除了 3 个节点')).toBeVisible();
  const press = (name: string, row: number) => page.getByRole('button', { name }).nth(row).click();

  // Row 1 is b, whose restoring fails, so it has to stay.
  await press('恢复', 1);
  await press('恢复', 0);
  await expect.element(page.getByText('删除了 3 个节点')).not.toBeInTheDocument();
  // With a gone, the rows are b and c, so this deletes c.
  await press('彻底删除', 1);
  await expect.element(page.getByText('删除了 1 个节点')).not.toBeInTheDocument();
  // The hidden entry stays in the file. The list is later reported as empty although crash is
  // still stored.
  expect((JSON.parse(files.get(path)!) as RecycleBinEntry[]).map(({ id }) => id)).toEqual(['crash', 'b']);
  await press('彻底删除', 0);
  await expect.element(page.getByText('最近没有删除记录。')).toBeVisible();
  // The pure entry of the renderer does no cleanup of its own.
  await screen.unmount();
});
