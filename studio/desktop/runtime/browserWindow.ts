import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { handOnDrop } from './filePaths.ts';
import type { DesktopWindow, Preventable, Rectangle, WindowOptions } from './index.ts';
import { BrowserGoneError, type Session } from './pipeClient.ts';
import { pageMemory } from './pageMemory.ts';
import { type PageMessage, readMessages } from './pageMessages.ts';

/** The browser's page behind a window. After a crash of the browser, the window gets a new page. */
export interface Page {
  targetId: string;
  session: Session;
  browser: Session;
}

export interface Reply {
  message(...parts: unknown[]): void;
  /** Answers a call with a text, given as its UTF-8 bytes. */
  text(id: number, bytes: Uint8Array): void;
}

const PING_TIMEOUT_MS = 5000;
/** A page counts as hung after this many unanswered pings. After fewer, it may just be busy. */
const HUNG_PINGS = 4;
const LEAVE_TIMEOUT_MS = 500;
/** A busy machine takes seconds for one screenshot. */
const LAST_CAPTURE_MS = 10_000;
const CLOSE_AGAIN_MS = 300;

export class BrowserWindow implements DesktopWindow {
  private static lastId = 0;
  readonly id = ++BrowserWindow.lastId;
  isDestroyed = false;
  hasPage = true;
  address: string;
  /** The address that the main process has sent the page to, until the page shows it. */
  destination: string | undefined;
  /** Settles when the window that this one opens exists. If this one closed before, the new window would be lost. */
  opening: Promise<unknown> | undefined;
  /** The page shows an alert or another dialog. Until that is answered the page is silent, but doesn't hang. */
  isAsking = false;
  /** The main process has agreed to a close, so a question that opens now comes from the page itself. */
  isLeaving = false;
  /** Name and features of the last window that the page wanted to open. */
  lastPopOut = { name: '', features: '' };
  private readonly events = new EventEmitter().setMaxListeners(0);
  private socket: WebSocket | undefined;
  private early: string[] = [];
  private silentPings = 0;
  private isFocused = false;

  readonly on = ((event: string, listener: () => void) => {
    this.events.on(event, listener);
    return () => void this.events.off(event, listener);
  }) as DesktopWindow['on'];

  constructor(
    readonly options: WindowOptions,
    public page: Page,
    /** Of a pop-out: the window whose page has opened it. */
    readonly owner?: BrowserWindow,
  ) {
    this.address = options.address ?? '';
    this.destination = options.address;
  }

  emit(event: string, detail?: unknown): void {
    this.events.emit(event, detail);
  }

  /**
   * Whether the page may go to an address. A studio page holds unsaved edits, and shows other people's texts and, in
   * frames, their code. So it goes only where the main process sends it.
   */
  mayGoTo(address: string): boolean {
    const { kind = 'studio' } = this.options;
    return kind === 'studio' ? address === this.destination : /^https?:/i.test(address);
  }

  arriveAt(address: string): void {
    this.address = address;
    this.destination = undefined;
  }

  async load(address: string): Promise<void> {
    this.address = address;
    this.destination = address;
    try {
      const { errorText } = await this.page.session.send('Page.navigate', { url: address });
      // A navigation that another one overtakes has not failed.
      if (errorText && errorText !== 'net::ERR_ABORTED') this.emit('load-failed', errorText);
    } catch (error) {
      // After a crash the window comes back on this address.
      if (!(error instanceof BrowserGoneError)) throw error;
    }
  }

  async show(): Promise<void> {
    // Only a minimised window is restored: a maximised one stays as large as it is.
    if ((await this.state()).minimised) await this.setWindowState('normal');
    await this.page.session.send('Page.bringToFront');
  }

  minimise(): Promise<void> {
    return this.setWindowState('minimized');
  }

  async setBounds({ x, y, width, height }: Partial<Rectangle>): Promise<void> {
    const { windowId } = await this.frame();
    await this.page.browser.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } });
  }

  async state(): Promise<Rectangle & { minimised: boolean; fullScreen: boolean }> {
    const { bounds } = await this.frame();
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState } = bounds;
    return { x, y, width, height, minimised: windowState === 'minimized', fullScreen: windowState === 'fullscreen' };
  }

  close(): void {
    if (this.isDestroyed) return;
    let isAllowed = true;
    const request: Preventable = {
      prevent() {
        isAllowed = false;
      },
    };
    this.emit('close-request', request);
    if (isAllowed) void this.leave();
  }

  async destroy(): Promise<void> {
    if (this.opening) await this.opening;
    if (this.isDestroyed) return;
    const closed = new Promise<void>((resolve) => this.on('closed', resolve));
    const close = () => this.page.browser.tell('Target.closeTarget', { targetId: this.page.targetId });
    close();
    // The browser may ignore the command for a page that has only just opened, so it is repeated.
    const again = setInterval(close, CLOSE_AGAIN_MS);
    await closed;
    clearInterval(again);
  }

  send(channel: string, ...payload: unknown[]): void {
    if (this.isDestroyed) throw new Error(`'${channel}': the window is closed`);
    this.post('event', channel, ...payload);
  }

  run<T>(script: string): Promise<T> {
    return this.page.session.run<T>(script);
  }

  async whilePainting<T>(work: () => Promise<T>): Promise<T> {
    await this.page.session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    try {
      return await work();
    } finally {
      this.page.session.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
    }
  }

  async capture(part?: Rectangle): Promise<Uint8Array> {
    const asked: Promise<{ data: string } | void>[] = [];
    while (asked.length < 8) {
      // In a minimised window the first request often gets no frame; the next one wakes the page. Each request is for
      // the whole page, since the browser resizes the page to capture a part.
      asked.push(this.page.session.send('Page.captureScreenshot', { format: 'png' }));
      const answer = await Promise.race([
        ...asked,
        sleep(asked.length < 8 ? 200 : LAST_CAPTURE_MS, undefined, { ref: false }),
      ]);
      if (answer) return this.cut(Buffer.from(answer.data, 'base64'), part);
    }
    throw new Error('The window paints no frame');
  }

  memory(): ReturnType<DesktopWindow['memory']> {
    return pageMemory(this.page);
  }

  openDeveloperTools(): void {
    const { browser, targetId } = this.page;
    browser.tell('Target.openDevTools', { targetId });
  }

  /** Takes the socket of a new page. The old page's socket closes with that page. */
  connect(socket: WebSocket, take: (message: PageMessage, reply: Reply) => void): void {
    this.socket = socket;
    this.hasPage = true;
    for (const text of this.early.splice(0)) socket.send(text);
    // Answers go to the page that asked: after a reload, the new page doesn't know the old one's calls.
    const reply: Reply = {
      message: (...parts) => socket.send(JSON.stringify(parts)),
      text(id, bytes) {
        socket.send(JSON.stringify(['text', id]));
        socket.send(bytes);
      },
    };
    readMessages(socket, (message) => take(message, reply));
    socket.on('close', () => {
      if (this.socket === socket) this.socket = undefined;
      this.emit('page-left');
    });
  }

  /** Sends a message to the page. Until a studio page has connected, its messages wait. */
  post(...message: unknown[]): void {
    const text = JSON.stringify(message);
    if (this.socket) this.socket.send(text);
    else if (this.options.kind === 'studio') this.early.push(text);
  }

  /** Takes a report of the page script about its window. */
  take(event: string, detail: unknown): void {
    // A page's last reports may arrive after its window is gone.
    if (this.isDestroyed) return;
    if (event === 'close') this.close();
    else if (event === 'drop')
      handOnDrop(this).catch((error: unknown) => console.warn('[runtime] a drop was lost:', error));
    else if (event === 'leaving') this.emit('leaving');
    else if (event === 'open') this.emit('open-refused', detail);
    else if (event === 'full-screen') this.emit('full-screen', detail);
    else if (event === 'too-small' && detail) void this.growToMinimum();
    else if (event === 'focus' && (detail || this.isFocused)) {
      this.isFocused = Boolean(detail);
      this.emit(detail ? 'focus' : 'blur');
    }
  }

  /** Checks that the page answers, and reports its first silence. True when the page begins to count as hung. */
  async ping(): Promise<boolean> {
    if (this.isAsking || !this.hasPage) return false;
    const answer = this.page.session.run('0').then(
      () => true,
      () => true,
    );
    const isAlive = await Promise.race([answer, sleep(PING_TIMEOUT_MS, false, { ref: false })]);
    if (isAlive || this.isDestroyed || this.isAsking || !this.hasPage) this.silentPings = 0;
    else if (++this.silentPings === 1) this.emit('unresponsive');
    return this.silentPings === HUNG_PINGS;
  }

  /** Closes as the page itself would: its own "beforeunload" listeners may still ask the user and keep the window. */
  private async leave(): Promise<void> {
    if (!this.socket || !this.hasPage) return this.destroy();
    const agreed = new Promise<boolean>((resolve) => this.events.once('leaving', () => resolve(true)));
    this.post('leave');
    if (!(await Promise.race([agreed, sleep(LEAVE_TIMEOUT_MS, false)]))) return this.destroy();
    this.isLeaving = true;
    this.page.session.tell('Page.close');
  }

  /** Cuts a part out of a screenshot. The part is in CSS pixels, which may be several pixels of the picture. */
  private async cut(png: Uint8Array, part?: Rectangle): Promise<Uint8Array> {
    if (!part) return png;
    const ratio = await this.page.session.run<number>('devicePixelRatio');
    const { default: sharp } = await import('sharp');
    const [left, top] = [Math.round(part.x * ratio), Math.round(part.y * ratio)];
    const picture = sharp(png);
    const whole = await picture.metadata();
    const width = Math.min(Math.round(part.width * ratio), whole.width - left);
    const height = Math.min(Math.round(part.height * ratio), whole.height - top);
    return picture.extract({ left, top, width, height }).png({ adaptiveFiltering: true }).toBuffer();
  }

  private async growToMinimum(): Promise<void> {
    const { minWidth = 0, minHeight = 0 } = this.options;
    try {
      const { width, height, minimised, fullScreen } = await this.state();
      if (minimised || fullScreen) return;
      await this.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    } catch {
      // The window is closing.
    }
  }

  private async setWindowState(windowState: 'normal' | 'minimized'): Promise<void> {
    const { windowId } = await this.frame();
    await this.page.browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }

  /** The browser's window around the page. Looked up only when needed: a window that has just opened answers slowly. */
  private frame() {
    const { browser, targetId } = this.page;
    return browser.send('Browser.getWindowForTarget', { targetId });
  }
}
