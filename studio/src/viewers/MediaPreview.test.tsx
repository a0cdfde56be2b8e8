import { lazy, Suspense } from 'react';
import { expect, test, vi } from 'vitest';
import { createRoot } from 'react-dom/client';
import { MediaPreview } from './MediaPreview.tsx';

test('a broken film is reported also when it is the first that the lazy viewer shows', async () => {
  const Late = lazy(async () => ({ default: MediaPreview }));
  const onError = vi.fn<(reason: string) => void>();
  // Without `act`, which would skip the pause that React makes after a fallback.
  const root = createRoot(document.createElement('div'));
  root.render(
    <Suspense fallback="…">
      <Late kind="video" url="data:video/mp4,broken" relativePath="broken.mp4" onError={onError} />
    </Suspense>,
  );
  await expect.poll(() => onError.mock.calls).toEqual([['视频文件已被移动、删除或无法解码播放']]);
  root.unmount();
});
