// The desktop runtime as the rest of the main process knows it. Code that needs a window, a dialog or a folder of the
// application asks this interface; only this folder knows which page engine stands behind it.
import type { Calls, Events, PostChannel } from '../bridge/channels.ts';

export type Off = () => void;
/** An event whose listeners may refuse what was asked for. */
export interface Preventable {
  prevent(): void;
}
export interface QuitRequest extends Preventable {
  /** Asks for the same quit or restart again, after a listener has prevented it to do something first. */
  repeat(): void;
}
export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DesktopRuntime {
  app: Application;
  windows: Windows;
  channels: Channels;
  schemes: Schemes;
  system: SystemServices;
  secrets: Secrets;
}

export interface Application {
  readonly isPackaged: boolean;
  readonly version: string;
  /** Name and version of the page engine; "" before the first window. */
  readonly engineVersion: string;
  readonly resourcesFolder: string;
  readonly userDataFolder: string;
  /** The user's own folder of that name, wherever the system keeps it. */
  userFolder(name: 'desktop' | 'documents' | 'downloads'): Promise<string>;
  /** Call only while the main script loads. */
  configure(settings: { name: string; id: string; icon?: string; disableGpu?: boolean }): void;
  /** False: this launch's arguments have reached the instance that runs already, and this one should quit. */
  takeInstanceLock(): Promise<boolean>;
  ready(): Promise<void>;
  /** Quitting and relaunching first ask the "quit-request" listeners, in the order in which they were added. */
  quit(): void;
  relaunch(): void;
  setMenu(menu: MenuItem[] | null): void;
  /** States of the graphics features, such as "gpu_compositing": "enabled". */
  gpuFeatures(): Promise<Record<string, string>>;
  on(event: 'second-launch', listener: (launch: Launch) => void): Off;
  on(event: 'quit-request', listener: (request: QuitRequest) => void): Off;
  on(event: 'activate' | 'all-windows-closed' | 'gpu-changed', listener: () => void): Off;
  on(event: 'child-gone', listener: (child: GoneChild) => void): Off;
}
export interface Launch {
  argv: string[];
  workingFolder: string;
}
export interface GoneChild {
  type: string;
  name: string;
  reason: string;
  exitCode?: number;
}
export interface MenuItem {
  id?: string;
  label?: string;
  role?: string;
  type?: string;
  accelerator?: string;
  submenu?: MenuItem[];
  click?: () => void;
}

export interface WindowOptions extends Partial<Rectangle> {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  /** The first page. Given here, it shows sooner than by `load`. */
  address?: string;
  /** "#rrggbb", shown until the page paints. */
  background?: string;
  icon?: string;
  show?: boolean;
  /** The wanted frame. The installed browser ignores this and draws its own. */
  frame?: 'system' | 'overlay' | 'none';
  /** Only "studio" pages get the bridge and the custom addresses; "outside" pages have a storage of their own. */
  kind?: 'studio' | 'plain' | 'outside';
  popOuts?: { prefix: string; options(name: string, features: string): WindowOptions };
  /** Asked before every navigation and redirect of an outside page. Studio pages don't navigate by themselves. */
  mayNavigate?: (address: string) => boolean;
}
export interface Windows {
  create(options: WindowOptions): Promise<DesktopWindow>;
}

export interface DesktopWindow {
  readonly id: number;
  readonly isDestroyed: boolean;
  /** False while the process that drew the page is gone. */
  readonly hasPage: boolean;
  /** Address of the page that is shown or being loaded, or "". */
  readonly address: string;
  load(address: string): Promise<void>;
  show(): Promise<void>;
  minimise(): Promise<void>;
  state(): Promise<Rectangle & { minimised: boolean; fullScreen: boolean }>;
  /** Asks the "close-request" listeners first. */
  close(): void;
  destroy(): Promise<void>;
  send<Channel extends keyof Events>(channel: Channel, ...payload: EventArguments<Events[Channel]>): void;
  /** Runs a script in the page itself. */
  run<T>(script: string): Promise<T>;
  /** Keeps the page of a minimised window painting until `work` has ended; the window stays minimised. */
  whilePainting<T>(work: () => Promise<T>): Promise<T>;
  /** PNG of the page, or of a part of it. */
  capture(part?: Rectangle): Promise<Uint8Array>;
  memory(): Promise<{ pid: number; workingSetKb: number; peakWorkingSetKb: number } | null>;
  openDeveloperTools(): void;
  on(event: WindowMoment, listener: () => void): Off;
  on(event: 'close-request', listener: (request: Preventable) => void): Off;
  on(event: 'full-screen', listener: (on: boolean) => void): Off;
  /** An address given to `load` failed to load. The reason is the engine's name for the error. */
  on(event: 'load-failed', listener: (reason: string) => void): Off;
  on(event: 'page-gone', listener: (how: { reason: string; exitCode?: number }) => void): Off;
  /** A warning or an error in the page's console. */
  on(event: 'console', listener: (line: ConsoleLine) => void): Off;
  /** The page was refused a new window. A listener may open the address in the system's browser. */
  on(event: 'open-refused', listener: (asked: { address: string; name: string }) => void): Off;
  /** The page gets the paths of files that the user dropped or chose in it. */
  on(event: 'files-given', listener: (paths: string[]) => void): Off;
  on(event: 'pop-out', listener: (child: DesktopWindow) => void): Off;
}
/** "page-left": a reload has begun, or the page is gone; what was sent to it stays unanswered. */
export type WindowMoment =
  | 'ready-to-show'
  | 'load-finished'
  | 'page-left'
  | 'unresponsive'
  | 'closed'
  | 'focus'
  | 'blur';
export interface ConsoleLine {
  level: 'warn' | 'error';
  text: string;
  source: string;
  line: number;
}
export type EventArguments<Payload> = [Payload] extends [void] ? [] : [payload: Payload];

type Answer<T> = T | Promise<T>;
/** A text may be returned as its UTF-8 bytes, which is many times faster for large texts. */
type Given<T> = string extends T ? T | Uint8Array : T;
/** Declared as a method, so that a handler may narrow the argument types of the channel table. */
export type CallHandler<Channel extends keyof Calls> = {
  handler(from: DesktopWindow, ...args: Parameters<Calls[Channel]>): Answer<Given<Awaited<ReturnType<Calls[Channel]>>>>;
}['handler'];

/** Messages of pages. `from` is always the window whose own page, not a frame in it, has sent the message. */
export interface Channels {
  /** Request and reply. A channel has one handler; a second one throws. */
  handle<Channel extends keyof Calls>(channel: Channel, handler: CallHandler<Channel>): void;
  /** One-way; the payload is whatever the page sent. */
  listen(channel: PostChannel, listener: (from: DesktopWindow, payload: unknown) => void): Off;
}

export interface SchemeRequest {
  address: string;
  method: string;
  headers: Record<string, string | undefined>;
  /** The studio window whose page asks. For a pop-out this is the owner. */
  windowId: number;
  /** Whether the request comes from a frame in the page, and not from the page itself. */
  isFrame: boolean;
}
export interface SchemeAnswer {
  status: number;
  headers?: Record<string, string | number>;
  body?: NodeJS.ReadableStream | Uint8Array | string;
}
export type SchemeHandler = (request: SchemeRequest) => Answer<SchemeAnswer>;
export type WebGuard = (address: string, windowId: number) => Promise<boolean>;
export interface Schemes {
  /** Origin of the studio's own pages. The scheme "page" answers requests there. */
  readonly pageOrigin: string;
  handle(scheme: string, handler: SchemeHandler): void;
  /** Requests of studio pages for addresses with this prefix go to the target instead. The pages don't see that. */
  lead(prefix: string, target: string): void;
  /** Asks `mayLoad` before a studio page or a frame in it loads from the web. */
  guard(mayLoad: WebGuard): void;
}

export interface ChooserOptions {
  title?: string;
  defaultPath?: string;
  /** File name endings without the dot. */
  extensions?: string[];
  /** The chooser's name for files with these endings. */
  filterName?: string;
  multiple?: boolean;
  /** The window that asks. */
  owner?: DesktopWindow;
}
export interface SystemServices {
  openAddress(address: string): Promise<void>;
  openFile(path: string): Promise<void>;
  showInFileManager(path: string): Promise<void>;
  moveToTrash(path: string): Promise<void>;
  /** Null or an empty list: the user cancelled. */
  chooseFolder(options: ChooserOptions): Promise<string | null>;
  chooseFiles(options: ChooserOptions): Promise<string[]>;
  chooseSaveFile(options: ChooserOptions): Promise<string | null>;
  writeClipboard(text: string): Promise<void>;
}

/** Encryption by the system's key service. Where there is none, `isAvailable` is false and the methods throw. */
export interface Secrets {
  readonly isAvailable: boolean;
  encrypt(text: string): Uint8Array;
  decrypt(data: Uint8Array): string;
}
