import type { WechatAnswer } from '../bridge/records.ts';
import type { DesktopWindow, Rectangle, Windows } from '../runtime/index.ts';

export const SCAN_TIMEOUT_MS = 180_000;
const SIZE = { width: 460, height: 560 };

/** Shows the page on which the user scans a code with the WeChat app, and returns the resulting sign-in code. */
export class WechatWindow {
  #activeWindow: Promise<DesktopWindow> | null = null;

  constructor(private readonly windows: Windows) {}

  /** Null when the window was closed, failed or timed out, or when one is open already. */
  async openWechatAuthWindow(authUrl: string, redirectUri: string, parent: DesktopWindow): Promise<WechatAnswer> {
    // An empty `redirectUri` would match every address, and other schemes could show local files.
    if (!redirectUri || !/^https?:\/\//i.test(authUrl)) throw new Error('微信授权地址不合法');
    if (this.#activeWindow) {
      await (await this.#activeWindow).show();
      return null;
    }
    let end: (answer: WechatAnswer) => void = () => {};
    const ended = new Promise<WechatAnswer>((resolve) => (end = resolve));
    const giveUp = () => end(null);
    const timer = setTimeout(giveUp, SCAN_TIMEOUT_MS);
    const stopWatching = parent.on('closed', giveUp);
    const opening = this.#open(parent, (address) => {
      if (!address.startsWith(redirectUri)) return true;
      end(readAnswer(address));
      return false;
    });
    this.#activeWindow = opening;
    try {
      const window = await opening;
      window.on('closed', giveUp);
      window.on('load-failed', (reason) => {
        console.warn(`[wechat] 授权页加载失败 code=${reason}`);
        giveUp();
      });
      // `load` rejects if the window is closed meanwhile.
      window.load(authUrl).catch(giveUp);
      const answer = await ended;
      void window.destroy();
      return answer;
    } finally {
      clearTimeout(timer);
      stopWatching();
      this.#activeWindow = null;
    }
  }

  async #open(parent: DesktopWindow, mayNavigate: (address: string) => boolean): Promise<DesktopWindow> {
    return this.windows.create({
      ...centredOver(await parent.state()),
      title: '微信扫码登录',
      background: '#121214',
      kind: 'outside',
      mayNavigate,
    });
  }
}

function centredOver({ x, y, width, height }: Rectangle): Rectangle {
  const middle = (start: number, length: number, own: number) => Math.round(start + (length - own) / 2);
  return { x: middle(x, width, SIZE.width), y: middle(y, height, SIZE.height), ...SIZE };
}

function readAnswer(address: string): WechatAnswer {
  if (!URL.canParse(address)) return null;
  const { searchParams } = new URL(address);
  const code = searchParams.get('code');
  const state = searchParams.get('state');
  return code && state ? { code, state } : null;
}
