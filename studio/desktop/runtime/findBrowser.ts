import { existsSync } from 'node:fs';
import { installedBrowser, NO_BROWSER } from './browserPlaces.js';
import { StartError } from './startError.ts';

/** The installed browser that shows the studio's windows. */
export function findBrowser(): string {
  const found = installedBrowser();
  if (!found) throw new StartError(NO_BROWSER);
  return found;
}

/** For tests: Debian's headless shell starts with a third of the processor time of the whole browser. */
export function findTestBrowser(): string {
  const shell = '/usr/bin/chromium-headless-shell';
  return existsSync(shell) ? shell : findBrowser();
}
