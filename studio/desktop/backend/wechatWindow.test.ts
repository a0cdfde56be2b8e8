import { beforeEach, expect, test, vi } from 'vitest';
import { type FakeRuntime, fakeRuntime, FakeWindow } from '../runtime/fakeRuntime.ts';
import { SCAN_TIMEOUT_MS, WechatWindow } from './wechatWindow.ts';

const BACK = 'https://studio.example/wechat';
let runtime: FakeRuntime;
let studio: FakeWindow;
let wechat: WechatWindow;
beforeEach(() => {
  runtime = fakeRuntime();
  studio = new FakeWindow({ x: 100, y: 100, width: 1440, height: 900 });
  wechat = new WechatWindow(runtime.windows);
});

async function scan() {
  const answer = wechat.openWechatAuthWindow('https://wechat.example/qr', BACK, studio);
  await vi.waitFor(() => expect(runtime.opened.at(-1)?.address).toBe('https://wechat.example/qr'));
  const window = runtime.opened.at(-1)!;
  return { answer, window, goTo: (address: string) => window.options.mayNavigate!(address) };
}

test('the page that comes back is never loaded: its code and state are the answer', async () => {
  const { answer, window, goTo } = await scan();
  expect(window.options).toMatchObject({ kind: 'outside', x: 590, y: 270 });
  expect(await wechat.openWechatAuthWindow('https://wechat.example/other', BACK, studio)).toBeNull();
  expect(window.did).toEqual(['show']);
  expect(goTo('https://wechat.example/confirm')).toBe(true);
  expect(goTo(`${BACK}?code=C&state=S`)).toBe(false);
  expect(await answer).toEqual({ code: 'C', state: 'S' });
  expect(window.isDestroyed).toBe(true);
});

test.each<[string, (window: FakeWindow, goTo: (address: string) => boolean) => unknown]>([
  ['comes back without a state', (_, goTo) => goTo(`${BACK}?code=C`)],
  ['is closed by the user', (window) => window.destroy()],
  ['cannot be loaded', (window) => window.emit('load-failed', 'net::ERR_FAILED')],
  ['outlives the window that asked', () => studio.destroy()],
  ['is left alone', () => vi.advanceTimersByTime(SCAN_TIMEOUT_MS)],
])('a page that %s answers nothing, and another can be opened', async (_, happen) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { answer, window, goTo } = await scan();
  happen(window, goTo);
  expect(await answer).toBeNull();
  expect(window.isDestroyed).toBe(true);
  vi.useRealTimers();
  await scan();
  expect(runtime.opened).toHaveLength(2);
});

test.each([
  ['file:///etc/passwd', BACK],
  ['https://wechat.example/qr', ''],
])('%s with the way back "%s" is refused', async (authUrl, redirectUri) => {
  await expect(wechat.openWechatAuthWindow(authUrl, redirectUri, studio)).rejects.toThrow('不合法');
  expect(runtime.opened).toEqual([]);
});
