import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { StartError } from './startError.ts';

const WINDOWS_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'];
const WINDOWS_PROGRAMS = [
  'Google/Chrome/Application/chrome',
  'Microsoft/Edge/Application/msedge',
  'Chromium/Application/chrome',
];
const MAC_PROGRAMS = ['Google Chrome', 'Microsoft Edge', 'Chromium'];

const PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  linux: [
    // Debian's /usr/bin/chromium is a shell script that starts this program with flags of its own.
    '/usr/lib/chromium/chromium',
    '/usr/bin/google-chrome-stable',
    '/usr/bin/microsoft-edge-stable',
    '/usr/bin/chromium-browser',
    '/usr/bin/chromium',
    '/snap/bin/chromium',
  ],
  darwin: MAC_PROGRAMS.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  win32: WINDOWS_FOLDERS.flatMap((folder) =>
    WINDOWS_PROGRAMS.map((program) => join(process.env[folder] ?? 'C:\\', `${program}.exe`)),
  ),
};

/** The installed browser that shows the studio's windows. */
export function findBrowser(): string {
  const found = PLACES[process.platform]?.find((path) => existsSync(path));
  if (!found)
    throw new StartError('The studio needs an installed Chrome, Edge or Chromium; please install one of them.');
  return found;
}

/** For component tests: Debian's headless shell starts with a third of the processor time of the whole browser. */
export function findTestBrowser(): string {
  const shell = '/usr/bin/chromium-headless-shell';
  return existsSync(shell) ? shell : findBrowser();
}
