import { EventEmitter } from 'node:events';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type {
  DesktopRuntime,
  Preventable,
  QuitRequest,
  Rectangle,
  SchemeHandler,
  WebGuard,
  WindowOptions,
} from './index.ts';

// oxlint-disable-next-line typescript/no-explicit-any -- listeners of every event and channel
type Listener = (...args: any[]) => unknown;

/** A window without a page. `sent` keeps what the main process told it; `emit` plays what a user or the page does. */
export class FakeWindow extends EventEmitter {
  private static lastId = 0;
  readonly id = ++FakeWindow.lastId;
  readonly sent: [channel: string, ...payload: unknown[]][] = [];
  readonly did: string[] = [];
  isDestroyed = false;
  hasPage = true;
  address: string;
  minimised = false;
  /** What run() returns. */
  answer: unknown;

  constructor(readonly options: WindowOptions = { width: 1440, height: 900 }) {
    super();
    this.address = options.address ?? '';
    this.setMaxListeners(0);
  }

  // The interface's on() returns a function that removes the listener.
  // oxlint-disable-next-line typescript/no-explicit-any -- EventEmitter's own type asks for itself
  override on(event: string, listener: Listener): any {
    super.on(event, listener);
    return () => void this.off(event, listener);
  }
  send(channel: string, ...payload: unknown[]): void {
    if (this.isDestroyed) throw new Error('The window is destroyed');
    this.sent.push([channel, ...payload]);
    this.emit('sent', channel, ...payload);
  }
  /** Like a click on the close button. */
  close(): void {
    this.did.push('close');
    if (!this.isDestroyed && isAllowed(this, 'close-request')) void this.destroy();
  }
  async destroy(): Promise<void> {
    if (this.isDestroyed) return;
    this.did.push('destroy');
    this.isDestroyed = true;
    this.emit('closed');
  }
  async load(address: string): Promise<void> {
    this.address = address;
  }
  async show(): Promise<void> {
    this.did.push('show');
  }
  async minimise(): Promise<void> {
    this.did.push('minimise');
  }
  async state(): Promise<Rectangle & { minimised: boolean; fullScreen: boolean }> {
    const { x = 0, y = 0, width, height } = this.options;
    return { x, y, width, height, minimised: this.minimised, fullScreen: false };
  }
  async run<T>(script: string): Promise<T> {
    this.did.push(`run ${script}`);
    return this.answer as T;
  }
  whilePainting<T>(work: () => Promise<T>): Promise<T> {
    return work();
  }
  async capture(): Promise<Uint8Array> {
    return new Uint8Array();
  }
  async memory(): Promise<{ pid: number; workingSetKb: number; peakWorkingSetKb: number }> {
    return { pid: 1, workingSetKb: 2048, peakWorkingSetKb: 4096 };
  }
  openDeveloperTools(): void {
    this.did.push('developer tools');
  }
}

export interface FakeRuntime extends DesktopRuntime {
  /** Plays an event of the application; returns whether a "quit-request" may go on. */
  emit(event: string, detail?: unknown): boolean;
  /** Calls a channel as the page of `from` does. */
  call(from: FakeWindow, channel: string, ...args: unknown[]): Promise<unknown>;
  post(from: FakeWindow, channel: string, payload: unknown): void;
  readonly channelNames: string[];
  readonly schemeHandlers: Map<string, SchemeHandler>;
  mayLoad: WebGuard;
  readonly opened: FakeWindow[];
  /** Answers of the next chooser dialogs, in order; null or none is "cancelled". */
  readonly choices: (string | string[] | null)[];
  /** What was asked of the system: "open-address https://…", "trash /a" … */
  readonly asked: string[];
  clipboard: string;
  hasQuit: boolean;
  startsAgain: boolean;
}

/** The runtime's interface without a browser: everything is kept in memory, nothing reaches the system. */
export function fakeRuntime(settings: Partial<DesktopRuntime['app']> & { hasSecrets?: boolean } = {}): FakeRuntime {
  const events = new EventEmitter();
  const handlers = new Map<string, Listener>();
  const posts = new EventEmitter();
  const folder = settings.userDataFolder ?? join(tmpdir(), 'fake-user-data');
  const asked: string[] = [];
  const choices: (string | string[] | null)[] = [];
  const choose = async () => choices.shift() ?? null;
  const ask = (what: string) => async (subject: string) => void asked.push(`${what} ${subject}`);

  const quit = (startsAgain = false) => {
    if (!isAllowed(events, 'quit-request', { repeat: () => quit(startsAgain) })) return;
    fake.hasQuit = true;
    fake.startsAgain = startsAgain;
  };
  const app = {
    isPackaged: false,
    version: '1.0.0',
    engineVersion: 'Fake/1',
    resourcesFolder: join(folder, 'resources'),
    userDataFolder: folder,
    userFolder: async (name: string) => join(folder, name),
    configure() {},
    takeInstanceLock: async () => true,
    ready: async () => {},
    quit: () => quit(),
    relaunch: () => quit(true),
    setMenu() {},
    gpuFeatures: async () => ({ gpu_compositing: 'enabled' }),
    on(event: string, listener: Listener) {
      events.on(event, listener);
      return () => void events.off(event, listener);
    },
    ...settings,
  };
  const fake: FakeRuntime = {
    app,
    windows: {
      async create(options) {
        const window = new FakeWindow(options);
        fake.opened.push(window);
        return window;
      },
    },
    channels: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`A handler for '${channel}' is already registered`);
        handlers.set(channel, handler);
      },
      listen(channel, listener) {
        posts.on(channel, listener);
        return () => void posts.off(channel, listener);
      },
    },
    schemes: {
      pageOrigin: 'http://studio.localhost',
      handle: (scheme, handler) => void fake.schemeHandlers.set(scheme, handler),
      lead: () => {},
      guard: (mayLoad) => void (fake.mayLoad = mayLoad),
    },
    system: {
      openAddress: ask('open-address'),
      openFile: ask('open-file'),
      showInFileManager: ask('show'),
      moveToTrash: ask('trash'),
      chooseFolder: async () => [await choose()].flat()[0] ?? null,
      chooseFiles: async () => [await choose()].flat().filter((path) => path !== null),
      chooseSaveFile: async () => [await choose()].flat()[0] ?? null,
      async writeClipboard(text) {
        fake.clipboard = text;
      },
    },
    secrets: {
      isAvailable: settings.hasSecrets ?? false,
      encrypt: (text) => Buffer.from(text).reverse(),
      decrypt: (data) => Buffer.from(data).reverse().toString(),
    },
    emit: (event, detail) => (event === 'quit-request' ? isAllowed(events, event) : (events.emit(event, detail), true)),
    async call(from, channel, ...args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return handler(from, ...args);
    },
    post: (from, channel, payload) => void posts.emit(channel, from, payload),
    get channelNames() {
      return [...handlers.keys()];
    },
    schemeHandlers: new Map(),
    mayLoad: async () => true,
    opened: [],
    choices,
    asked,
    clipboard: '',
    hasQuit: false,
    startsAgain: false,
  };
  return fake;
}

function isAllowed(source: EventEmitter, event: string, more?: Omit<QuitRequest, 'prevent'>): boolean {
  let allowed = true;
  const request: Preventable = {
    ...more,
    prevent() {
      allowed = false;
    },
  };
  source.emit(event, request);
  return allowed;
}
