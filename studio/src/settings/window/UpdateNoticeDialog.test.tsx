/*
 * Renders the notice in a browser page, first with Markdown notes and then with an empty string,
 * to cover both bodies of the dialog.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { UpdateNoticeDialog } from './UpdateNoticeDialog.tsx';

test('after an update its notes are shown, or that there are none', async () => {
  const notice = (notes: string) => (
    <UpdateNoticeDialog open version="1.5.0" releaseNotes={notes} onCancel={() => undefined} />
  );
  const screen = await render(notice('- **更快**'));
  // The viewer is loaded lazily, so the list item may appear late; expect.element retries until it
  // does.
  await expect.element(page.getByRole('listitem')).toHaveTextContent('更快');
  await screen.rerender(notice(''));
  await expect.element(page.getByText('本次更新暂无详细说明。')).toBeVisible();
});
