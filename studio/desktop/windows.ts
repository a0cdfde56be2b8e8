// The studio's windows: each shows one page of the studio, which may pop panels out into windows of their own.
import type { CrashInput } from './diagnostics/crashReporting.ts';
import type { CloseFlush } from './closeFlush.ts';
import type { DesktopRuntime, DesktopWindow, EventArguments, Rectangle, WindowOptions } from './runtime/index.ts';
import type { Events } from './bridge/channels.ts';
import type { ServedFiles } from './servedFiles.ts';
import type { SplashController } from './splash.ts';

const TITLE = 'Vantoro.AI Studio';
/** A dark background, so that nothing light shows before the pages paint. */
const BACKGROUND = '#121214';
const AFTER_LOAD_MS = 50;
const SHOW_ANYWAY_MS = 2500;
/** A page that crashes again this soon may crash because of its work, so the work isn't opened again. */
const CRASH_PAUSE_MS = 60_000;

export interface StudioWindowsSettings {
  runtime: DesktopRuntime;
  flush: CloseFlush;
  served: ServedFiles;
  icon: string | undefined;
  isGpuDisabled: boolean;
  reportCrash: (input: CrashInput) => void;
  /** The folder of the work that the window shows. */
  openProjectOf: (window: DesktopWindow) => string | null;
}

interface MainWindowOptions {
  splashController?: SplashController | null;
  /** Marks an additional window, whose address ends in "?newWindow=1". */
  skipAutoRecent?: boolean;
}

export class StudioWindows {
  /** In the order in which they were created. */
  readonly allWindows = new Set<DesktopWindow>();
  lastFocusedWindow: DesktopWindow | null = null;
  private readonly ready = new WeakSet<DesktopWindow>();
  private readonly waiting = new WeakMap<DesktopWindow, (() => void)[]>();
  private readonly lastCrashes = new WeakMap<DesktopWindow, number>();

  constructor(private readonly settings: StudioWindowsSettings) {}

  async createMainWindow({ splashController, skipAutoRecent }: MainWindowOptions = {}): Promise<DesktopWindow> {
    const { runtime, flush, served, icon } = this.settings;
    const { pageOrigin } = runtime.schemes;
    const window = await runtime.windows.create({
      width: 1440,
      height: 900,
      minWidth: 1024,
      minHeight: 700,
      address: `${pageOrigin}/index.html${skipAutoRecent ? '?newWindow=1' : ''}`,
      background: BACKGROUND,
      title: TITLE,
      icon,
      show: false,
      frame: 'overlay',
      kind: 'studio',
      popOuts: {
        prefix: DETACHED_FRAME_PREFIX,
        options: (name, features) => buildDetachedWindowOptions(features, name, icon),
      },
    });
    this.register(window);
    flush.attachWindowCloseFlush(window);
    showWhenReady(window, splashController);
    this.relayToPage(window);
    window.on('open-refused', ({ address }) => {
      if (/^https?:/i.test(address)) runtime.system.openAddress(address).catch(warnNotOpened);
    });
    // The page shows at once what the user has dropped or picked, so it may load these files.
    window.on('files-given', (paths) => paths.filter(Boolean).forEach((path) => served.give(window.id, path)));
    window.on('pop-out', (child) => trackDetachedChild(window, child));
    return window;
  }

  async focusMainWindow(wanted = this.lastFocusedWindow): Promise<DesktopWindow> {
    const window = wanted ?? (await this.createMainWindow());
    await window.show();
    return window;
  }

  broadcast<Channel extends keyof Events>(channel: Channel, ...payload: EventArguments<Events[Channel]>): void {
    for (const window of this.allWindows) window.send(channel, ...payload);
  }

  /** Runs the action as soon as the window's page listens: messages that are sent before are lost. */
  whenReady(window: DesktopWindow, action: () => void): void {
    if (this.ready.has(window)) return action();
    this.waiting.set(window, [...(this.waiting.get(window) ?? []), action]);
  }

  /** Called when the page says that it listens, which may be long after it has loaded. */
  pageIsReady(window: DesktopWindow): void {
    this.ready.add(window);
    const actions = this.waiting.get(window) ?? [];
    this.waiting.delete(window);
    for (const action of actions) action();
  }

  private register(window: DesktopWindow): void {
    const { allWindows } = this;
    allWindows.add(window);
    this.lastFocusedWindow = window;
    window.on('focus', () => (this.lastFocusedWindow = window));
    window.on('page-left', () => this.ready.delete(window));
    window.on('closed', () => {
      allWindows.delete(window);
      if (this.lastFocusedWindow === window) this.lastFocusedWindow = [...allWindows].at(-1) ?? null;
    });
  }

  private relayToPage(window: DesktopWindow): void {
    const { runtime, reportCrash } = this.settings;
    window.on('full-screen', (on) => window.send('window:fullscreen', on));
    window.on('unresponsive', () => {
      const detail = { url: window.address };
      reportCrash({ kind: 'renderer-unresponsive', reason: 'unresponsive', message: '渲染进程无响应', detail });
    });
    window.on('page-gone', ({ reason, exitCode }) => {
      if (reason === 'clean-exit') return;
      const detail = { url: window.address };
      reportCrash({ kind: 'renderer-process-gone', reason, exitCode, message: `渲染进程退出：${reason}`, detail });
      this.reopenProject(window);
    });
    if (!runtime.app.isPackaged) {
      window.on('console', ({ level, text, source, line }) =>
        console[level](`[renderer:${level}] ${text}  (${source}:${line})`),
      );
    }
    if (process.env.VANTORO_OPEN_DEVTOOLS === '1') {
      const off = window.on('load-finished', () => {
        off();
        void this.openInspection(window);
      });
    }
  }

  /** After a crash, the window's new page opens the same work, as it was last saved. */
  private reopenProject(window: DesktopWindow): void {
    const isSecond = Date.now() - (this.lastCrashes.get(window) ?? -Infinity) < CRASH_PAUSE_MS;
    this.lastCrashes.set(window, Date.now());
    this.ready.delete(window);
    const projectRoot = this.settings.openProjectOf(window);
    if (!projectRoot || isSecond) return;
    this.whenReady(window, () => window.send('vts:mcp-open-project', { projectRoot, title: '', isAfterCrash: true }));
  }

  private async openInspection(window: DesktopWindow): Promise<void> {
    const { runtime, isGpuDisabled } = this.settings;
    const { gpu_compositing: status = 'unknown' } = await runtime.app.gpuFeatures();
    const state = isGpuDisabled ? '无显卡 debug 已生效' : '硬件加速仍开启';
    const line = `[main] ${state}：gpu_compositing=${status}`;
    // The page may have closed meanwhile.
    await window.run(`console.info(${JSON.stringify(line)})`).catch(() => {});
    if (!runtime.app.isPackaged) window.openDeveloperTools();
  }
}

export function isStudioPage(address: string, pageOrigin: string): boolean {
  if (!URL.canParse(address)) return false;
  const { origin, pathname } = new URL(address);
  return origin === pageOrigin && ['/', '/index.html'].includes(pathname);
}

function warnNotOpened(error: unknown): void {
  console.warn('[main] 打开系统浏览器失败:', error);
}

/** Shows the window when it has painted or loaded, or after a while in any case. A splash may delay this. */
function showWhenReady(window: DesktopWindow, splash?: SplashController | null): void {
  let hasShown = false;
  const show = () => {
    if (hasShown || window.isDestroyed) return;
    hasShown = true;
    clearTimeout(timer);
    if (splash) splash.dismiss(window);
    else window.show().catch((error: unknown) => console.warn('[main] 显示窗口失败:', error));
  };
  const timer = setTimeout(show, SHOW_ANYWAY_MS);
  window.on('ready-to-show', show);
  window.on('load-finished', () => setTimeout(show, AFTER_LOAD_MS));
  window.on('closed', () => clearTimeout(timer));
}

const DETACHED_FRAME_PREFIX = 'hv-detached:';
const DEFAULT_WIDTH = 420;
const DEFAULT_HEIGHT = 760;

type PopOutPlace = Pick<Rectangle, 'width' | 'height'> & Partial<Rectangle>;

/** Parses the features of `window.open`: "width=420,height=760,left=-1200,top=40". */
export function parseFeatures(features: string): PopOutPlace {
  const numbers = new Map<string, number>();
  for (const piece of features.split(',')) {
    const [key = '', value] = piece.split('=').map((part) => part.trim());
    if (key && value !== undefined && Number.isFinite(Number(value))) numbers.set(key, Math.round(Number(value)));
  }
  const positive = (key: string, otherwise: number) => {
    const number = numbers.get(key) ?? 0;
    return number > 0 ? number : otherwise;
  };
  const x = numbers.get('left');
  const y = numbers.get('top');
  return {
    width: positive('width', DEFAULT_WIDTH),
    height: positive('height', DEFAULT_HEIGHT),
    ...(x !== undefined && { x }),
    ...(y !== undefined && { y }),
  };
}

export function buildDetachedWindowOptions(features: string, frameName: string, icon?: string): WindowOptions {
  const isSettings = frameName === `${DETACHED_FRAME_PREFIX}settings`;
  return {
    ...parseFeatures(features),
    minWidth: isSettings ? 640 : 320,
    minHeight: isSettings ? 420 : 360,
    background: BACKGROUND,
    title: TITLE,
    icon,
    frame: 'overlay',
  };
}

/** Closes a pop-out together with its owner, whose panel it shows. */
function trackDetachedChild(owner: DesktopWindow, child: DesktopWindow): void {
  const forget = owner.on('closed', () => void child.destroy());
  child.on('closed', forget);
}
