import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { noticeReturnedFiles, useIsMissing, useLoadFailure } from './missingFiles.ts';

function Picture({ address }: { address: string }) {
  const [hasFailed, onError] = useLoadFailure(address);
  return <button onClick={onError}>{hasFailed ? 'gone' : 'shown'}</button>;
}

test('what was away is shown again once it is back, and what is broken is left alone', async () => {
  const there = new Set<string>();
  vi.stubGlobal('vantoroDesktop', { project: { pathExists: async (path: string) => there.has(path) } });
  const screen = await render(<Picture address="vantoro-local://local/C:/w/a%20b.png?_cb=1" />);
  const picture = screen.getByRole('button');
  await picture.click();
  await noticeReturnedFiles();
  await expect.element(picture).toHaveTextContent('gone');
  there.add('C:/w/a b.png');
  await noticeReturnedFiles();
  await expect.element(picture).toHaveTextContent('shown');

  await picture.click();
  await noticeReturnedFiles();
  await expect.element(picture).toHaveTextContent('gone');
  await screen.rerender(<Picture address="vantoro-local://local/w/other.png" />);
  await expect.element(picture).toHaveTextContent('shown');
});

test('a view that needs nothing of the file hears all the same when it goes', async () => {
  const there = new Set(['/w/a.mp4']);
  vi.stubGlobal('vantoroDesktop', { project: { pathExists: async (path: string) => there.has(path) } });
  const Card = () => (useIsMissing('vantoro-local://local/w/a.mp4') ? '缺片' : '封面');
  const screen = await render(<Card />);
  await noticeReturnedFiles();
  await expect.element(screen.getByText('封面')).toBeVisible();
  there.clear();
  await noticeReturnedFiles();
  await expect.element(screen.getByText('缺片')).toBeVisible();
});
