// The runtime on an installed browser: see index.ts for what each member promises.
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { BrowserWindows } from './browserWindows.ts';
import type { BrowserSettings } from './browserProcess.ts';
import { findBrowser } from './findBrowser.ts';
import type { Application, DesktopRuntime, MenuItem, QuitRequest } from './index.ts';
import { Loopback, PAGE_ORIGIN } from './loopback.ts';
import { MENU_CHANNEL, PageChannels } from './pageChannels.ts';
import type { PageSettings } from './pageSetup.ts';
import { type PersonalFolder, personalFolder } from './personalFolders.ts';
import type { Session } from './pipeClient.ts';
import { systemSecrets } from './secrets.ts';
import { mayEndHungStudio } from './hungPage.ts';
import { type InstanceLock, takeInstanceLock } from './singleInstance.ts';
import { grantPermissions, keepDownloads, systemServices } from './systemServices.ts';
import { StartError } from './startError.ts';
import { findTestRun } from './testRun.ts';
import { NAME, usualUserDataFolder } from './userData.ts';

const LAST_FILES_MS = 1000;

/** `bridgeSource` is the source of a function that makes a page's global object from its transport. */
export function createRuntime(bridgeSource: string): DesktopRuntime {
  const isPackaged = import.meta.env.MODE === 'packaged';
  const testRun = findTestRun(isPackaged);
  const userDataFolder = testRun ? join(testRun.folder, 'user-data') : usualUserDataFolder();
  const browserSettings: BrowserSettings = {
    profileFolder: join(userDataFolder, 'browser'),
    isTestRun: testRun !== null,
    hasScreen: testRun?.hasScreen ?? true,
  };
  /** The user's own folders. Test runs get their own instead. */
  const userFolder = async (name: PersonalFolder) => (testRun ? join(testRun.folder, name) : personalFolder(name));
  const loopback = new Loopback();
  const channels = new PageChannels();
  const pageSettings: Omit<PageSettings, 'client'> = {
    loopback,
    bridge: { source: bridgeSource, constants: { isPackaged } },
    isPackaged,
    menuKeys: [],
  };
  const windows = new BrowserWindows(browserSettings, pageSettings, channels);
  const system = systemServices(testRun, () => windows.all);

  const events = new EventEmitter().setMaxListeners(0);
  let lock: InstanceLock | null = null;
  let isEnding = false;
  let menuActions = new Map<string, () => void>();

  const quit = (startsAgain = false) => {
    let isAllowed = true;
    const request: QuitRequest = {
      prevent() {
        isAllowed = false;
      },
      repeat: () => quit(startsAgain),
    };
    events.emit('quit-request', request);
    if (isAllowed && !isEnding) void end(startsAgain);
  };
  const end = async (startsAgain: boolean) => {
    isEnding = true;
    lock?.refuseLaunches();
    await windows.stop();
    loopback.close();
    lock?.release();
    if (startsAgain) {
      const args = [...process.execArgv, ...process.argv.slice(1)];
      spawn(process.execPath, args, { detached: true, stdio: 'ignore' }).unref();
    }
    // Node can't exit while a file access is under way, which on a network that hangs may be for ever.
    const isAccessingFiles = () => process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'));
    for (const end = Date.now() + LAST_FILES_MS; isAccessingFiles() && Date.now() < end;) await sleep(50);
    if (isAccessingFiles()) process.once('exit', endWhenHung);
    process.exit();
  };

  windows.on('child-gone', (child) => events.emit('child-gone', child));
  windows.on('gpu-changed', () => events.emit('gpu-changed'));
  windows.on('all-closed', () => events.emit('all-windows-closed'));
  let engineVersion = '';
  windows.on('started', (browser: Session) => {
    // A browser that ends at once can't tell its name and version.
    browser.send('Browser.getVersion').then(
      ({ product }) => (engineVersion = product),
      () => {},
    );
    grantPermissions(browser).catch((error: unknown) => console.warn('[runtime] pages must ask to record:', error));
    const folder = join(browserSettings.profileFolder, 'downloads');
    const tellFailure = (report: string) => {
      for (const window of windows.all) window.send('app:failure', report);
    };
    userFolder('downloads')
      .then((downloads) => keepDownloads(browser, folder, downloads, system, tellFailure))
      .catch((error: unknown) => console.warn('[runtime] pages can offer no downloads:', error));
  });
  channels.listen(MENU_CHANNEL, (_, key) => menuActions.get(String(key))?.());

  const app: Application = {
    isPackaged,
    version: import.meta.env.STUDIO_VERSION ?? '0.0.0',
    get engineVersion() {
      return engineVersion;
    },
    resourcesFolder: fileURLToPath(new URL(isPackaged ? '../resources' : '../../studio/resources', import.meta.url)),
    userDataFolder,
    userFolder,
    configure({ disableGpu }) {
      browserSettings.disableGpu = disableGpu;
    },
    async takeInstanceLock() {
      const endHungStudio = async (processId: number) => {
        if (browserSettings.hasScreen && (await mayEndHungStudio())) process.kill(processId, 'SIGKILL');
      };
      lock = await takeInstanceLock(userDataFolder, (launch) => events.emit('second-launch', launch), endHungStudio);
      return lock !== null;
    },
    async ready() {
      findBrowser();
      const { DISPLAY, WAYLAND_DISPLAY } = process.env;
      const needsScreen = process.platform === 'linux' && browserSettings.hasScreen;
      if (needsScreen && !DISPLAY && !WAYLAND_DISPLAY)
        throw new StartError(
          'The studio needs a screen: DISPLAY is not set. Without one, install xvfb and run: xvfb-run -a npm start',
        );
      await loopback.listen();
    },
    quit: () => quit(),
    relaunch: () => quit(true),
    setMenu(menu) {
      menuActions = new Map(menu?.flatMap(menuKeysOf));
      pageSettings.menuKeys = [...menuActions.keys()];
    },
    async gpuFeatures() {
      // The browser may end before it answers.
      const info = await windows.browser?.send('SystemInfo.getInfo').catch(() => undefined);
      return info?.gpu.featureStatus ?? {};
    },
    on: ((event: string, listener: () => void) => {
      events.on(event, listener);
      return () => void events.off(event, listener);
    }) as Application['on'],
  };
  return {
    app,
    windows,
    channels,
    schemes: {
      pageOrigin: PAGE_ORIGIN,
      handle: (scheme, handler) => loopback.handle(scheme, handler),
      lead: (prefix, target) => loopback.lead(prefix, target),
      guard: (mayLoad) => void (loopback.mayLoad = mayLoad),
    },
    system,
    secrets: systemSecrets(NAME),
  };
}

/** Starts a process that kills this one after a moment. If this one ends by itself first, the other ends too. */
function endWhenHung(): void {
  const kill = `setTimeout(() => process.kill(process.ppid, 'SIGKILL'), ${LAST_FILES_MS})`;
  const script = `process.stdin.on('end', process.exit).resume(); ${kill}`;
  const cwd = dirname(process.execPath);
  spawn(process.execPath, ['-e', script], { cwd, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
}

/** The keys and actions of a menu item. macOS shows the browser's own menu, so the pages catch these keys. */
function menuKeysOf({ accelerator, click, submenu = [] }: MenuItem): [string, () => void][] {
  const own: [string, () => void][] = accelerator && click ? [[pageChord(accelerator), click]] : [];
  return [...own, ...submenu.flatMap(menuKeysOf)];
}

/** "Command+Shift+N" as the page script writes it: "c-s-n". */
function pageChord(accelerator: string): string {
  const letters: Record<string, string> = { Command: 'c', Control: 'c', Alt: 'a', Option: 'a', Shift: 's' };
  return accelerator
    .split('+')
    .map((part) => letters[part] ?? part.toLowerCase())
    .join('-');
}
