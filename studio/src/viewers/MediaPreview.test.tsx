/*
 * Checks in a real browser how the preview reports films that it can't play: a broken one through
 * `onError`, one without a decodable picture through a visible note.
 */
import { lazy, Suspense } from 'react';
import { expect, test, vi } from 'vitest';
import { createRoot } from 'react-dom/client';
import { render } from 'vitest-browser-react/pure';
import { MediaPreview } from './MediaPreview.tsx';

test('a broken film is reported also when it is the first that the lazy viewer shows', async () => {
  // The component is already loaded, but `lazy` still resolves later, so the fallback comes first.
  const Late = lazy(async () => ({ default: MediaPreview }));
  const onError = vi.fn<(reason: string) => void>();
  // Without `act`, which would skip the pause that React makes after a fallback.
  const root = createRoot(document.createElement('div'));
  root.render(
    <Suspense fallback="…">
      <Late kind="video" url="data:video/mp4,broken" relativePath="broken.mp4" onError={onError} />
    </Suspense>,
  );
  // Polls because the browser reports the error later, and expects exactly one call.
  await expect.poll(() => onError.mock.calls).toEqual([['视频文件已被移动、删除或无法解码播放']]);
  root.unmount();
});

test('a film of which the browser plays only the sound says why it is black', async () => {
  // A sound without samples stands for the film.
  const wav = 'UklGRiQAAABXQVZFZm10IBAAAAABAAEARKwAAIhYAQACABAAZGF0YQAAAAA=';
  // As a film this has a width of 0, which is what brings up the note.
  const medium = { url: `data:audio/wav;base64,${wav}`, relativePath: 'a.mp4', onError: vi.fn<() => void>() };
  const screen = await render(<MediaPreview kind="video" {...medium} />);
  await expect.element(screen.getByText('本机无法解码画面')).toBeVisible();
});
