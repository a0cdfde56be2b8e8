import { expect, test, vi } from 'vitest';
import { fakeRuntime, FakeWindow } from './runtime/fakeRuntime.ts';
import { registerSurfaceCaptureHandlers } from './surfaceCapture.ts';

const report = (bounds: object, pixelRatio = 1) => ({
  inspection: { pixelRatio, bounds: { x: 0, y: 0, width: 100, height: 50, ...bounds } },
  page: { width: 9000, height: 3000 },
});

function setUp() {
  const runtime = fakeRuntime();
  registerSurfaceCaptureHandlers(runtime);
  const window = Object.assign(new FakeWindow(), { address: 'http://studio.localhost/index.html', answer: report({}) });
  const png = Buffer.alloc(32);
  png.writeUInt32BE(99, 16);
  png.writeUInt32BE(50, 20);
  const capture = vi.spyOn(window, 'capture').mockResolvedValue(png);
  return { window, capture, take: (...args: unknown[]) => runtime.call(window, 'preview:capture-screenshot', ...args) };
}

test('takes the whole pixels inside the surface, one picture at a time, also of a minimised window', async () => {
  const { window, take } = setUp();
  Object.assign(window, { answer: report({ x: 10.4, y: 20.6, width: 100.2, height: 50.5 }), minimised: true });
  const first = take();
  await expect(take()).rejects.toThrow('PREVIEW_CAPTURE_BUSY');
  expect(await first).toMatchObject({ captureBounds: { x: 11, y: 21, width: 99, height: 50 }, width: 99, woken: true });
  await expect(take({ window: 'require-visible' })).rejects.toThrow('PREVIEW_CAPTURE_WINDOW_HIDDEN');
});

test.each([
  ['PREVIEW_CAPTURE_UNTRUSTED_SENDER', { address: 'https://example.com/' }, []],
  ['PREVIEW_CAPTURE_NO_ARGUMENTS', {}, [{ window: 'auto', rect: {} }]],
  ['PREVIEW_CAPTURE_SIZE_LIMIT', { answer: report({ width: 2100, height: 2100 }, 2) }, []],
  ['PREVIEW_CAPTURE_SIZE_LIMIT', { answer: report({ width: 8193 }) }, []],
  ['PREVIEW_CAPTURE_INVALID_RECT', { answer: report({ y: 2990 }) }, []],
  ['PREVIEW_NOT_CAPTURABLE: 遮挡', { answer: { refusal: 'PREVIEW_NOT_CAPTURABLE: 遮挡' } }, []],
])('%s, before any pixel is taken', async (refusal, state, args) => {
  const { window, take, capture } = setUp();
  Object.assign(window, state);
  await expect(take(...args)).rejects.toThrow(refusal);
  expect(capture).not.toHaveBeenCalled();
});

test('gives no picture of a surface that moved meanwhile', async () => {
  const { window, take, capture } = setUp();
  capture.mockImplementation(async () => ((window.answer = report({ x: 1 })), new Uint8Array(32)));
  await expect(take()).rejects.toThrow('PREVIEW_CAPTURE_CHANGED');
});
