// Finds the user's desktop, documents and downloads folders, which may have been moved to another drive.
import { execFile } from 'node:child_process';
import { readFile, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { isPathInsideRoot } from '../project/projectFs.ts';
import type { Application } from './index.ts';
import { settingsFolder } from './userData.ts';
import { WINDOWS_PROGRAMS } from './windowsPrograms.ts';

export type PersonalFolder = Parameters<Application['userFolder']>[0];

const REGISTRY_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
const REGISTRY_NAMES = {
  desktop: 'Desktop',
  documents: 'Personal',
  downloads: '{374DE290-123F-4565-9164-39C4925E467B}',
};
const XDG_NAMES = { desktop: 'DESKTOP', documents: 'DOCUMENTS', downloads: 'DOWNLOAD' };

/** The system's list of the user's folders, read once, since on Windows that starts a program. */
let settings: Promise<string> | undefined;

export async function personalFolder(name: PersonalFolder): Promise<string> {
  settings ??= readSettings().catch((error: unknown) => {
    console.warn('[runtime] the usual places stand for the folders of the user:', error);
    return '';
  });
  const text = await settings;
  const found = process.platform === 'win32' ? folderInRegistry(text, name) : folderInXdg(text, name);
  return folderOr(found, name);
}

/** Returns the found or the usual folder. Pages may write to it, so the home folder isn't accepted. */
export const folderOr = (found: string | undefined, name: PersonalFolder): string =>
  found && !isPathInsideRoot(found, homedir()) ? found : join(homedir(), name[0]!.toUpperCase() + name.slice(1));

async function readSettings(): Promise<string> {
  if (process.platform === 'linux') return readFile(join(settingsFolder(), 'user-dirs.dirs'), 'utf8').catch(() => '');
  if (process.platform !== 'win32') return '';
  // `reg` prints in a code page that may lack characters, but the file that it writes has every name whole.
  const file = join(tmpdir(), `vantoro-folders-${process.pid}.reg`);
  try {
    await promisify(execFile)(WINDOWS_PROGRAMS.reg, ['export', REGISTRY_KEY, file, '/y'], { windowsHide: true });
    return await readFile(file, 'utf16le');
  } finally {
    await rm(file, { force: true });
  }
}

/** Reads a folder's path from an exported registry file, which holds texts with variables as hex, in several lines. */
export function folderInRegistry(exported: string, name: PersonalFolder): string | undefined {
  const lines = exported.replace(/\\\r?\n\s*/g, '').split(/\r?\n/);
  const start = `"${REGISTRY_NAMES[name]}"=`;
  const value = lines.find((line) => line.startsWith(start))?.slice(start.length);
  const path = value?.startsWith('hex(2):')
    ? Buffer.from(value.slice('hex(2):'.length).replaceAll(',', ''), 'hex').toString('utf16le').replaceAll('\0', '')
    : value?.slice(1, -1).replaceAll('\\\\', '\\');
  return path?.replace(/%([^%]+)%/g, (whole, variable: string) => process.env[variable] ?? whole);
}

/** Reads a folder's path from the desktop's settings, since the names of folders are in the user's language. */
const folderInXdg = (text: string, name: PersonalFolder): string | undefined =>
  new RegExp(`^XDG_${XDG_NAMES[name]}_DIR="(.+)"`, 'm').exec(text)?.[1]?.replace('$HOME', homedir());
