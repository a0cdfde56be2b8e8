/*
 * Lays out small stages in a real document and checks when inspectVisibleSurface accepts them as
 * fit for a picture. The table lists layouts that must be refused; the last test goes through
 * withCleanCapture, which hides the aids first.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { Capture } from '#studio/platform/desktopBridge.ts';
import { withCleanCapture } from './screenshots.ts';
import { inspectVisibleSurface } from './surfaces.ts';

/**
 * The scale agrees with the size: 400 × 0.25 = 100 and 200 × 0.25 = 50.
 */
const STAGE = `<div data-stage-pan-surface="true" data-stage-target-type="interaction" data-stage-target-id="ask"
  data-stage-chapter-index="0" data-stage-device-width="400" data-stage-device-height="200" data-stage-current-time="0"
  data-stage-scale="0.25" style="width:100px;height:50px"></div>`;
const over = (attributes: string) => `<p ${attributes}></p>`;
const ON_TOP = 'position:absolute;inset:0';

function show(html: string, style = ''): HTMLElement {
  const host = Object.assign(document.createElement('div'), { innerHTML: html });
  host.style.cssText = `position:fixed;left:200px;top:300px;${style}`;
  document.body.append(host);
  onTestFinished(() => host.remove());
  return host;
}

// Each row gives a part of the expected message, the markup and extra style for the host. The
// width of 99px cuts one pixel off the stage.
test.each([
  ['唯一的', STAGE + STAGE, ''],
  ['超出窗口', STAGE, 'left:-1px'],
  ['透明', STAGE, 'opacity:0.9'],
  ['变换', STAGE, 'transform:scaleX(-1)'],
  ['滚动裁切', STAGE, 'width:99px;overflow:hidden'],
  ['遮挡', STAGE + over(`style="${ON_TOP}"`), ''],
  ['元数据', STAGE.replace('0.25', 'fit'), ''],
])('no picture of a stage: %s', (reason, html, style) => {
  show(html, style);
  expect(() => inspectVisibleSurface('stage')).toThrow(reason);
});

test('editing aids and hints are hidden for the picture and come back, also when it fails', async () => {
  const aid = over(`data-stage-capture-helper="true" style="${ON_TOP}"`);
  const hint = over(`data-capture-helper="true" style="${ON_TOP}"`);
  // Shrinking by half is allowed, unlike mirroring, and gives bounds of 50 × 25. The fully
  // transparent layer on top must not count as cover.
  const host = show(STAGE + aid + hint + over(`style="${ON_TOP};opacity:0"`), 'transform:scale(0.5);overflow:hidden');
  const take = async () => inspectVisibleSurface('stage') as Capture;
  await expect(take()).rejects.toThrow('辅助层');
  expect(await withCleanCapture('stage', take)).toMatchObject({ nodeId: 'ask', bounds: { width: 50, height: 25 } });
  // The inner call is refused while the outer one runs, and its error makes the outer fail; the
  // aids must be restored even so.
  await expect(withCleanCapture('stage', () => withCleanCapture('stage', take))).rejects.toThrow('STAGE_CAPTURE_BUSY');
  expect(host.querySelector('p')!.style.visibility).toBe('');
});
