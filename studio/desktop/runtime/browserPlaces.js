// Finds installed browsers. Plain JavaScript without packages: the set-up runs it before anything is installed.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** A link to the browser that the set-up fetches on a Linux that has none. */
export const FETCHED_BROWSER = join(homedir(), '.cache/vantoro-studio/browser');

const WINDOWS_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'];
const WINDOWS_PROGRAMS = [
  'Google/Chrome/Application/chrome',
  'Microsoft/Edge/Application/msedge',
  'Chromium/Application/chrome',
];
const MAC_PROGRAMS = ['Google Chrome', 'Microsoft Edge', 'Chromium'];

const PLACES = {
  linux: [
    // Debian's /usr/bin/chromium is a shell script that starts this program with flags of its own.
    '/usr/lib/chromium/chromium',
    '/usr/bin/google-chrome-stable',
    '/usr/bin/microsoft-edge-stable',
    '/usr/bin/chromium-browser',
    '/usr/bin/chromium',
    FETCHED_BROWSER,
  ],
  darwin: MAC_PROGRAMS.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  win32: WINDOWS_FOLDERS.flatMap((folder) =>
    WINDOWS_PROGRAMS.map((program) => join(process.env[folder] ?? 'C:\\', `${program}.exe`)),
  ),
};

export const installedBrowser = () => PLACES[process.platform]?.find((path) => existsSync(path) && !startsSnap(path));

/** Whether the command only starts a snap, as on Ubuntu. A snap's browser can't write to the studio's profile. */
const startsSnap = (path) => statSync(path).size < 10_000 && readFileSync(path, 'latin1').includes('/snap/bin/');

const noSnap = process.platform === 'linux' ? ', and not as a snap' : '';
export const NO_BROWSER = `The studio needs an installed Chrome, Edge or Chromium${noSnap}; please install one of them.`;
