import { existsSync } from 'node:fs';
import { relative, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AsyncSubscription, BackendType, SubscribeCallback } from '@parcel/watcher';
import { nameKey } from '#schema/ploq/storyPaths.ts';
import { createQueue, type Queue } from '../bridge/queue.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import { messageOf } from '../unknownValues.ts';
import { folderExists, realFolder } from './folderAnswers.ts';
import { realPath } from './projectFs.ts';

/** Files whose changes cause no `project:dir-changed`: the studio writes them, or they mean nothing to an author. */
const IGNORED_WATCH_PATTERNS = [
  /^\.HV(\/|$)/i,
  /^chapters(\/|$)/i,
  /^(main|variables|markdown|resources)\.json/i,
  /^\.(halvenor|vtai)/i,
  /\.tmp/i,
  /\.bak/i,
  /\.git(\/|$)/i,
  /\.DS_Store$/i,
  /Thumbs\.db$/i,
  /desktop\.ini$/i,
];
const EXTENSIONS_DEV_PREFIX = 'extensions-dev/';
const DELAYS_MS = { 'project:dir-changed': 400, 'extensions:dev-dir-changed': 300 };
const RENEWAL_DELAY_MS = 150;
const PRESENCE_CHECK_MS = 3000;
/** A page doesn't report that an opening has failed, so after this time other windows may open the project. */
const LONGEST_OPENING_MS = 60_000;
/**
 * Names the system's watchers: if the library chooses, each subscription leaves a dead shell process with an open pipe.
 */
const SYSTEM_WATCHERS: Partial<Record<NodeJS.Platform, BackendType>> = { linux: 'inotify', win32: 'windows' };

type ChangeEvent = keyof typeof DELAYS_MS;
const CHANGE_EVENTS = Object.keys(DELAYS_MS) as ChangeEvent[];

interface Watcher {
  root: string;
  /** The events that are about to be sent to the page. */
  timers: Map<ChangeEvent, NodeJS.Timeout>;
  /** Folders made since the subscription began, as paths in the project. */
  newFolders: Set<string>;
  renewal?: NodeJS.Timeout;
  subscription?: AsyncSubscription;
  isStopped: boolean;
  inTurn: Queue;
}

/** Subscriptions begin and end one at a time: one that begins while another ends often gets no events. */
const inWatcherOrder = createQueue();

const endSubscription = ({ subscription }: Watcher): Promise<void> =>
  subscription ? inWatcherOrder(() => subscription.unsubscribe()) : Promise.resolve();

/** Knows which project each window has open, and tells its page once of each burst of changes in the folder. */
export class OpenProjects {
  readonly #watchers = new Map<DesktopWindow, Watcher>();
  /** Roots of works opened from a template, by window id, until the window watches a folder. */
  readonly #registered = new Map<number, string>();
  /** The projects that windows have begun to open. */
  readonly #openings = new Map<DesktopWindow, { root: string; begunAt: number }>();
  readonly #inClaimOrder = createQueue();
  readonly #known = new WeakSet<DesktopWindow>();

  constructor(
    private readonly isImporting: (window: DesktopWindow) => boolean,
    private readonly presenceCheckMs = PRESENCE_CHECK_MS,
  ) {}

  get watchedRoots(): string[] {
    return [...this.#watchers.values()].map(({ root }) => root);
  }

  /** The window in which the project is open or opening. Two windows on one work would overwrite each other's edits. */
  async findWindow(projectRoot: string, except?: DesktopWindow): Promise<DesktopWindow | undefined> {
    return (await this.#findOpen(projectRoot, except))?.window;
  }

  /** The one path to use for a work's folder: as its open window knows it, else as the disk spells it. */
  async pathOf(projectRoot: string): Promise<string> {
    const open = await this.#findOpen(projectRoot);
    if (open) return open.root;
    const folder = resolve(projectRoot);
    const real = await realFolder(folder);
    // If the real path is another one, as behind a link or on a network drive, the author's path stays.
    return nameKey(real) === nameKey(folder) ? real : folder;
  }

  async #findOpen(projectRoot: string, except?: DesktopWindow) {
    const folder = await realFolder(projectRoot);
    const earliest = performance.now() - LONGEST_OPENING_MS;
    const openings = [...this.#openings].filter(([, { begunAt }]) => begunAt > earliest);
    for (const [window, { root }] of [...this.#watchers, ...openings]) {
      if (window !== except && (await realFolder(root)) === folder) return { window, root };
    }
    return undefined;
  }

  /** Notes that the window is opening the project. If another window has it already, returns that one instead. */
  claim(from: DesktopWindow, projectRoot: string): Promise<DesktopWindow | undefined> {
    this.#forgetWhenClosed(from);
    return this.#inClaimOrder(async () => {
      const other = await this.findWindow(projectRoot, from);
      if (!other) this.#openings.set(from, { root: projectRoot, begunAt: performance.now() });
      return other;
    });
  }

  registerOpenedProjectRoot(from: DesktopWindow, projectRoot: string): void {
    this.#forgetWhenClosed(from);
    this.#registered.set(from.id, projectRoot);
  }

  getOpenedProjectRoot(windowId: number): string | null {
    const registered = this.#registered.get(windowId);
    if (registered !== undefined) return registered;
    const watching = [...this.#watchers].find(([window]) => window.id === windowId && !window.isDestroyed);
    return watching?.[1].root ?? null;
  }

  /** The projects whose files a window may show: the one that it has open, and the one that it is opening. */
  shownRoots(windowId: number): string[] {
    const opening = [...this.#openings].find(([window]) => window.id === windowId);
    return [this.getOpenedProjectRoot(windowId), opening?.[1].root].filter((root) => typeof root === 'string');
  }

  /** Marks the project as open and watches its folder. If watching fails, the page only misses changes. */
  async watchProjectDir(from: DesktopWindow, projectRoot: string): Promise<void> {
    this.unwatchProjectDir(from);
    this.#openings.delete(from);
    this.#forgetWhenClosed(from);
    const watcher: Watcher = {
      root: projectRoot,
      timers: new Map(),
      newFolders: new Set(),
      isStopped: false,
      inTurn: createQueue(),
    };
    this.#watchers.set(from, watcher);
    await this.#subscribe(from, watcher);
    void this.#returnWithFolder(from, watcher);
  }

  /** Subscribes again when an unplugged drive is back: its subscription has ended, and no event reports the return. */
  async #returnWithFolder(from: DesktopWindow, watcher: Watcher): Promise<void> {
    for (let wasThere = true; ;) {
      await sleep(this.presenceCheckMs, undefined, { ref: false });
      if (watcher.isStopped) return;
      const isThere = (await folderExists(watcher.root)) ?? false;
      if (wasThere && !isThere) console.warn('[projectFs] 作品文件夹无法访问:', watcher.root);
      if (!wasThere && isThere) {
        await watcher.inTurn(() => this.#subscribe(from, watcher));
        for (const event of CHANGE_EVENTS) tellLater(from, watcher, event);
      }
      wasThere = isThere;
    }
  }

  async #subscribe(from: DesktopWindow, watcher: Watcher): Promise<void> {
    try {
      // The subscription of an unplugged drive can't be ended, but is over anyway.
      await endSubscription(watcher).catch(() => {});
      watcher.subscription = undefined;
      const { subscribe } = await import('@parcel/watcher');
      const root = await realPath(watcher.root);
      const takeEvents: SubscribeCallback = (error, events) => {
        if (error) console.warn('[projectFs] 目录监听中断:', error);
        for (const { type, path } of events ?? []) {
          const inProject = relative(root, path).replaceAll('\\', '/');
          this.#noteChange(from, watcher, inProject);
          if (process.platform === 'linux' && type === 'create' && !isInternalChange(inProject) && isFolder(path)) {
            this.#subscribeAnew(from, watcher, inProject);
          }
        }
      };
      const options = { ignore: ['.HV', '.git'], backend: SYSTEM_WATCHERS[process.platform] };
      watcher.subscription = await inWatcherOrder(() => subscribe(root, takeEvents, options));
      if (watcher.isStopped) await endSubscription(watcher);
    } catch (error) {
      console.warn('[projectFs] 目录监听启动失败:', error);
      const report = `系统无法监听作品文件夹，在别处新增的文件和改动的扩展代码要到重新打开作品时才会显示：${messageOf(error)}`;
      if (!watcher.isStopped) from.send('app:failure', report);
    }
  }

  /** Subscribes again for new folders, since on Linux the watcher misses subfolders that came with them. */
  #subscribeAnew(from: DesktopWindow, watcher: Watcher, newFolder: string): void {
    const { timers, newFolders } = watcher;
    const renew = async () => {
      if (watcher.isStopped) return;
      // Changes are reported once, after the new subscription. That also covers files that came into the new folders
      // unseen.
      const [due, folders] = [[...timers.keys()], [...newFolders]];
      timers.forEach(clearTimeout);
      timers.clear();
      newFolders.clear();
      await this.#subscribe(from, watcher);
      for (const event of due) tellLater(from, watcher, event);
      for (const folder of folders) this.#noteChange(from, watcher, folder);
    };
    newFolders.add(newFolder);
    clearTimeout(watcher.renewal);
    watcher.renewal = setTimeout(() => void watcher.inTurn(renew), RENEWAL_DELAY_MS);
  }

  unwatchProjectDir(from: DesktopWindow): void {
    this.#registered.delete(from.id);
    const watcher = this.#watchers.get(from);
    if (!watcher) return;
    this.#watchers.delete(from);
    watcher.isStopped = true;
    watcher.timers.forEach(clearTimeout);
    clearTimeout(watcher.renewal);
    endSubscription(watcher).catch((error: unknown) => console.warn('[projectFs] 目录监听停止失败:', error));
  }

  #forgetWhenClosed(from: DesktopWindow): void {
    if (this.#known.has(from)) return;
    this.#known.add(from);
    from.on('closed', () => {
      this.#openings.delete(from);
      this.unwatchProjectDir(from);
    });
  }

  #noteChange(from: DesktopWindow, watcher: Watcher, path: string): void {
    if (!isInternalChange(path)) {
      // An import tells its page itself, once it is done.
      if (this.isImporting(from)) return;
      tellLater(from, watcher, 'project:dir-changed');
    }
    // A new `extensions-dev` itself counts too, since files that come into it at once may go unreported.
    if (`${path}/`.startsWith(EXTENSIONS_DEV_PREFIX)) {
      tellLater(from, watcher, 'extensions:dev-dir-changed');
    }
  }
}

const isFolder = (path: string): boolean => existsSync(`${path}/`);

export const isInternalChange = (path: string): boolean =>
  path === '' || IGNORED_WATCH_PATTERNS.some((pattern) => pattern.test(path));

function tellLater(from: DesktopWindow, { timers, isStopped }: Watcher, event: ChangeEvent): void {
  if (isStopped) return;
  clearTimeout(timers.get(event));
  const tell = () => {
    timers.delete(event);
    if (!from.isDestroyed) from.send(event);
  };
  timers.set(event, setTimeout(tell, DELAYS_MS[event]));
}
