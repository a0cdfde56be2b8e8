import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AnsweredAddresses } from './answeredAddresses.ts';
import { VTS_API_BASE } from './backend/reachability.ts';
import { CORVELLINA_OFFICIAL_URL } from './bridge/corvellina.ts';
import type { WorkHosts } from './bridge/records.ts';
import type { OpenProjects } from './project/openProjects.ts';
import { ownWorkIds } from './project/outsideChanges.ts';
import type { DesktopRuntime, DesktopWindow, Off } from './runtime/index.ts';
import { isTemplateAddress } from './templates/addresses.ts';
import { readSettings, writeSettings } from './userSettings.ts';
import type { StudioWindows } from './windows.ts';

/** The least time to collect hosts: a page asks for several pictures at once, and the author gets one question. */
const GATHER_MS = 150;

/** A question that isn't on show yet, so it still takes more hosts. */
interface Gathering {
  /** The wanted hosts, each with the address that was asked for first. */
  wanted: Map<string, string>;
  /** The hosts that the author has agreed to. */
  answer: Promise<readonly string[]>;
}

/** Stands for the start page, which has no folder. */
const NO_WORK = '';

/**
 * Lets the pages of a work load from unknown web hosts only if the author has agreed. Otherwise a stranger's work, or a
 * text that a model has read, could send data away inside an address. Agreements are kept with the user's settings,
 * since a work's folder may go to others.
 */
export class WebGate {
  readonly #ownOrigins: ReadonlySet<string>;
  readonly #file: string;
  readonly #storageFile: string;
  readonly #ready: Promise<void>;
  #agreed: WorkHosts[] = [];
  /** The storage hosts that the backend has named for templates. Anybody can rent others in the same domain. */
  #storage: readonly string[] = [];
  readonly #gathering = new WeakMap<DesktopWindow, Gathering>();
  /** The last question of each window. The next one waits for its answer. */
  readonly #asked = new WeakMap<DesktopWindow, Promise<unknown>>();
  readonly #waiting = new WeakMap<DesktopWindow, { folder: string; settle: (hosts: readonly string[]) => void }>();

  constructor(
    { app, channels, schemes }: DesktopRuntime,
    private readonly windows: Pick<StudioWindows, 'allWindows' | 'whenReady'>,
    private readonly projects: Pick<OpenProjects, 'shownRoots'>,
    private readonly answered: AnsweredAddresses,
  ) {
    const pageServer = app.isPackaged ? [] : [process.env.VANTORO_PAGE_SERVER ?? ''];
    const own = [VTS_API_BASE, CORVELLINA_OFFICIAL_URL, ...pageServer].filter((address) => URL.canParse(address));
    this.#ownOrigins = new Set(own.map((address) => new URL(address).origin));
    this.#file = join(app.userDataFolder, 'web-hosts.json');
    this.#storageFile = join(app.userDataFolder, 'template-hosts.json');
    this.#ready = Promise.all([readSettings(this.#file), readSettings(this.#storageFile)]).then(
      ([agreements, storage]) => {
        this.#agreed = (agreements?.works as WorkHosts[] | undefined) ?? [];
        this.#storage = (storage?.hosts as string[] | undefined) ?? [];
      },
    );
    schemes.guard((address, windowId) => this.mayLoad(address, windowId));
    channels.handle('web:answer-hosts', (from, hosts) => this.#takeAnswer(from, hosts));
    channels.handle('web:list-hosts', () => this.#ready.then(() => this.#agreed));
    channels.handle('web:forget-host', async (_, folder, host) => {
      await this.#ready;
      await this.#keep(this.#agreed.map((work) => (work.folder === folder ? without(work, host) : work)));
    });
  }

  async mayLoad(address: string, windowId: number): Promise<boolean> {
    const { host, origin } = new URL(address);
    if (this.#ownOrigins.has(origin) || this.answered.has(address)) return true;
    await this.#ready;
    const shown = this.projects.shownRoots(windowId);
    const folders = shown.length > 0 ? shown : [NO_WORK];
    // A cloud draft's media are loaded from the web until they are downloaded.
    const isOfTemplate = this.#storage.includes(host) && isTemplateAddress(address);
    if (isOfTemplate || folders.some((folder) => this.#isAgreed(folder, host))) return true;
    const window = [...this.windows.allWindows].find(({ id }) => id === windowId);
    if (!window) return false;
    const { wanted, answer } = this.#gathering.get(window) ?? this.#gather(window, folders.at(-1)!);
    if (!wanted.has(host)) wanted.set(host, address);
    return (await answer).includes(host);
  }

  /** Takes the addresses of a template's media from the backend. Never fails: without the file, the next start asks. */
  async learnStorage(addresses: readonly string[]): Promise<void> {
    try {
      await this.#ready;
      const hosts = new Set([...this.#storage, ...addresses.map((address) => new URL(address).host)]);
      if (hosts.size === this.#storage.length) return;
      this.#storage = [...hosts];
      await writeSettings(this.#storageFile, { hosts: this.#storage });
    } catch (error) {
      console.warn('[webGate] 模板存储地址未能记录:', error);
    }
  }

  #isAgreed(folder: string, host: string): boolean {
    const ids = idsAt(folder);
    return this.#agreed.some(
      (work) => work.folder === folder && ids.includes(work.workId) && work.hosts.includes(host),
    );
  }

  #gather(window: DesktopWindow, folder: string): Gathering {
    const wanted = new Map<string, string>();
    const ask = async () => {
      await Promise.all([sleep(GATHER_MS), this.#asked.get(window)]);
      this.#gathering.delete(window);
      const agreed = [...wanted.keys()].filter((host) => this.#isAgreed(folder, host));
      for (const host of agreed) wanted.delete(host);
      return wanted.size > 0 ? [...agreed, ...(await this.#ask(window, folder, wanted))] : agreed;
    };
    const gathering = { wanted, answer: ask() };
    this.#gathering.set(window, gathering);
    this.#asked.set(window, gathering.answer);
    return gathering;
  }

  async #ask(window: DesktopWindow, folder: string, wanted: Map<string, string>): Promise<readonly string[]> {
    if (window.isDestroyed || !window.hasPage) return [];
    const listening: Off[] = [];
    const answer = await new Promise<readonly string[]>((settle) => {
      this.#waiting.set(window, { folder, settle });
      this.windows.whenReady(window, () => {
        if (window.isDestroyed) return;
        window.send(
          'web:hosts-wanted',
          Array.from(wanted, ([host, address]) => ({ host, address })),
        );
        listening.push(window.on('page-left', () => settle([])));
      });
      listening.push(window.on('closed', () => settle([])));
    });
    for (const stop of listening) stop();
    this.#waiting.delete(window);
    return answer;
  }

  /** Saves the author's agreement before anything is loaded. */
  async #takeAnswer(from: DesktopWindow, hosts: string[]): Promise<void> {
    const question = this.#waiting.get(from);
    if (!question) return;
    const { folder, settle } = question;
    try {
      const [workId] = idsAt(folder);
      const isThis = (work: WorkHosts) => work.folder === folder && work.workId === workId;
      const earlier = this.#agreed.find(isThis)?.hosts ?? [];
      const work = { folder, workId: workId!, hosts: [...new Set([...earlier, ...hosts])] };
      if (hosts.length > 0) await this.#keep([...this.#agreed.filter((other) => !isThis(other)), work]);
      settle(hosts);
    } catch (error) {
      settle([]);
      throw error;
    }
  }

  async #keep(works: WorkHosts[]): Promise<void> {
    const agreed = works.filter(({ hosts }) => hosts.length > 0);
    await writeSettings(this.#file, { works: agreed });
    this.#agreed = agreed;
  }
}

const without = (work: WorkHosts, host: string): WorkHosts => ({
  ...work,
  hosts: work.hosts.filter((other) => other !== host),
});

/** The ids of the work that is in the folder now. Authors can change an id, so there may be several. */
function idsAt(folder: string): string[] {
  const ids = ownWorkIds(folder);
  return ids.length > 0 ? ids : [''];
}
