// Runs the installed browser in app mode on its debugging pipe.
import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from './findBrowser.ts';
import type { Rectangle } from './index.ts';
import { PipeClient } from './pipeClient.ts';

export interface BrowserSettings {
  /** In the user-data folder; never the user's own browser profile. */
  profileFolder: string;
  disableGpu?: boolean;
  /** Opens a port for a second client, the test runner, and gives pages a fake camera and microphone. */
  isTestRun?: boolean;
  hasScreen: boolean;
}

export interface Exit {
  code: number | null;
  signal: string | null;
  /** Why the browser could not start. */
  error?: Error;
}

export interface BrowserProcess {
  client: PipeClient;
  /** Never rejects. */
  exited: Promise<Exit>;
  stop(): Promise<void>;
}

/** The environment of programs that open windows. Without the dark theme, a window flashes white as it opens. */
export const DESKTOP_ENVIRONMENT: NodeJS.ProcessEnv =
  process.platform === 'linux' ? { ...process.env, GTK_THEME: 'Adwaita:dark' } : process.env;

export interface FirstWindow extends Rectangle {
  address: string;
}

/** What a browser's first window shows until it is given a page. */
export const EMPTY_PAGE = 'data:text/html,<title>Studio</title>';

export function startBrowser(settings: BrowserSettings, first: FirstWindow): BrowserProcess {
  // The address becomes a key in the browser's settings, where a dot would separate two keys.
  const firstAddress = first.address.replaceAll('.', '%2E');
  rememberPlacement(settings.profileFolder, firstAddress, first);
  const child = spawn(findBrowser(), browserFlags(settings, firstAddress), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env: DESKTOP_ENVIRONMENT,
  });
  const client = new PipeClient(child);
  const exited = new Promise<Exit>((resolve) => {
    child.once('error', (error) => resolve({ code: null, signal: null, error }));
    child.once('exit', (code, signal) => resolve({ code, signal }));
  });

  const kill = () => void child.kill('SIGKILL');
  const killAfter = (ms: number) => {
    const timer = setTimeout(kill, ms);
    void exited.then(() => clearTimeout(timer));
  };
  // A browser may run on after its pipe breaks.
  void client.closed.then(() => killAfter(2000));
  process.once('exit', kill);
  void exited.then(() => process.off('exit', kill));

  return {
    client,
    exited,
    async stop() {
      client.browser.tell('Browser.close');
      killAfter(5000);
      await exited;
    },
  };
}

function browserFlags(
  { profileFolder, disableGpu, isTestRun, hasScreen }: BrowserSettings,
  firstAddress: string,
): string[] {
  const flags = [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileFolder}`,
    `--app=${firstAddress}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-sync',
    '--disable-extensions',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-breakpad',
    '--no-pings',
    '--password-store=basic',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-popup-blocking',
    '--force-dark-mode',
    '--lang=zh-CN',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // Else a minimised window would save, and answer an outside client, only once a minute.
    '--disable-background-timer-throttling',
    // `IsolateSandboxedIframes` gives sandboxed frames their own processes, where they run before our page script.
    '--disable-features=Translate,MediaRouter,CalculateNativeWinOcclusion,SharedWorker,IsolateSandboxedIframes',
  ];
  // Else the browser may end at once and start itself anew, without the pipe.
  if (process.platform === 'win32') flags.push('--edge-skip-compat-layer-relaunch', '--do-not-de-elevate');
  if (process.platform === 'darwin') flags.push('--use-mock-keychain');
  // Groups the windows under the application's own entry in docks and task bars.
  if (process.platform === 'linux') flags.push('--class=vantoro-studio');
  if (disableGpu) flags.push('--disable-gpu');
  if (isTestRun) flags.push('--remote-debugging-port=0', '--use-fake-device-for-media-stream');
  if (!hasScreen) flags.push('--headless=new', '--screen-info={1600x1000}');
  // The sandbox doesn't work for root, the usual user in containers. `--test-type` hides the warning about that.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type');
  return flags;
}

/** Sets the place of the first window in the browser's settings, since a size flag would bind all later windows. */
function rememberPlacement(profileFolder: string, firstAddress: string, { x, y, width, height }: Rectangle): void {
  const folder = join(profileFolder, 'Default');
  const file = join(folder, 'Preferences');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const stored = readPreferences(file);
  const placement = { left: x, top: y, right: x + width, bottom: y + height, maximized: false };
  const key = `_${firstAddress.slice('data:'.length)}`;
  const preferences = {
    ...stored,
    browser: { ...stored.browser, app_window_placement: { [key]: placement } },
    credentials_enable_service: false,
    // The studio asks where to save a download, so the browser's own bubble would name a file that has been moved.
    download_bubble: { partial_view_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    // No DNS prefetch or preconnect: a host's name alone can carry data out, before the request is checked.
    net: { network_prediction_options: 2 },
    webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
  };
  writeFileSync(file, JSON.stringify(preferences), { mode: 0o600 });
}

function readPreferences(file: string): { browser?: object } {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as { browser?: object };
  } catch {
    // A new profile, or damaged settings, which the browser would drop as well.
    return {};
  }
}
