// The set of windows, and the browser that shows them. The browser runs while there is a window.
import { EventEmitter } from 'node:events';
import { type BrowserProcess, type BrowserSettings, EMPTY_PAGE, type Exit, startBrowser } from './browserProcess.ts';
import { BrowserWindow, type Page } from './browserWindow.ts';
import { mayCloseHungPage } from './hungPage.ts';
import type { GoneChild, Rectangle, WindowOptions, Windows } from './index.ts';
import { openFrom } from './openFrom.ts';
import { type Attached, guardOutsidePage, openOutsidePage, openOutsideStore } from './outsidePage.ts';
import type { PageChannels } from './pageChannels.ts';
import { dressPopOut, HTML_ADDRESS, type PageSettings, prepareWindow, writeIntoEmptyPage } from './pageSetup.ts';
import { BrowserGoneError, type Session } from './pipeClient.ts';
import { Screen } from './screen.ts';
import { StartError } from './startError.ts';

interface TargetInfo {
  targetId: string;
  url: string;
  openerId?: string;
  openerFrameId?: string;
  canAccessOpener: boolean;
  browserContextId?: string;
}
type Receiver = (page: Attached) => void;

const HEALTH_CHECK_MS = 5000;
/** A browser or page that crashes again this soon isn't started again. */
const RESTART_PAUSE_MS = 20_000;
/** After so many GPU crashes, a browser that crashes is restarted without the GPU. */
const GPU_CRASHES = 3;

/** Events: "started" (the browser's session), "child-gone" (GoneChild), "gpu-changed", "all-closed". */
export class BrowserWindows extends EventEmitter implements Windows {
  private running: BrowserProcess | undefined;
  private readonly open = new Map<string, BrowserWindow>();
  private readonly screen: Screen;
  private queue: Promise<unknown> = Promise.resolve();
  private pendingWindows = 0;
  /** The last window has closed, which is reported once no other window is opening. */
  private wasEmptied = false;
  /** Settles when the latest browser has ended and its windows are closed or queued for a restart. */
  private browserEnd: Promise<void> | undefined;
  private awaited: Receiver | undefined;
  private readonly outside = new Map<string, Receiver>();
  private readonly lastCrashes = new WeakMap<BrowserWindow, number>();
  private gpuCrashes = 0;
  private lastRestart = 0;
  private isStopping = false;

  constructor(
    private readonly browserSettings: BrowserSettings,
    private readonly pageSettings: Omit<PageSettings, 'client'>,
    private readonly channels: PageChannels,
  ) {
    super();
    this.screen = new Screen(browserSettings.profileFolder);
  }

  get all(): BrowserWindow[] {
    return [...this.open.values()];
  }

  get browser(): Session | undefined {
    return this.running?.client.browser;
  }

  /** Opens a window. One at a time, so that each new page can be matched with its window. */
  create(options: WindowOptions): Promise<BrowserWindow> {
    const open = () => (options.kind === 'outside' ? this.openOutside(options) : this.openWindow(options));
    const openAfterRestart = async (error: unknown) => {
      if (!(error instanceof BrowserGoneError)) throw error;
      await this.browserEnd;
      if (this.isStopping) throw error;
      return this.inTurn(open);
    };
    return this.whileOpening(this.inTurn(open).catch(openAfterRestart));
  }

  async stop(): Promise<void> {
    this.isStopping = true;
    await this.running?.stop();
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.queue.then(work);
    this.queue = turn.catch(() => {});
    return turn;
  }

  /** Delays the event "all-closed" while a window is opening. */
  private async whileOpening<T>(opening: Promise<T>): Promise<T> {
    this.pendingWindows++;
    try {
      return await opening;
    } finally {
      this.pendingWindows--;
      this.reportAllClosed();
    }
  }

  private async openWindow(options: WindowOptions): Promise<BrowserWindow> {
    const place = this.screen.place(options);
    const page = await this.openPage(options, place);
    const window = new BrowserWindow(options, page);
    const isFirst = this.open.size === 0;
    try {
      await this.fill(window);
    } catch (error) {
      // The caller gets no window, so a restart of the browser must not bring this one back.
      this.open.delete(page.targetId);
      page.browser.tell('Target.closeTarget', { targetId: page.targetId });
      throw error;
    }
    if (!isFirst) return window;
    this.learnScreen(window).catch((error: unknown) => {
      // The end of the browser is handled elsewhere.
      if (!(error instanceof BrowserGoneError)) console.warn('[runtime] no screen size:', error);
    });
    // The first window of a browser starts on an empty page, so the window's own page is loaded now.
    if (options.address?.startsWith(HTML_ADDRESS)) writeIntoEmptyPage(page, options.address);
    else if (options.address) await window.load(options.address);
    return window;
  }

  private async learnScreen(window: BrowserWindow): Promise<void> {
    const learn = () => this.screen.learn(window.page.session);
    // The window's first navigation may interrupt the script, so it runs again in the new page.
    const isOther = await learn().catch(learn);
    if (isOther) await window.setBounds(this.screen.place(window.options));
  }

  private async openOutside(options: WindowOptions): Promise<BrowserWindow> {
    if (!this.running) throw new Error('An outside page needs an open window');
    const { browser } = this.running.client;
    const store = await openOutsideStore(browser);
    const nextPage = () => new Promise<Attached>((resolve) => this.outside.set(store, resolve));
    const attached = await openOutsidePage(browser, store, nextPage, this.screen.place(options));
    this.outside.delete(store);
    const window = new BrowserWindow(options, this.pageOf(attached));
    this.open.set(attached.targetId, window);
    window.on('closed', () => browser.tell('Target.disposeBrowserContext', { browserContextId: store }));
    await guardOutsidePage(window, this.running.client, this.pageSettings.loopback);
    await prepareWindow(window, { ...this.pageSettings, client: this.running.client }, null);
    return window;
  }

  private async openPage(options: WindowOptions, place: Rectangle): Promise<Page> {
    const opener = this.all.findLast((window) => window.hasPage && window.options.kind !== 'outside');
    if (opener) {
      const opened = openFrom(opener, place, options, this.nextPage());
      opener.opening = Promise.allSettled([opened]);
      const attached = await opened;
      return attached ? this.pageOf(attached) : this.openPage(options, place);
    }
    if (this.isStopping) throw new BrowserGoneError('A new window');
    // No window is left to open from, so a new browser starts. The old one may still be running.
    await this.running?.stop();
    return this.startWithPage(options, place);
  }

  private nextPage(): Promise<Attached> {
    return new Promise((resolve) => (this.awaited = resolve));
  }

  private async startWithPage(options: WindowOptions, place: Rectangle, isRetry = false): Promise<Page> {
    const attached = this.nextPage();
    const running = this.start(place, options);
    const opened = this.observe(running.client.browser).then(() => attached);
    const first = await Promise.race([opened.catch(() => running.exited), running.exited]);
    if ('session' in first) return this.pageOf(first);
    const { code, signal, error } = first;
    // A busy machine can make a browser crash while it starts, so it gets a second try.
    if (signal && !isRetry) return this.startWithPage(options, place, true);
    const reason = error?.message ?? `it ended at once (${signal ?? code}); can it reach the screen?`;
    throw new StartError(`The browser that shows the studio did not start: ${reason}`);
  }

  private pageOf({ session, targetId }: Attached): Page {
    if (!this.running) throw new BrowserGoneError('A new window');
    return { targetId, session, browser: this.running.client.browser };
  }

  /** Lets the window's page begin. A studio page gets its bridge before. */
  private async fill(window: BrowserWindow): Promise<void> {
    const { loopback } = this.pageSettings;
    const take = this.channels.take.bind(this.channels, window);
    const isStudio = (window.options.kind ?? 'studio') === 'studio';
    const socket = isStudio ? loopback.ticket((connection) => window.connect(connection, take)) : null;
    if (socket) window.on('closed', () => loopback.revoke(socket));
    this.open.set(window.page.targetId, window);
    await prepareWindow(window, { ...this.pageSettings, client: this.running!.client }, socket);
  }

  private async checkPage(window: BrowserWindow): Promise<void> {
    const isHung = await window.ping();
    if (isHung && this.browserSettings.hasScreen && (await mayCloseHungPage())) await window.destroy();
  }

  private start(place: Rectangle, { background = '#121214' }: WindowOptions): BrowserProcess {
    const empty = `${EMPTY_PAGE}<html style=background:${background.replace('#', '%23')}>`;
    const running = startBrowser(this.browserSettings, { ...place, address: empty });
    this.running = running;
    const { client } = running;
    const { browser } = client;
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      this.attached(client.session(sessionId), targetInfo).catch((error: unknown) => {
        console.warn('[runtime] setting up a page failed:', error);
      });
    });
    browser.on('Target.targetDestroyed', ({ targetId }) => this.closed(targetId));
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const window = this.open.get(targetId);
      if (!window) return;
      window.hasPage = false;
      window.emit('page-gone', { reason: status, exitCode: errorCode });
      this.bringBack(window).catch((error: unknown) => console.warn('[runtime] a page did not come back:', error));
    });
    const watch = this.watchHealth(browser);
    this.browserEnd = running.exited.then((how) => {
      clearInterval(watch);
      this.ended(running, how);
    });
    return running;
  }

  private async observe(browser: Session): Promise<void> {
    await this.pageSettings.loopback.guardWeb(browser);
    await browser.send('Target.setDiscoverTargets', { discover: true });
    await browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { exclude: true }],
    });
    this.emit('started', browser);
  }

  private async attached(session: Session, target: TargetInfo): Promise<void> {
    const { targetId, url, openerId, openerFrameId, canAccessOpener, browserContextId = '' } = target;
    const outside = this.outside.get(browserContextId);
    // A window that a frame opens gets no owner, and is closed below.
    const isOfFrame = openerId !== undefined && openerFrameId !== openerId;
    const owner = canAccessOpener && openerId && !isOfFrame ? this.open.get(openerId) : undefined;
    if (outside) outside({ session, targetId });
    else if (url.startsWith('devtools://')) await session.send('Runtime.runIfWaitingForDebugger');
    else if (owner) await this.openPopOut(owner, { session, targetId });
    else if (this.awaited && !canAccessOpener && !isOfFrame) {
      this.awaited({ session, targetId });
      this.awaited = undefined;
    } else {
      // A paused page can't close, and keeps its opener waiting, so it has to run first.
      session.tell('Runtime.runIfWaitingForDebugger');
      this.browser?.tell('Target.closeTarget', { targetId });
    }
  }

  private async openPopOut(owner: BrowserWindow, attached: Attached): Promise<void> {
    const page = this.pageOf(attached);
    const { name, features } = owner.lastPopOut;
    const options = owner.options.popOuts?.options(name, features) ?? { width: 0, height: 0 };
    const window = new BrowserWindow({ ...options, kind: 'studio' }, page, owner);
    this.open.set(page.targetId, window);
    await prepareWindow(window, { ...this.pageSettings, client: this.running!.client }, null);
    // The browser moves a window that opens left of or above the main screen, so the place is set again.
    await window.setBounds(options);
    await dressPopOut(page, options);
    owner.emit('pop-out', window);
  }

  private closed(targetId: string): void {
    const window = this.open.get(targetId);
    if (!window) return;
    this.open.delete(targetId);
    window.isDestroyed = true;
    window.emit('closed');
    this.wasEmptied = this.open.size === 0;
    this.reportAllClosed();
  }

  private reportAllClosed(): void {
    if (!this.wasEmptied || this.pendingWindows > 0) return;
    this.wasEmptied = false;
    if (this.open.size === 0 && !this.isStopping) this.emit('all-closed');
  }

  private ended(running: BrowserProcess, { code, signal, error }: Exit): void {
    if (this.running === running) this.running = undefined;
    if (this.open.size === 0) return;
    const isExpected = this.isStopping || (code === 0 && !error);
    if (isExpected || Date.now() - this.lastRestart < RESTART_PAUSE_MS) {
      for (const id of this.open.keys()) this.closed(id);
      return;
    }
    this.lastRestart = Date.now();
    const reason = signal ?? 'crashed';
    this.emit('child-gone', { type: 'Browser', name: '', reason, exitCode: code ?? undefined } satisfies GoneChild);
    this.inTurn(() => this.reopen(reason)).catch((failure: unknown) => {
      console.error('[runtime] the browser could not be started again:', failure);
      for (const id of this.open.keys()) this.closed(id);
    });
  }

  /**
   * Loads a page anew after its process has died, or closes it if it is a pop-out. An outside page, or one that soon
   * dies again, is left to the user.
   */
  private async bringBack(window: BrowserWindow): Promise<void> {
    if (window.owner) return window.destroy();
    const isSecond = Date.now() - (this.lastCrashes.get(window) ?? -Infinity) < RESTART_PAUSE_MS;
    this.lastCrashes.set(window, Date.now());
    if (!isSecond && window.options.kind !== 'outside') await window.load(window.address);
  }

  /** Starts the browser anew after a crash, with the same windows except pop-outs and outside pages. */
  private async reopen(reason: string): Promise<void> {
    if (this.gpuCrashes >= GPU_CRASHES) this.browserSettings.disableGpu = true;
    const isOwn = (window: BrowserWindow) => window.options.kind !== 'outside' && !window.owner;
    const kept = this.all.filter(isOwn);
    for (const [id, window] of this.open) if (!isOwn(window)) this.closed(id);
    this.open.clear();
    for (const window of kept) {
      window.hasPage = false;
      window.emit('page-gone', { reason });
      const { address } = window;
      window.page = await this.openPage(
        { ...window.options, address: undefined, show: true },
        this.screen.place(window.options),
      );
      // `openPage` needs this for opening the next window from this one.
      window.hasPage = true;
      await this.fill(window);
      await window.load(address);
    }
  }

  private watchHealth(browser: Session): NodeJS.Timeout {
    let gpuProcess: number | undefined;
    const check = async () => {
      for (const window of this.all) void this.checkPage(window);
      const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
      const id = processInfo.find(({ type }) => type === 'GPU')?.id;
      if (gpuProcess !== undefined && id !== gpuProcess) {
        this.gpuCrashes++;
        this.emit('child-gone', { type: 'GPU', name: '', reason: 'crashed' } satisfies GoneChild);
        this.emit('gpu-changed');
      }
      gpuProcess = id;
    };
    // The browser may end before it answers.
    return setInterval(() => void check().catch(() => {}), HEALTH_CHECK_MS);
  }
}
