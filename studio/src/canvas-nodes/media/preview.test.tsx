/*
 * Checks in a browser how the video preview reacts to the pointer, canvas gestures and broken
 * sources, and what an asset preview request resolves to. The preview is rendered in a bare card
 * with a media slot. The tests hover that slot and not the video, because the video element
 * doesn't exist until the hover has lasted a while.
 */
import type { ComponentProps } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { noteCanvasGestureEnd, noteCanvasGestureStart } from '../canvas/gestureFlag.ts';
import {
  type AssetPreviewRequest,
  OPEN_ASSET_PREVIEW_EVENT,
  resolveAssetPreviewTarget,
} from '#studio/state/view/assetPreview.ts';
import { NodeVideoPreview } from './NodeVideoPreview.tsx';
import { TEST_VIDEO } from '#studio/state/media/testVideo.ts';

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const video = () => document.querySelector('video');
const picture = () => document.querySelector('.sn-media-slot')!;
const card = (props: ComponentProps<typeof NodeVideoPreview>) => (
  <div className="story-node">
    <div className="sn-media-slot">
      <NodeVideoPreview posterUrl="data:," {...props} />
    </div>
  </div>
);

test('a video is fetched once the pointer and the canvas rest, plays, is sought in and opened large', async () => {
  noteCanvasGestureStart();
  const screen = await render(card({ videoSrc: TEST_VIDEO, previewAssetId: 'a.webm' }));
  await userEvent.hover(picture());
  // 300 ms is longer than the 200 ms hover delay, so a missing video here shows that the running
  // gesture holds it back.
  await pause(300);
  expect(video()).toBeNull();
  noteCanvasGestureEnd();
  await expect.poll(() => video()?.paused).toBe(false);

  const track = document.querySelector('.sn-seek')!;
  await userEvent.click(screen.getByTitle('暂停'));
  await expect.element(screen.getByTitle('播放', { exact: true })).toBeVisible();
  const { left, width, top } = track.getBoundingClientRect();
  const point = { clientX: left + width * 0.75, clientY: top + 4, pointerId: 1, bubbles: true };
  // A scripted event has no active pointer behind it, and the real `setPointerCapture` throws for
  // an unknown pointer id.
  vi.spyOn(track, 'setPointerCapture').mockReturnValue();
  track.dispatchEvent(new PointerEvent('pointerdown', point));
  track.dispatchEvent(new PointerEvent('pointerup', point));
  // The press was at 75% of the track, and 1.5 s is that share of 2 s. The label below drops the
  // fraction and shows 0:01.
  expect(video()!.currentTime).toBeCloseTo(1.5, 1);
  await expect.element(screen.getByText('0:01')).toBeVisible();

  const opened = vi.fn<(event: Event) => void>();
  window.addEventListener(OPEN_ASSET_PREVIEW_EVENT, opened, { once: true });
  await userEvent.click(screen.getByTitle('大屏预览素材'));
  expect((opened.mock.lastCall![0] as CustomEvent<AssetPreviewRequest>).detail).toEqual({
    assetId: 'a.webm',
    url: TEST_VIDEO,
  });
  await userEvent.unhover(picture());
  await expect.element(screen.getByTitle('大屏预览素材')).not.toBeInTheDocument();
});

test('a video that fails gives way to the text until there is another', async () => {
  const screen = await render(card({ videoSrc: 'data:video/webm,broken' }));
  await userEvent.hover(picture());
  await expect.element(screen.getByText('（视频资源加载失败）')).toBeInTheDocument();
  // The card stays mounted and only its source changes, so the failure has to be forgotten along
  // with the old address.
  await screen.rerender(card({ videoSrc: TEST_VIDEO }));
  await expect.element(screen.getByText('（视频资源加载失败）')).not.toBeInTheDocument();
  await userEvent.unhover(picture());
  // Now the pointer is off the card and there is no still, so the text has to appear without a
  // hover.
  await screen.rerender(card({ videoSrc: 'data:video/webm,gone', posterUrl: undefined }));
  await expect.element(screen.getByText('（视频资源加载失败）')).toBeInTheDocument();
});

// An asset id opens as a local relative path. A web address is named after its last path part,
// percent-decoded and without query and hash. A blank address gives no target.
test.each([
  [{ assetId: 'game-asset://local/videos/a.mp4', url: 'vantoro-local://local/w/videos/a.mp4' }, 'videos/a.mp4'],
  [{ url: 'https://example.com/%E9%9B%A8.mp4?v=1#t' }, '雨.mp4'],
  [{ url: ' ' }, undefined],
])('%o opens as %s', (request, expected) => {
  const target = resolveAssetPreviewTarget(request);
  expect(target?.mode === 'local' ? target.relativePath : target?.name).toBe(expected);
});
